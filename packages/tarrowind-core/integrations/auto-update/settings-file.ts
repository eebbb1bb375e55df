/** The file that says whose plugins update by themselves, and how each one's last check ended. */
import { readFile } from 'node:fs/promises';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import {
  AUTO_UPDATE_KINDS,
  type AutoUpdateHostState,
  type AutoUpdateResult,
  type PluginAutoUpdateState,
  tellsOfCursorOwnership,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { storedSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { programWords } from '@tarrowind/shared/failures/program-words.ts';
import { writeJsonFileAtomically } from '@tarrowind/shared/files/writing/write-json-file.ts';
import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';
import { isComparableVersion } from '../../engine/release/plugin-versions.ts';

export type HostStates = PluginAutoUpdateState['hosts'];

/**
 * One object shared by all hosts that are off, so an entry must be replaced as a whole and not
 * changed in place.
 */
export const SWITCHED_OFF: AutoUpdateHostState = {
  enabled: false,
  lastCheckedAt: null,
  lastAttemptAt: null,
  lastResult: null,
};

/**
 * Calls `forHost` once for each known agent, so the record has an entry for every one of them.
 */
export function byHost<Value>(forHost: (hostId: IntegrationHostId) => Value) {
  const entries = codingAgentIds.map((hostId) => [hostId, forHost(hostId)]);
  return Object.fromEntries(entries) as Record<IntegrationHostId, Value>;
}

/** Without a file every host is off. Fails for a file that is not of this schema; within it, a bad field is dropped. */
export async function readAutoUpdateSettings(path: string): Promise<HostStates> {
  let settings: unknown;
  try {
    settings = parseJson(await readFile(path, 'utf8'));
  } catch (error) {
    // Only a missing file means that nothing was chosen yet. Other read errors and broken JSON go
    // to the caller, which can then tell the user.
    if (errorCode(error) === 'ENOENT') return byHost(() => SWITCHED_OFF);
    throw error;
  }
  // Becomes `false` when the file is no record or has another version, so the one test below
  // covers those cases as well as a malformed `hosts`.
  const hosts = isRecord(settings) && settings.schemaVersion === 1 && settings.hosts;
  if (!isRecord(hosts)) throw new Failure(UNEXPLAINED, 'unsupported or malformed settings schema');
  // Goes by the known agents and not by the file's keys, so an entry for an unknown host is left
  // out and is gone after the next write.
  return byHost((hostId) => readHost(hostId, hosts[hostId]));
}

/**
 * Writes the same version number that `readAutoUpdateSettings` insists on; the two must change
 * together.
 */
export function writeAutoUpdateSettings(path: string, hosts: HostStates): Promise<void> {
  return writeJsonFileAtomically(path, { schemaVersion: 1, hosts });
}

/** Nothing unless all three are sound. */
export function verifiedArtifactOf(version: unknown, artifactSha256: unknown, treeFingerprint: unknown) {
  // The three values vouch for each other, so one bad value discards them all. The result is meant
  // to be spread into an entry, where `{}` adds no field.
  const isSound = isComparableVersion(version) && isSha256Hex(artifactSha256) && isSha256Hex(treeFingerprint);
  return isSound ? { verifiedArtifact: { version, artifactSha256, treeFingerprint } } : {};
}

/**
 * Each field is judged by itself: an unreadable `lastCheckedAt` becomes null, which makes the host
 * due, while `enabled` keeps its value. Only a literal `true` counts as enabled, so the string
 * "true" leaves the host off.
 */
function readHost(hostId: IntegrationHostId, entry: unknown): AutoUpdateHostState {
  if (!isRecord(entry)) return SWITCHED_OFF;
  const { version, artifactSha256, treeFingerprint } = fieldsOf(entry.verifiedArtifact);
  return {
    enabled: entry.enabled === true,
    lastCheckedAt: readTime(entry.lastCheckedAt),
    lastAttemptAt: readTime(entry.lastAttemptAt),
    lastResult: readResult(hostId, entry.lastResult),
    ...verifiedArtifactOf(version, artifactSha256, treeFingerprint),
  };
}

function readResult(hostId: IntegrationHostId, stored: unknown): AutoUpdateResult | null {
  if (!isRecord(stored)) return null;
  const kind = AUTO_UPDATE_KINDS.find((known) => known === stored.kind);
  const at = readTime(stored.at);
  // Kind and time are the least a result needs. Without either the whole result is dropped, while
  // an unsuitable `planId`, `detail` or `sentence` is merely left out.
  if (!kind || !at) return null;
  const { planId, detail, sentence } = stored;
  const result = {
    kind,
    at,
    ...(typeof planId === 'string' && { planId }),
    // Of an earlier version's result only this tells why it failed, and windows judge it by its words.
    ...(typeof detail === 'string' && { detail: programWords(detail) }),
    ...(typeof sentence === 'string' && { sentence: storedSentence(sentence) }),
  };
  // For Cursor, a stored result that speaks of ownership is brought to one kind and wording,
  // whatever kind it had. `start` looks for that kind when it decides whether to check Cursor
  // early. The plan id and the sentence are not carried over.
  if (hostId !== 'cursor' || !tellsOfCursorOwnership(result)) return result;
  return {
    kind: 'skipped-ownership-unresolved',
    at,
    detail: 'Cursor ownership remains unresolved. Tarrowind left existing files unchanged.',
  };
}

/**
 * Returns the string as it was stored, not reformatted, once `Date.parse` accepts it.
 */
function readTime(value: unknown): string | null {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : null;
}
