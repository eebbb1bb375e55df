/*
 * Checks the menu's placement as plain arithmetic: each row gives a toggle, a window size and
 * those fields of the result that matter to it.
 */
import { expect, test } from 'vitest';
import { placeMenu } from './menu-placement.ts';

// At top 165 the room above is 165 − 6 = 159, short of 160, and below 203 there are 780 − 203 =
// 577, so the menu opens below. At 166 the room is exactly 160, and it stays above.
test.each([
  ['above', { top: 700 }, [1120, 780], { left: 10, top: null, bottom: 86, width: 208, maxHeight: 686 }],
  ['below, near the top', { top: 165 }, [1120, 780], { top: 203, bottom: null, maxHeight: 569 }],
  ['above, with just enough room', { top: 166 }, [1120, 780], { top: null, maxHeight: 152 }],
  ['above and short, with less room below', { top: 120 }, [1120, 200], { top: null, bottom: 86, maxHeight: 106 }],
  ['inside, for a toggle scrolled away', { top: 900 }, [1120, 780], { bottom: 8, maxHeight: 764 }],
  ['moved left in a narrow window', { top: 700, left: 150, width: 90 }, [300, 780], { left: 112, width: 180 }],
  ['within the margins of a tiny one', { top: 0 }, [120, 10], { left: 8, width: 104, maxHeight: 0 }],
] as const)('the menu stands %s', (_, given, [width, height], placement) => {
  const toggle = { left: 10, width: 208, bottom: given.top + 32, ...given };
  expect(placeMenu(toggle, { width, height })).toMatchObject(placement);
});
