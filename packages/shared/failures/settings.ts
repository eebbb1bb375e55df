/*
 * Holds the frozen texts for settings that did not change or did not hold, with one helper wording
 * the three cases of start-at-login being turned off.
 */
import { sentences } from './sentence.ts';

/**
 * Called while the table is built, so its entries are finished sentences; the name opens the text,
 * hence the capital in 'Your desktop'.
 */
const turnedOff = (system: string) => `${system} turned off start-at-login for Tarrowind — turn it back on?`;

/** Why a setting did not change, or does not hold. */
export const settingsFailures = sentences({
  signInForPrivateMode: 'Sign in to use private mode.',
  privateModeLimited: 'Your workspace limits who can use private mode. Ask an owner or admin to allow it for you.',
  signInForDoneGate: 'Sign in to change workspace enforcement.',
  doneGateLimited: 'Only owners and admins of your workspace can change “Done means deployed”. Ask one of them.',

  startTurnedOffByWindows: turnedOff('Windows'),
  startTurnedOffByMac: turnedOff('macOS'),
  startTurnedOffByDesktop: turnedOff('Your desktop'),
  appMoved: 'Tarrowind’s own file is no longer where it was started. Quit Tarrowind, open it again, then retry.',
  notOwnHome: 'Start at login can be changed only when the app runs in your own home folder.',
});
