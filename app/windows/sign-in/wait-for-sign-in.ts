import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { isAccountReady, type SignInStatus } from '../bridge/records/account.ts';

const POLL_INTERVAL_MS = 1500;
const DEFAULT_SIGN_IN_TIMEOUT_MS = 5 * 60_000;
const LONGEST_SIGN_IN_TIMEOUT_MS = 30 * 60_000;

/**
 * Asks for the sign-in state, one request at a time, until the account is ready or `isWanted` no longer holds. Fails
 * with the state's own failure, or when the code that the user is to confirm has expired.
 */
export async function waitForSignIn(
  getStatus: () => Promise<SignInStatus>,
  expiresInSeconds: unknown,
  isWanted: () => boolean,
): Promise<void> {
  const deadline = performance.now() + timeoutOf(Number(expiresInSeconds));
  while (isWanted()) {
    if (performance.now() >= deadline) {
      throw new Failure(signInFailures.unconfirmed, 'Sign-in timed out. Finish the browser step, then retry.');
    }
    const status = await getStatus();
    if (status.auth.error) throw new Failure(status.auth.error);
    if (isAccountReady(status)) return;
    await new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL_MS));
  }
}

function timeoutOf(seconds: number): number {
  if (!Number.isFinite(seconds)) return DEFAULT_SIGN_IN_TIMEOUT_MS;
  return Math.min(Math.max(seconds * 1000, POLL_INTERVAL_MS), LONGEST_SIGN_IN_TIMEOUT_MS);
}
