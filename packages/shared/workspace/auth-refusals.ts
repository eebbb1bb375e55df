/**
 * Remembers for 15 minutes that the service refused an account, so that every client on this computer stops asking
 * until then, or until something happens that could lift the refusal.
 */
import { join, resolve } from 'node:path';
import { ageOf } from '../age.ts';
import { readJsonFile } from '../files/read-json-file.ts';
import { removeFile } from '../files/removing/remove-file.ts';
import { removeTree } from '../files/removing/remove-tree.ts';
import { userConfigPath } from '../files/user-config.ts';
import { replaceFile } from '../files/writing/replace-file.ts';
import { isRecord } from '../json.ts';
import { sha256Hex } from '../sha256.ts';

const REFUSAL_LIFE_MS = 15 * 60_000;

export const AUTH_REFUSAL_TEXTS = {
  not_member: 'not a member of this account',
  no_profile: 'no Vextal profile for this user — sign in to the web app first',
} as const;

export type AuthRefusalReason = keyof typeof AUTH_REFUSAL_TEXTS;

const REASONS: readonly AuthRefusalReason[] = ['not_member', 'no_profile'];

export interface AuthRefusal {
  account_id: string;
  /** The absolute path of the workspace binding that the request was made for. */
  binding: string | null;
  reason: AuthRefusalReason;
  account_name: string | null;
  refused_at: number;
  expires_at: number;
  /** Kept by the agents' plugins, which share these files. */
  notified_sessions: unknown[];
}

export async function recordAuthRefusal(
  accountId: string,
  bindingPath: string | null | undefined,
  reason: AuthRefusalReason,
  accountName?: string | null,
): Promise<AuthRefusal> {
  const now = Date.now();
  const file = refusalFile(accountId, bindingPath);
  const earlier = await readRefusalFile(file);
  const refusal: AuthRefusal = {
    account_id: accountId,
    binding: bindingPath ? resolve(bindingPath) : null,
    reason,
    account_name: accountName ?? earlier?.account_name ?? null,
    refused_at: now,
    expires_at: now + REFUSAL_LIFE_MS,
    notified_sessions: earlier?.notified_sessions ?? [],
  };
  await replaceFile(file, JSON.stringify(refusal), { flush: false });
  return refusal;
}

/** The refusal that still holds for an account and binding. An expired one is removed. */
export async function readAuthRefusal(
  accountId: string,
  bindingPath?: string | null,
): Promise<AuthRefusal | undefined> {
  const file = refusalFile(accountId, bindingPath);
  const refusal = await readRefusalFile(file);
  if (!refusal || ageOf(refusal.expires_at - REFUSAL_LIFE_MS) < REFUSAL_LIFE_MS) return refusal;
  await removeFile(file).catch(() => {});
  return undefined;
}

/** Never fails. */
export async function clearAuthRefusalsForAccount(accountId: string): Promise<void> {
  await removeTree(accountFolder(accountId)).catch(() => {});
}

/** Never fails. */
export async function clearAllAuthRefusals(): Promise<void> {
  await removeTree(refusalsFolder()).catch(() => {});
}

/** The lasting reason that a reply of the service gives for refusing, by its code or its exact text. */
export function authRefusalReason(status: number, body: unknown): AuthRefusalReason | undefined {
  if (status !== 403 || !isRecord(body)) return undefined;
  const error = isRecord(body.error) ? body.error : { code: undefined, message: body.error };
  return (
    asReason(body.code) ??
    asReason(error.code) ??
    REASONS.find((reason) => AUTH_REFUSAL_TEXTS[reason] === error.message)
  );
}

/** Whether two tokens' lists of account ids differ, leaving aside their order and members that are no text. */
export function accountIdsChanged(before: unknown, after: unknown): boolean {
  return sortedIds(before) !== sortedIds(after);
}

function sortedIds(list: unknown): string {
  if (!Array.isArray(list)) return '';
  return list
    .filter((id) => typeof id === 'string')
    .sort()
    .join(',');
}

function asReason(code: unknown): AuthRefusalReason | undefined {
  return REASONS.find((reason) => reason === code);
}

async function readRefusalFile(file: string): Promise<AuthRefusal | undefined> {
  const value = await readJsonFile(file);
  return isAuthRefusal(value) ? value : undefined;
}

function isAuthRefusal(value: unknown): value is AuthRefusal {
  return (
    isRecord(value) &&
    typeof value.account_id === 'string' &&
    (value.binding === null || typeof value.binding === 'string') &&
    asReason(value.reason) !== undefined &&
    typeof value.expires_at === 'number' &&
    Array.isArray(value.notified_sessions)
  );
}

function refusalsFolder(): string {
  return process.env.VEXTAL_AUTH_REFUSAL_DIR || userConfigPath('auth-refusal');
}

function accountFolder(accountId: string): string {
  return join(refusalsFolder(), fileKey(accountId));
}

function refusalFile(accountId: string, bindingPath: string | null | undefined): string {
  return join(accountFolder(accountId), `${fileKey(bindingPath ? resolve(bindingPath) : '(global)')}.json`);
}

function fileKey(text: string): string {
  return sha256Hex(text).slice(0, 32);
}
