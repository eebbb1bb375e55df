/*
 * Keeps a built program running while later builds go into the same folder, and checks that a part
 * it loads late is still there, then gone one build later. Each build rewrites `panel.ts` in the
 * source folder, which gives a new part beside the old one. The order counts: the first build is
 * aged before the program starts, and the click is sent only after the second build.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test } from 'vitest';
import { buildProgram } from './build-app.ts';
import { buildPage } from './build-pages.ts';

/** Loads its panel at the first click, and says whose it is. */
const MAIN = `
  process.stdin.once('data', async () => {
    console.log(await import('./panel.ts').then(({ name }) => name, (error) => error.code));
  });
  console.log('up');`;

test.each([
  ['an app', 'main.ts', buildProgram],
  ['a window', 'main.html', buildPage],
])(
  '%s that has been open for weeks finds its parts after a new build, and the next one removes them',
  async (_, entry, build) => {
    const [sources, built] = [temporaryFolder(), temporaryFolder()];
    writeFileSync(join(sources, 'main.ts'), MAIN);
    writeFileSync(join(sources, 'main.html'), '<script type="module" src="./main.ts"></script>');
    const buildWith = async (panel: string) => {
      writeFileSync(join(sources, 'panel.ts'), `export const name = '${panel}';`);
      await build(join(sources, entry), built);
    };
    const panels = () => readdirSync(built).filter((name) => name.includes('panel-'));

    await buildWith('first');
    // `utimesSync` takes seconds, not milliseconds. All files of the first build get the same age
    // of 21 days.
    const weeksAgo = Date.now() / 1000 - 21 * 86_400;
    for (const name of readdirSync(built)) utimesSync(join(built, name), weeksAgo, weeksAgo);
    // The script of a window needs no browser for this.
    const app = spawn(process.execPath, [join(built, 'main.js')], { stdio: ['pipe', 'pipe', 'inherit'] });
    onTestFinished(() => void app.kill());
    await once(app.stdout, 'data');

    await buildWith('second');
    // As each further start does, which is no new build.
    await buildWith('second');
    app.stdin.write('click\n');
    expect(String(await once(app.stdout, 'data')).trim()).toBe('first');

    const both = panels();
    await buildWith('third');
    // Two before are first and second, two after are second and third: the first panel has gone.
    expect([both.length, panels().length]).toEqual([2, 2]);
  },
);
