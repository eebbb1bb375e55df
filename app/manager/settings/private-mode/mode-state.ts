/** The service is the authority on the mode: the window asks for a change, and then shows what it reads back. */
import { signal } from '@preact/signals';
import type { CaptureMode, PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { activePrivateModeState } from '../../../windows/bridge/records/active-private-mode.ts';
import { action } from '../../../windows/kit/action.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { bridge } from '../../frame/bridge.ts';
import { pageErrors } from '../../frame/page-state.ts';
import { readAgainLater } from '../../frame/read-again.ts';
import { type ModeChoice, requestOf, timedEnd } from './mode-texts.ts';

interface ModeReading {
  /** In its active form. There is none before the first read and after one that failed. */
  state?: PrivateModeState;
  unreadable?: true;
}

export const privateMode = signal<ModeReading>({});
export const segmentErrors = errorPlace();
export const bannerErrors = errorPlace();

const reads = new Scope();
let expiry: ReturnType<typeof setTimeout> | undefined;

export async function loadPrivateMode(): Promise<void> {
  const isCurrent = reads.next();
  const state = await bridge.getPrivateMode().catch(() => null);
  if (!isCurrent()) return;
  if (state) return showState(state);
  privateMode.value = { unreadable: true };
  readAgainLater(loadPrivateMode, isCurrent);
}

export const chooseInSettings = action(change, pageErrors);

export const chooseOnHome = action(
  (mode: CaptureMode) => change(mode === 'normal' ? 'off' : `${mode}:forever`),
  segmentErrors,
);

export const turnOff = action(() => change('off'), bannerErrors);

/** Reads back after a failure too: the change may have gone through although its answer was lost. */
async function change(choice: ModeChoice): Promise<void> {
  try {
    await bridge.setPrivateMode(...requestOf(choice));
  } finally {
    await loadPrivateMode();
  }
}

function showState(read: PrivateModeState): void {
  const state = activePrivateModeState(read);
  privateMode.value = { state };
  segmentErrors.clear();
  bannerErrors.clear();

  clearTimeout(expiry);
  const end = timedEnd(state);
  if (!end) return;
  const onEnd = () => {
    // The mode ends on time even when the service cannot be asked.
    showState(state);
    void loadPrivateMode();
  };
  expiry = setTimeout(onEnd, Math.min(end.getTime() - Date.now(), LONGEST_TIMER_MS));
}
