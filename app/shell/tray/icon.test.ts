/*
 * Writes one-colour mark files to a temporary folder, loads icons from them and compares single
 * pixels of the painted bitmaps, read back as red, green, blue, alpha. Only the first test loads
 * the mark files from the default folder, so it checks sizes and reuse rather than colours.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TrayBitmap } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { TrayIcons } from './icon.ts';

/**
 * The four channels all differ, so a mix-up in their order shows in a comparison.
 */
const MARK = [200, 100, 50, 255];
const OUTLINE = [10, 11, 20, 255];
const NOTHING = [0, 0, 0, 0];

/** Icons over a mark of one colour, whose files hold so many pixels. */
function iconsWithMarks(pixelCounts: Record<number, number> = { 16: 16 * 16, 32: 32 * 32 }): Promise<TrayIcons> {
  const folder = temporaryFolder();
  for (const [size, count] of Object.entries(pixelCounts)) {
    writeFileSync(join(folder, `vextal-tray-${size}.rgba`), Buffer.alloc(count * 4, Buffer.from(MARK)));
  }
  return TrayIcons.load(folder);
}

function rgbaAt(bitmap: TrayBitmap | undefined, x: number, y: number) {
  // The bitmap holds blue first while the mark files hold red first, so red and blue trade places
  // here.
  const [blue, green, red, alpha] = bitmap!.pixels.subarray((y * bitmap!.width + x) * 4);
  return [red, green, blue, alpha];
}

test('the mark that the app carries can be used, and each icon is painted once', async () => {
  const icons = await TrayIcons.load();
  expect(icons.trayIcon('green')).toMatchObject([
    { width: 22, height: 16, scaleFactor: 1 },
    { width: 44, height: 32, scaleFactor: 2 },
  ]);
  // Identity, not equality: the defaults lead to the same key, so the second call must return the
  // image already painted.
  expect(icons.trayIcon('green')).toBe(icons.trayIcon('green', 'normal', 'idle'));
});

test('the dot stands beside the mark in a dark rim, or in the ring of a mode', async () => {
  const icons = await iconsWithMarks();
  const [normal, double] = icons.trayIcon('green');
  expect([rgbaAt(normal, 0, 15), rgbaAt(normal, 15, 0), rgbaAt(normal, 16, 0)]).toEqual([MARK, MARK, NOTHING]);
  expect(rgbaAt(normal, 18, 8)).toEqual([52, 211, 153, 255]);
  // Going down column 37 at double density, the rim is still there at row 22 and gone by row 24.
  // With a mode, the ring's colour shows at row 23.
  expect([rgbaAt(double, 37, 22), rgbaAt(double, 37, 24)]).toEqual([OUTLINE, NOTHING]);

  const [, ringed] = icons.trayIcon('red', 'private');
  expect(rgbaAt(ringed, 37, 16)).toEqual([248, 113, 113, 255]);
  expect(rgbaAt(ringed, 37, 23)).toEqual([176, 115, 255, 255]);
  expect(rgbaAt(icons.trayIcon('red', 'read_only')[1], 37, 23)).toEqual([251, 191, 36, 255]);
});

test('a soft edge fades out in its own colour, not through black', async () => {
  const [, ringed] = (await iconsWithMarks()).trayIcon('red', 'private');
  const [red, green, blue, alpha] = rgbaAt(ringed, 37, 24);
  expect(alpha).toBe(73);
  // A precision of -0.7 accepts a difference below 10^0.7 / 2, about 2.5. A colour darkened by its
  // alpha would miss by far: blue 255 would read 73.
  expect([red, green, blue]).toEqual([176, 115, 255].map((value) => expect.closeTo(value, -0.7)));
});

test.each([
  ['working', 0, [56, 189, 248, 255], '#ooooo#.'],
  ['waiting', 0, [251, 191, 36, 255], '#oo#oo#.'],
  ['waiting', 1, [251, 191, 36, 255], '##oooo##oooo##.'],
] as const)('the badge for %s in representation %i', async (activity, index, fill, across) => {
  const bitmap = (await iconsWithMarks()).trayIcon('yellow', 'normal', activity)[index]!;
  const signs = { [`${OUTLINE}`]: '#', [`${fill}`]: 'o', [`${MARK}`]: '.' };
  // A pixel of any other colour has no sign and joins as an empty string, so the row comes out
  // short and the comparison fails.
  const row = (y: number) => [...across].map((_, x) => signs[`${rgbaAt(bitmap, x, y)}`]).join('');
  // The last character is the mark beyond the badge, so eight characters mean a badge 7 pixels
  // wide. In a bitmap 16 high its top is row 9.
  const side = across.length - 1;
  const top = bitmap.height - side;
  const frame = `${'#'.repeat(side)}.`;
  expect([top - 1, top, top + 3, bitmap.height - 1].map(row)).toEqual(['.'.repeat(side + 1), frame, across, frame]);
});

test.each([
  ['missing', {}],
  ['cut short at one density', { 16: 16 * 16, 32: 100 }],
])('with a mark that is %s, both densities are a plain dot with the badge', async (_, pixelCounts) => {
  const icons = await iconsWithMarks(pixelCounts);
  const image = icons.trayIcon('gray', 'private', 'working');
  expect(image).toMatchObject([
    { width: 16, height: 16 },
    { width: 32, height: 32 },
  ]);
  expect([rgbaAt(image[0], 12, 8), rgbaAt(image[0], 14, 8)]).toEqual([[148, 148, 148, 255], NOTHING]);
  expect(rgbaAt(image[0], 0, 15)).toEqual(OUTLINE);
  // The plain dot shows no mode. The two images have different keys and are painted separately,
  // hence equality and not identity.
  expect(image).toEqual(icons.trayIcon('gray', 'normal', 'working'));
});
