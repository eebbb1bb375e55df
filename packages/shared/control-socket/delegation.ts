import { tarrowindStatus } from './calls.ts';
import { isSwitchedOn, USE_TARROWIND_ENV } from './protocol.ts';
import type { DaemonStatus } from './status.ts';

const MAX_POLL_AGE_MS = 5 * 60_000;

export function tarrowindDelegationEnabled(env: NodeJS.ProcessEnv = process.env): boolean {
  return isSwitchedOn(env[USE_TARROWIND_ENV]);
}

/** Whether the app is signed in and its sync is live or has run lately. */
export function isTarrowindHealthyForDelegation(status: DaemonStatus | null | undefined): boolean {
  if (status?.auth?.state !== 'ok' || !status.sync) return false;
  const { mode, last_delta_at } = status.sync;
  if (mode === 'realtime') return true;
  return mode === 'polling' && last_delta_at !== null && Date.now() - Date.parse(last_delta_at) < MAX_POLL_AGE_MS;
}

/** The app's status, when a plugin is allowed to leave its syncing to the app and the app is fit for it. */
export async function tarrowindForDelegation(): Promise<DaemonStatus | undefined> {
  if (!tarrowindDelegationEnabled()) return undefined;
  const status = await tarrowindStatus();
  return isTarrowindHealthyForDelegation(status) ? status : undefined;
}
