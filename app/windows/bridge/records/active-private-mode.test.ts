/*
 * Checks which private-mode states still count as active when the clock stands at the start of
 * 2030 in UTC.
 */
import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import { expect, test } from 'vitest';
import { activePrivateModeState } from './active-private-mode.ts';

// An end equal to the current time is already over, and 'soon' parses to NaN, which is never later
// than now.
test.each([
  [true, 'infinity', true],
  [true, '2030-01-01T00:00:00.001Z', true],
  [true, '2030-01-01T00:00:00.000Z', false],
  [true, 'soon', false],
  [true, null, false],
  [false, 'infinity', false],
])('signed in: %s, until %s, active: %s', (signedIn, until, active) => {
  const state: PrivateModeState = { signedIn, until, level: 'read_only', allowed: true };
  expect(activePrivateModeState(state, Date.UTC(2030, 0, 1))).toEqual(
    active ? state : { signedIn, until: null, level: null, allowed: true },
  );
});
