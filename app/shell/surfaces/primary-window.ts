/*
 * Picks a window from the account status and the saved setup progress, and hands the opening to
 * the matching opener.
 */
import { isAccountReady } from '../../windows/bridge/records/account.ts';
import { setupIdentity } from '../setup/identity.ts';
import type { Shell } from '../shell.ts';
import { openManagerWindow, openOnboardingWindow, openSetupWindow } from './open-surface.ts';

/** Opens the window that fits how far the user has come: sign-in, then setup, then the manager. */
export async function openPrimaryWindow(shell: Shell): Promise<void> {
  const { engine, log, slots, setupProgress } = shell;
  if (!engine) return;
  log.debug('primary window requested (user)');
  if (slots.onboarding) return slots.onboarding.show();

  const isReady = isAccountReady(await engine.status.buildStatus());
  // Progress is read only for a ready account. Otherwise the step counts as 'welcome', so a user
  // who finished setup and then signed out gets the sign-in window.
  const step = isReady ? (await setupProgress.read(await setupIdentity(engine))).step : 'welcome';
  if (step === 'welcome') {
    log.debug('opening onboarding window');
    return openOnboardingWindow(shell);
  }
  log.debug('opening integration manager window');
  return step === 'complete' ? openManagerWindow(shell) : openSetupWindow(shell);
}
