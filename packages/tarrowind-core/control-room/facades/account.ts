/*
 * Tells the shell which account is signed in, and passes sign-in, sign-out and sync on to the
 * token keeper and sync engine that it shares with the rest of the engine. It keeps no answers:
 * each summary opens an API context and asks again.
 */
import { homedir } from 'node:os';
import { parse } from 'node:path';
import type { AccountSummary, LoginStart } from '@tarrowind/shared/app-records/account.ts';
import type { SyncEngine } from '../../context/sync/sync-engine.ts';
import type { SyncPassResult } from '../../context/sync/sync-pass.ts';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { openApiContext } from '../../engine/account/api-context.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import type { ApiClient } from '../../engine/api/client.ts';

/** Who is signed in, signing in and out, and a sync of the account on demand. */
export class AccountFacade {
  readonly #tokens: TokenKeeper;
  readonly #sync: SyncEngine;

  constructor(tokens: TokenKeeper, sync: SyncEngine) {
    this.#tokens = tokens;
    this.#sync = sync;
  }

  async getAccountSummary(): Promise<AccountSummary> {
    // From the root of the file system, where no folder's binding can put another account in its place.
    const context = await openApiContext({ cwd: parse(homedir()).root });
    // Without a context no request is made. A request that fails rejects instead of giving a
    // summary.
    if (!context) return { ready: false };
    const { email, display_name, accounts } = await context.api.me();
    // The configured account may be missing from the user's list. Then `ready` is false, though
    // email and display name are still given. Empty values leave their key out altogether.
    const account = accounts.find(({ id }) => id === context.config.account_id);
    return {
      ready: account !== undefined,
      ...(email && { email }),
      ...(display_name && { displayName: display_name }),
      ...(account?.name && { accountName: account.name }),
      ...(account?.role && { role: account.role }),
    };
  }

  loginStart(): Promise<LoginStart> {
    return this.#tokens.loginStart();
  }

  signOut(): Promise<void> {
    return this.#tokens.signOut();
  }

  syncNow(reason: string): Promise<SyncPassResult> {
    return this.#sync.syncNow(reason);
  }

  accountApi(accountId: string): Promise<ApiClient> {
    return createAccountApiClient(accountId);
  }
}
