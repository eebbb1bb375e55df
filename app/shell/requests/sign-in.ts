/*
 * Answers the sign-in window: its status, the start of a login, signing out, and leaving for the
 * next window. The engine holds the account, and these handlers pass on only what the page needs.
 * On leaving, the saved setup progress decides whether the setup window or the manager window
 * comes next.
 */
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { browserAddress } from '@tarrowind/shared/network/address-map.ts';
import { signIn } from '../../windows/bridge/areas/account.ts';
import { isAccountReady, type SignInStatus } from '../../windows/bridge/records/account.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { assertSignInUrl } from '../gate/sign-in-address.ts';
import { setupIdentity } from '../setup/identity.ts';
import { requireEngine, type Shell } from '../shell.ts';
import { openManagerWindow, openSetupWindow } from '../surfaces/open-surface.ts';
import { openLink } from './links.ts';

export function answerSignIn(shell: Shell): Route[] {
  return routes(signIn, {
    getStatus: { from: 'signIn', run: () => signInStatus(shell) },
    startLogin: { from: 'signIn', run: () => startLogin(shell) },
    done: { from: 'signIn', run: () => leaveSignIn(shell) },
    signOut: {
      from: 'signIn',
      async run() {
        // Comes before the awaited sign-out, so the native session is invalidated even when
        // signing out then fails. In that case the tray is not refreshed.
        shell.slots.invalidateNativeSession();
        await requireEngine(shell).account.signOut();
        shell.tray?.refreshInBackground();
        return DONE;
      },
    },
  });
}

async function signInStatus(shell: Shell): Promise<SignInStatus> {
  // Only these three fields of the status reach the page, and `error` is left out altogether when
  // there is none.
  const { state, account_ready, error } = (await requireEngine(shell).status.buildStatus()).auth;
  return { auth: { state, account_ready, ...(error && { error }) } };
}

async function startLogin(shell: Shell): Promise<LoginStart> {
  const { account } = requireEngine(shell);
  const login = await account.loginStart();
  const address = assertSignInUrl(login.verification_uri_complete, shell.tenantHost);
  // The window shows the code and the address, so the user can go on without the browser.
  openLink(shell, address).catch((error) => shell.log.warn(`sign-in page not opened: ${redactForLog(error)}`));
  // The address must follow the spread, or the unchecked one from `login` would replace it.
  return { ...login, verification_uri_complete: browserAddress(address) };
}

async function leaveSignIn(shell: Shell): Promise<void> {
  const engine = requireEngine(shell);
  if (!isAccountReady(await engine.status.buildStatus())) {
    throw new Failure(signInFailures.accountNotReady);
  }
  const identity = await setupIdentity(engine);
  const { step } = await shell.setupProgress.read(identity);
  // `step` keeps the value it had before this update. From "welcome" the progress is started and
  // the setup window opens; from "complete" nothing is updated and the manager window opens.
  if (step === 'welcome') await shell.setupProgress.update(identity, { action: 'start' });
  await (step === 'complete' ? openManagerWindow(shell) : openSetupWindow(shell));
  shell.tray?.refreshInBackground();
}
