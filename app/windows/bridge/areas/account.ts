import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { area, ask, type Done, push } from '../define.ts';
import type { AccountStatus, SignInStatus } from '../records/account.ts';

export const signIn = area('sign-in', {
  getStatus: ask<[], SignInStatus>(),
  /** Also opens the confirmation page in the browser. While a sign-in is under way, it answers and opens that one. */
  startLogin: ask<[], LoginStart>(),
  /** Unlike the manager's, it first tells the manager that its session ended. */
  signOut: ask<[], Done>(),
  /** Leaves for the setup window, or for the manager when setup is complete. */
  done: ask<[], void>(),
});

export const account = area('account', {
  getAccountStatus: ask<[], AccountStatus>(),
  /** Also opens the sign-in window. */
  signOut: ask<[], Done>(),
  onNativeSessionInvalidated: push<[]>(),
});
