/** Whether private or read-only mode is on for what this computer sends. */

import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { isLive, isRecentDenial, normalisePrivateLevel, readPrivateSessions } from '../api/private-sessions.ts';
import type { SessionMode } from '../api/write-gates.ts';
import { readAccountConfig } from './account-config.ts';

/**
 * The strictest mode that the environment, the session, the account or the one that is signed in asks for: who switches
 * it on means all that they do here, also for their team. A recent denial by the account cancels "private".
 */
export async function sessionPrivateMode(
  sessionId: string | null | undefined = currentSessionId(),
  now = Date.now(),
  accountId?: string | null,
): Promise<PrivateModeLevel | null> {
  const [file, signedIn] = await Promise.all([readPrivateSessions(), readAccountConfig()]);
  const denial = accountId ? file.denied?.[accountId] : undefined;
  const session = sessionId ? file.sessions[sessionId] : undefined;
  const levels = [envPrivateMode()];
  for (const id of [accountId, signedIn?.account_id]) {
    const account = id ? file.accounts?.[id] : undefined;
    if (account && isLive(account.until, now)) levels.push(normalisePrivateLevel(account.level));
  }
  if (session && session.expires_at > now) levels.push(normalisePrivateLevel(session.level));
  if (levels.includes('private') && !(denial && isRecentDenial(denial, now))) return 'private';
  return levels.includes('read_only') ? 'read_only' : null;
}

/** What a client for the account may send now. It costs no request: every reply about an account tells its mode. */
export async function sessionModeOf(accountId: string): Promise<Record<keyof SessionMode, boolean>> {
  const mode = await sessionPrivateMode(currentSessionId(), Date.now(), accountId);
  return { privateSession: mode === 'private', readOnlySession: mode === 'read_only' };
}

/** For what sends the user's work unasked. */
export async function isPrivateAccount(accountId: string): Promise<boolean> {
  return (await sessionModeOf(accountId)).privateSession;
}

export function envPrivateMode(): PrivateModeLevel | null {
  const value = (process.env.VEXTAL_PRIVATE ?? '').trim().toLowerCase();
  if (['1', 'true', 'on', 'private'].includes(value)) return 'private';
  return ['read-only', 'read_only', 'readonly'].includes(value) ? 'read_only' : null;
}

export function currentSessionId(): string | null {
  return process.env.VEXTAL_SESSION_ID || process.env.CLAUDE_CODE_SESSION_ID || null;
}
