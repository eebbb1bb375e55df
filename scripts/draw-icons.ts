/** Makes the app's and the tray's images from `app/assets/mark.svg`: `node scripts/draw-icons.ts`. They are committed. */
import { copyFile, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findBrowserProgram } from '@tarrowind/platform/desktop/windows/browser-program.ts';
import { chromium } from 'playwright-core';

const ASSETS = join(import.meta.dirname, '../app/assets');

/** The tray's margin keeps the mark clear of the status dot; the app's is the one that docks and launchers expect. */
const IMAGES = [
  { file: 'vextal-app.png', size: 512, margin: 40 },
  { file: 'vextal-tray-16.png', size: 16, margin: 1 },
  { file: 'vextal-tray-32.png', size: 32, margin: 2 },
];

const MARK = join(ASSETS, 'mark.svg');
/** The desktop layer's questions stand in windows of their own, whose pages can load nothing of the app's. */
const DIALOG_ICON = join(import.meta.dirname, '../platform/desktop/dialogs/page/icon.svg');

await copyFile(MARK, DIALOG_ICON);
const mark = await readFile(MARK, 'utf8');
await using browser = await chromium.launch({ executablePath: await findBrowserProgram() });
for (const { file, size, margin } of IMAGES) {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  const style = `body { margin: ${margin}px } svg { display: block; width: 100%; height: auto }`;
  await page.setContent(`<style>${style}</style>${mark}`);
  const png = await page.screenshot({ path: join(ASSETS, file), omitBackground: true });
  // The tray reads bare pixels, which spares the resident app a decoder.
  if (file.includes('tray')) {
    const pixels = await page.evaluate(pixelsOf, [...png]);
    await writeFile(join(ASSETS, file.replace('.png', '.rgba')), Uint8Array.from(pixels));
  }
}

/** Runs in the page. */
async function pixelsOf(png: number[]): Promise<number[]> {
  const image = await createImageBitmap(new Blob([Uint8Array.from(png)]));
  const context = new OffscreenCanvas(image.width, image.height).getContext('2d');
  if (!context) throw new Error('This browser cannot draw on a canvas.');
  context.drawImage(image, 0, 0);
  return [...context.getImageData(0, 0, image.width, image.height).data];
}
