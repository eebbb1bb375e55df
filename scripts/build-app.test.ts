/*
 * Builds a two-file program three times into one folder while a process started from the first
 * build keeps running. That process imports its panel only when told to, after the second build,
 * so the first panel's chunk must still be there.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test } from 'vitest';
import { buildProgram } from './build-app.ts';

/** Loads its panel at the first click, and says whose it is. */
const MAIN = `
  process.stdin.once('data', async () => {
    console.log(await import('./panel.ts').then(({ name }) => name, (error) => error.code));
  });
  console.log('up');`;

test('an app that has run for weeks finds its parts after a new build, and the next build removes them', async () => {
  const [sources, built] = [temporaryFolder(), temporaryFolder()];
  const main = join(sources, 'main.ts');
  writeFileSync(main, MAIN);
  const build = async (panel: string) => {
    writeFileSync(join(sources, 'panel.ts'), `export const name = '${panel}';`);
    await buildProgram(main, built);
  };
  const panels = () => readdirSync(built).filter((name) => name.startsWith('panel-'));

  await build('first');
  // `utimesSync` takes seconds, and 21 days are 1,814,400 of them.
  const weeksAgo = Date.now() / 1000 - 21 * 86_400;
  for (const name of readdirSync(built)) utimesSync(join(built, name), weeksAgo, weeksAgo);
  const app = spawn(process.execPath, [join(built, 'main.js')], { stdio: ['pipe', 'pipe', 'inherit'] });
  onTestFinished(() => void app.kill());
  // The output shows that `main.js` is loaded, so the next build cannot change what this process
  // runs.
  await once(app.stdout, 'data');

  await build('second');
  // As each further start does, which is no new build.
  await build('second');
  app.stdin.write('click\n');
  expect(String(await once(app.stdout, 'data')).trim()).toBe('first');

  const both = panels();
  await build('third');
  // Each panel text gets a chunk name with its own hash. Without any removal the third build would
  // leave three.
  expect([both.length, panels().length]).toEqual([2, 2]);
});
