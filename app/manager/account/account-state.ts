/*
 * Holds what the account screen shows and makes its calls to the bridge. `loadAccount` fetches the
 * status, has it turned into texts and stores them in `shownAccount`; a sign-out ends with the
 * same call, so the screen follows from a fresh status. Failures of checks and actions share
 * `accountErrors`, which each new check empties first.
 */
import { signal } from '@preact/signals';
import { action } from '../../windows/kit/action.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { Scope } from '../../windows/kit/scope.ts';
import { askToConfirm } from '../../windows/look/overlays/ask-to-confirm.tsx';
import { bridge } from '../frame/bridge.ts';
import { forgetSetupProgress } from '../frame/notices/setup-reminder.tsx';
import { accountTexts, CHECKING, uncheckedTexts } from './account-texts.ts';

/** Stays as it is during a check, so that coming back to the screen does not blank it. */
export const shownAccount = signal(CHECKING);
export const isChecking = signal(false);
export const accountErrors = errorPlace();

const checks = new Scope();

/**
 * Checks can overlap. An older one finds that `isCurrent()` is false and drops its answer or
 * failure, and it leaves `isChecking` on for the newer one to turn off. A failed status call is
 * shown, not thrown, so callers needn't catch it.
 */
export async function loadAccount(): Promise<void> {
  const isCurrent = checks.next();
  isChecking.value = true;
  accountErrors.clear();
  try {
    const texts = accountTexts(await bridge.getAccountStatus());
    if (isCurrent()) shownAccount.value = texts;
  } catch (failure) {
    if (!isCurrent()) return;
    shownAccount.value = uncheckedTexts(shownAccount.value);
    accountErrors.show(failure);
  }
  if (isCurrent()) isChecking.value = false;
}

export const openSetup = action(() => bridge.openSetup(), accountErrors);
export const openAccount = action(() => bridge.openAccount(), accountErrors);

/**
 * The order matters: if the bridge fails, the setup progress is kept and the account stays on
 * screen, since neither later step runs.
 */
export const signOut = action(async () => {
  await bridge.signOut();
  forgetSetupProgress();
  await loadAccount();
}, accountErrors);

export async function askToSignOut(): Promise<void> {
  const confirmed = await askToConfirm({
    title: 'Sign out of Vextal on this computer?',
    detail:
      'This signs out Tarrowind and installed Vextal agent integrations, and stops running tasks. It leaves Tarrowind, integrations, project links, memories, contracts, and Markdown files in place.',
    confirmLabel: 'Sign out',
  });
  if (confirmed) await signOut.run();
}
