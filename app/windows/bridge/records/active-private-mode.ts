import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';

/** The state as it holds now: a mode whose time is up reads as off, even before the service says so. */
export function activePrivateModeState(state: PrivateModeState, now = Date.now()): PrivateModeState {
  const lasts = state.until === 'infinity' || (state.until !== null && Date.parse(state.until) > now);
  return state.signedIn && lasts ? state : { ...state, until: null, level: null };
}
