import type { SetupBridge } from '../bridge/contracts.ts';

declare const tarrowind: SetupBridge | undefined;

/** The window's bridge. A page that was given none gets one that refuses all, and so shows a failure, not a blank. */
export function setupBridge(): SetupBridge {
  if (typeof tarrowind !== 'undefined') return tarrowind;
  const refuse = () =>
    Promise.reject(new Error('Tarrowind could not load setup. Quit and reopen the app, then try again.'));
  return new Proxy({} as SetupBridge, { get: () => refuse });
}
