/** Makes the app's and the tray's images from `app/assets/mark.svg`: `node scripts/draw-icons.ts`. They are committed. */
import { readFile } from 'node:fs/promises';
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

const mark = await readFile(join(ASSETS, 'mark.svg'), 'utf8');
await using browser = await chromium.launch({ executablePath: await findBrowserProgram() });
for (const { file, size, margin } of IMAGES) {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  const style = `body { margin: ${margin}px } svg { display: block; width: 100%; height: auto }`;
  await page.setContent(`<style>${style}</style>${mark}`);
  await page.screenshot({ path: join(ASSETS, file), omitBackground: true });
}
