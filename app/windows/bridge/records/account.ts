import type { AccountSummary } from '@tarrowind/shared/app-records/account.ts';
import type { AuthState } from '@tarrowind/shared/control-socket/status.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';

/** What the sign-in window watches while the user confirms in the browser. */
export interface SignInStatus {
  auth: { state: AuthState; account_ready: boolean; error?: Sentence };
}

export interface AccountStatus {
  state: AuthState;
  accountReady: boolean;
  error: Sentence | null;
  /** Only `ready: false` while the account is not ready or the service cannot be asked. */
  identity: AccountSummary;
}

/** Takes the engine's whole status as well. */
export function isAccountReady({ auth }: SignInStatus): boolean {
  return auth.state === 'ok' && auth.account_ready;
}
