/*
 * Supplies the bridge answers that a manager test starts from, which openWindow overlays with the
 * test's own. Nearly all are fixed, but the private mode is remembered: what setPrivateMode
 * stores, getPrivateMode returns afterwards.
 */
import { inspectionOf } from '@tarrowind/shared/testing/integration-records.ts';
import type { PageAnswers } from '../../windows/testing/show-page.ts';
import { memoryStateOf } from '../memory/testing/memory-records.ts';
import { catalogOf, finishedSetup, folder, normalMode, readyAccount, updateStateOf } from './records.ts';

/** A shell whose user is signed in and set up, and whose service takes every change of the mode. */
export function usualAnswers(): PageAnswers<'manager'> {
  // Held per call of usualAnswers, so one window's change of mode does not leak into the next
  // test.
  let mode = normalMode;
  return {
    ready: () => {},
    getSetupProgress: () => finishedSetup,
    getAccountStatus: () => readyAccount,
    // Gives Personal one project and Harbor two, with Storefront linked to two folders.
    getProjectCatalog: () =>
      catalogOf(
        folder('Personal', 'Field notes'),
        folder('Harbor', 'Storefront'),
        folder('Harbor', 'Storefront', { root: '/work/storefront-admin' }),
        folder('Harbor', 'Billing service'),
      ),
    getMemoryState: () => memoryStateOf(),
    getMemoryReport: () => null,
    getIntegrations: () => [inspectionOf('claude-code')],
    getLocalSourceStatus: () => [],
    getRemoteControlSettings: () => ({
      available: false,
      enabled: false,
      workspace_roots: [],
      workspace_eligibility: [],
    }),
    getAppUpdateState: () => updateStateOf(),
    getTrayProblem: () => null,
    getAutostart: () => true,
    getAutostartRegression: () => null,
    getDoneGate: () => ({ enabled: false, canWrite: true }),
    nativeAgent: {
      preview: () => ({ enabled: false, active: false, restartRequired: false }),
      available: () => ({ available: false }),
      hasActiveTasks: () => false,
    },
    nativeDevices: { available: () => ({ available: false }) },
    getPrivateMode: () => mode,
    setPrivateMode(duration, level = 'private') {
      // Any duration but 'forever' ends one hour from now, whatever length was asked for. For
      // 'off' the value goes unused, as the next line returns to the normal mode.
      const until = duration === 'forever' ? 'infinity' : new Date(Date.now() + 3_600_000).toISOString();
      mode = duration === 'off' ? normalMode : { ...normalMode, until, level };
      return mode;
    },
  };
}

/**
 * The return type `never` lets this take the place of an answer of any type.
 */
export function offline(): never {
  throw new Error('fetch failed: connect ECONNRESET 10.0.0.1');
}

/** What the window says to `offline`. */
export const OFFLINE_TEXT = 'Check your internet connection, then try again.';
