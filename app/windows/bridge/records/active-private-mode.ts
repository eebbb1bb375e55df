import type { CaptureMode, PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';

export const MODE_NAMES: Record<CaptureMode, string> = { normal: 'Normal', read_only: 'Read-only', private: 'Private' };

/** The state as it holds now: a mode whose time is up reads as off, even before the service says so. */
export function activePrivateModeState(state: PrivateModeState, now = Date.now()): PrivateModeState {
  const lasts = state.until === 'infinity' || (state.until !== null && Date.parse(state.until) > now);
  return state.signedIn && lasts ? state : { ...state, until: null, level: null };
}

/** The mode of a state in its active form. */
export function modeShown(state: PrivateModeState | undefined): CaptureMode {
  return state?.signedIn && state.until ? (state.level ?? 'private') : 'normal';
}
