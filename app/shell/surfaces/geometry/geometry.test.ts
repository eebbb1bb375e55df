/*
 * Checks where windows are placed and how their saved states survive on disk. Placement is
 * computed from plain rectangles on two made-up displays, while the store works on real files in
 * temporary folders. Broken files must read as undefined, which placement in turn treats as a
 * first opening.
 */
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Rectangle } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { placeWindow } from './place-window.ts';
import type { WindowState } from './window-state.ts';
import { WindowStateStore } from './window-state-store.ts';

const box = (x: number, y: number, width: number, height: number): Rectangle => ({ x, y, width, height });
const left = { id: 1, workArea: box(0, 0, 1200, 800) };
/**
 * Begins where the left display ends, and reaches to x 3120 and y 1080.
 */
const right = { id: 2, workArea: box(1200, 20, 1920, 1060) };
const savedAt = (bounds: Rectangle, more = {}): WindowState => ({
  bounds,
  maximized: false,
  fullscreen: false,
  ...more,
});

describe('placement', () => {
  // First opening: the width is min(1120, 1200 - 48) = 1120 and the height min(780, 800 - 48) =
  // 752, centred at 40 and 24. A window from x 900 to 1800 has 300 on the left display and 600 on
  // the right, so it moves to 1200. From 750 to 1650 it has 450 on each; the first display wins
  // and x is pulled back to 1200 - 900 = 300. At x 9000 it overlaps neither, so its displayId
  // decides, and x becomes 3120 - 900 = 2220.
  test.each<[string, WindowState | undefined, Rectangle]>([
    ['for the first time', undefined, box(40, 24, 1120, 752)],
    ['as it was left', savedAt(box(1300, 100, 900, 600)), box(1300, 100, 900, 600)],
    ['mostly on the second display', savedAt(box(900, 0, 900, 600)), box(1200, 20, 900, 600)],
    ['evenly on both', savedAt(box(750, 100, 900, 600)), box(300, 100, 900, 600)],
    [
      'out of sight of a display that is there',
      savedAt(box(9000, 0, 900, 600), { displayId: 2 }),
      box(2220, 20, 900, 600),
    ],
    ['on a display that is gone', savedAt(box(-9000, 0, 2000, 2000), { displayId: 7 }), box(0, 0, 1200, 800)],
    ['too small', savedAt(box(10, 10, 100, 100)), box(10, 10, 760, 560)],
  ])('of the manager %s', (_, saved, bounds) => {
    expect(placeWindow('manager', saved, [left, right], left).bounds).toEqual(bounds);
  });

  test('gives up its minimum on a tiny display', () => {
    const tiny = { id: 3, workArea: box(0, 0, 700, 500) };
    // The fallback is not in the list, so the only usable display is taken. The usual width, 700 -
    // 48 = 652, is then raised to the minimum, itself cut from 760 to 700.
    const placement = placeWindow('setup', undefined, [tiny], left);
    expect(placement).toMatchObject({ bounds: tiny.workArea, minWidth: 700, minHeight: 500, displayId: 3 });
  });

  test('centres the sign-in window on the fallback display, and never lets it fill that', () => {
    // x is 1200 + (1920 - 640) / 2 = 1840, and y is 20 + (1060 - 640) / 2 = 230.
    expect(placeWindow('onboarding', undefined, [left, right], right).bounds).toEqual(box(1840, 230, 640, 640));
    const filling = savedAt(left.workArea, { maximized: true, fullscreen: true });
    expect(placeWindow('onboarding', filling, [left], left)).toMatchObject({ maximized: false, fullscreen: false });
  });

  test('passes over displays without a work area', () => {
    const broken = { id: 4, workArea: box(0, 0, 0, 0) };
    expect(placeWindow('manager', undefined, [broken, right], broken).displayId).toBe(2);
    // With no usable display in the list, the fallback is taken although it is not listed.
    expect(placeWindow('manager', undefined, [broken], left).displayId).toBe(1);
    expect(() => placeWindow('manager', undefined, [broken], broken)).toThrow('No usable display is available');
  });
});

describe('the saved states', () => {
  const state = savedAt(box(10, 20, 900, 600));
  // Extra fields go in last at the top level, so they can replace the schema version.
  const fileOf = (manager: unknown, more = {}) => JSON.stringify({ schemaVersion: 1, surfaces: { manager }, ...more });

  test('keep the other surface when one is written, and never hold the sign-in window', async () => {
    const folder = temporaryFolder();
    // The stray key must be gone from the file at the end: only known fields are carried over.
    writeFileSync(join(folder, 'window-state.json'), fileOf({ ...state, stray: 1 }));
    const store = new WindowStateStore(folder);
    store.write('setup', { ...state, displayId: 2 });
    store.write('onboarding', state);
    // Read before the write has settled, so the store has to answer with the new state already.
    expect(await store.read('setup')).toEqual({ ...state, displayId: 2 });
    await store.settled();
    const { surfaces } = JSON.parse(readFileSync(join(folder, 'window-state.json'), 'utf8'));
    expect(surfaces).toEqual({ manager: state, setup: { ...state, displayId: 2 } });
  });

  // The spaces that pad the oversized file leave its JSON valid, so its size alone makes it
  // ignored.
  test.each([
    ...[0, -1, 900.5, 100_001].map((width) => [`a width of ${width}`, fileOf(savedAt(box(0, 0, width, 600)))]),
    ['a flag that is none', fileOf({ ...state, maximized: 1 })],
    ['another version', fileOf(state, { schemaVersion: 2 })],
    ['too many bytes', fileOf(state).padEnd(65_537)],
    ['broken text', '{'],
  ])('are ignored with %s', async (_, text) => {
    const folder = temporaryFolder();
    writeFileSync(join(folder, 'window-state.json'), text!);
    expect(await new WindowStateStore(folder).read('manager')).toBeUndefined();
  });

  test('are not read through a link', async () => {
    const folder = temporaryFolder();
    writeFileSync(join(folder, 'elsewhere'), fileOf(state));
    // The target is relative to the link's own folder and holds a valid state, so only the link
    // itself can be the reason for undefined.
    symlinkSync('elsewhere', join(folder, 'window-state.json'));
    expect(await new WindowStateStore(folder).read('manager')).toBeUndefined();
  });
});
