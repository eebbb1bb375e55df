import type { AccountSummary } from '@tarrowind/shared/app-records/account.ts';

export type SignInState = 'signed-out' | 'ok' | 'reauth-required';

/** What the sign-in window watches while the user confirms in the browser. */
export interface SignInStatus {
  auth: { state: SignInState; account_ready: boolean; error?: string };
}

export interface AccountStatus {
  state: SignInState;
  accountReady: boolean;
  error: string | null;
  /** Only `ready: false` while the account is not ready or the service cannot be asked. */
  identity: AccountSummary;
}
