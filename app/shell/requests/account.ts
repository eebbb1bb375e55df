/*
 * Answers the account requests of the setup and manager windows. The status is built by the engine
 * and cut down to what the page needs, while signing out ends with the onboarding window.
 */
import type { Engine } from '@tarrowind/core/control-room/engine.ts';
import { account } from '../../windows/bridge/areas/account.ts';
import { type AccountStatus, isAccountReady } from '../../windows/bridge/records/account.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { requireEngine, type Shell } from '../shell.ts';
import { openOnboardingWindow } from '../surfaces/open-surface.ts';

/**
 * Stands in both for an account that isn't ready and for a summary that can't be read, so a failed
 * summary doesn't fail the status.
 */
const NOBODY = { ready: false };

export function answerAccount(shell: Shell): Route[] {
  return routes(account, {
    getAccountStatus: { from: 'setupOrManager', run: () => accountStatus(requireEngine(shell)) },
    signOut: {
      from: 'setupOrManager',
      async run() {
        // Awaited first: if signing out fails, neither the tray nor the onboarding window is
        // touched.
        await requireEngine(shell).account.signOut();
        shell.tray?.refreshInBackground();
        await openOnboardingWindow(shell);
        return DONE;
      },
    },
  });
}

async function accountStatus(engine: Engine): Promise<AccountStatus> {
  const status = await engine.status.buildStatus();
  const { state, account_ready, error = null } = status.auth;
  const identity = isAccountReady(status) ? await engine.account.getAccountSummary().catch(() => NOBODY) : NOBODY;
  return { state, accountReady: account_ready, error, identity };
}
