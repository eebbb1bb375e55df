/** The local picture of private and read-only mode, in a file that the agents' plugins share. The service decides. */

import { ageOf } from '@tarrowind/shared/age.ts';
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';

/** Times are epoch milliseconds. Keys that are not named here survive a rewrite. */
export interface PrivateSessionsFile {
  sessions: Record<string, { expires_at: number; level?: string }>;
  /** A null `until` means until turned off. */
  accounts?: Record<string, { until: number | null; seen_at: number; level?: string }>;
  /** When the service refused private mode for an account. */
  denied?: Record<string, { at: number }>;
  floors?: Record<string, { at: number }>;
}

const DENIAL_LIFETIME_MS = 10 * 60_000;
const DENIAL_REFRESH_MS = 60_000;
const FLOOR_LIFETIME_MS = 30 * 24 * 3_600_000;

/** Replies arrive side by side, and each reads, changes and rewrites the whole file. */
const changes = new SerialQueue();

export function privateSessionsPath(): string {
  return userConfigPath('private-sessions.json');
}

export function normalisePrivateLevel(level: unknown): PrivateModeLevel {
  return level === 'read_only' ? 'read_only' : 'private';
}

/** Never fails: what is missing or malformed reads as empty. */
export async function readPrivateSessions(): Promise<PrivateSessionsFile> {
  const stored = await readJsonFile(privateSessionsPath());
  const file: Record<string, unknown> = { sessions: {}, ...fieldsOf(stored) };
  for (const name of ['sessions', 'accounts', 'denied', 'floors']) {
    const entries = file[name];
    if (entries !== undefined) file[name] = isRecord(entries) ? filterEntries(entries, isRecord) : {};
  }
  return file as unknown as PrivateSessionsFile;
}

/** Writes the record without what has expired. */
export function writePrivateSessions(file: PrivateSessionsFile, now: number): Promise<void> {
  const pruned: Record<keyof PrivateSessionsFile, unknown> = {
    ...file,
    sessions: filterEntries(file.sessions, (session) => session.expires_at > now),
    accounts: file.accounts && filterEntries(file.accounts, ({ until }) => isLive(until, now)),
    denied: file.denied && filterEntries(file.denied, (denial) => isRecentDenial(denial, now)),
    floors: file.floors && filterEntries(file.floors, ({ at }) => now - at <= FLOOR_LIFETIME_MS),
  };
  return replaceFile(privateSessionsPath(), JSON.stringify(pruned, null, 2));
}

/**
 * Applies what one reply said about an account, writing only when that is news.
 *
 * @param until A time, "infinity", "off", "denied", or nothing, which also means off.
 * @param askedAt When the request was sent.
 */
export function recordPrivateSession(
  accountId: string,
  until: string | null | undefined,
  now: number,
  level?: string | null,
  askedAt = now,
): Promise<void> {
  return changes.run(async () => {
    const file = await readPrivateSessions();
    const known = file.accounts?.[accountId];
    // Asked before the mode was known here, the service may have answered before it was switched on.
    if (known && ageOf(askedAt, now) > ageOf(known.seen_at, now)) return;
    const changed =
      until === 'denied'
        ? withDenial(file, accountId, now)
        : withMode(file, accountId, endOf(until, now), normalisePrivateLevel(level), now);
    if (changed) await writePrivateSessions(changed, now);
  });
}

function withDenial(file: PrivateSessionsFile, accountId: string, now: number): PrivateSessionsFile | undefined {
  const denial = file.denied?.[accountId];
  if (denial && ageOf(denial.at, now) < DENIAL_REFRESH_MS && !file.accounts?.[accountId]) return undefined;
  return { ...file, accounts: without(file.accounts, accountId), denied: { ...file.denied, [accountId]: { at: now } } };
}

function withMode(
  file: PrivateSessionsFile,
  accountId: string,
  end: number | null | 'off',
  level: PrivateModeLevel,
  now: number,
): PrivateSessionsFile | undefined {
  const entry = file.accounts?.[accountId];
  if (end === 'off') return entry && { ...file, accounts: without(file.accounts, accountId) };
  if (entry?.until === end && normalisePrivateLevel(entry.level) === level) return undefined;
  return {
    ...file,
    accounts: { ...file.accounts, [accountId]: { until: end, seen_at: now, level } },
    ...(level === 'private' && file.denied && { denied: without(file.denied, accountId) }),
  };
}

function endOf(until: string | null | undefined, now: number): number | null | 'off' {
  if (until === 'infinity') return null;
  const time = Date.parse(until ?? '');
  return time > now ? time : 'off';
}

export function isLive(until: number | null, now: number): boolean {
  return until === null || until > now;
}

/** An older one may have been lifted since. */
export function isRecentDenial(denial: { at: number }, now: number): boolean {
  return ageOf(denial.at, now) <= DENIAL_LIFETIME_MS;
}

function filterEntries<T>(entries: Record<string, T>, keep: (entry: T) => boolean): Record<string, T> {
  return Object.fromEntries(Object.entries(entries).filter(([, entry]) => keep(entry)));
}

function without<T>(entries: Record<string, T> | undefined, key: string): Record<string, T> {
  const { [key]: _removed, ...rest } = entries ?? {};
  return rest;
}
