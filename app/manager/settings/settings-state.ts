/** The settings as they were last read or answered. A control never shows what was merely asked for. */
import { signal } from '@preact/signals';
import type { DoneGateSetting } from '@tarrowind/shared/app-records/private-mode.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { StartAtLoginNudge } from '../../windows/bridge/records/start-at-login.ts';
import { action } from '../../windows/kit/action.ts';
import { Scope } from '../../windows/kit/scope.ts';
import { bridge } from '../frame/bridge.ts';
import { pageErrors } from '../frame/page-state.ts';
import { readAgainLater } from '../frame/read-again.ts';
import { loadPrivateMode } from './private-mode/mode-state.ts';

export const trayProblem = signal<Sentence | null>(null);
export const startsAtLogin = signal(false);
export const startAtLoginNudge = signal<StartAtLoginNudge | null>(null);
export const doneGate = signal<DoneGateSetting & { unreadable?: true }>({ enabled: false, canWrite: false });

// A change overtakes a read that is still under way.
const startAtLoginReads = new Scope();
const doneGateReads = new Scope();

/** Reads every setting, each on its own: the service being slow does not hold back what this computer knows. */
export async function loadSettings(): Promise<void> {
  await Promise.all([loadTrayProblem(), loadStartAtLogin(), loadDoneGate(), loadPrivateMode()]);
}

export const reloadSettings = action(loadSettings, pageErrors);

export const setStartAtLogin = action(async (enabled: boolean) => {
  startsAtLogin.value = await bridge.setAutostart(enabled);
  startAtLoginReads.end();
  // The notice was about the choice that this one replaces.
  startAtLoginNudge.value = null;
}, pageErrors);

export const setDoneGate = action(async (enabled: boolean) => {
  const answer = await bridge.setDoneGate(enabled);
  doneGateReads.end();
  doneGate.value = { enabled: answer.enabled, canWrite: true };
}, pageErrors);

export function dismissNudge({ signature }: StartAtLoginNudge): void {
  startAtLoginReads.end();
  startAtLoginNudge.value = null;
  // At worst the notice comes once more.
  bridge.dismissAutostartRegression(signature).catch(() => {});
}

async function loadTrayProblem(): Promise<void> {
  trayProblem.value = await bridge.getTrayProblem().catch(() => null);
}

async function loadStartAtLogin(): Promise<void> {
  const isCurrent = startAtLoginReads.next();
  const [enabled, nudge] = await Promise.all([
    bridge.getAutostart().catch(() => false),
    bridge.getAutostartRegression().catch(() => null),
  ]);
  if (!isCurrent()) return;
  startsAtLogin.value = enabled;
  startAtLoginNudge.value = typeof nudge?.signature === 'string' ? nudge : null;
}

async function loadDoneGate(): Promise<void> {
  const isCurrent = doneGateReads.next();
  const setting = await bridge.getDoneGate().catch(() => null);
  if (!isCurrent()) return;
  doneGate.value = setting ?? { enabled: false, canWrite: false, unreadable: true };
  if (!setting) readAgainLater(loadDoneGate, isCurrent);
}
