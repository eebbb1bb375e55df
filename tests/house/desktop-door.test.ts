/*
 * Checks from two sides that tests leave the desktop alone: by running a helper program that tries
 * to reach it, and by searching the product's imports for synchronous starts. The helper runs in a
 * process of its own for each platform, because it changes `process.platform` and how programs are
 * started.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { importsOf, readProductSources } from './testing/sources.ts';

test.each([
  ['darwin', ['ioreg', 'open', 'osascript']],
  ['win32', ['explorer.exe', 'powershell.exe', 'rundll32.exe', 'tray_windows_release.exe']],
  ['linux', ['gio', 'notify-send', 'xdg-open', 'zenity']],
])('on %s a test reaches neither the desktop nor the keychain', async (platform, missing) => {
  const program = join(import.meta.dirname, 'testing', 'reach-the-desktop.ts');
  const { stdout } = await promisify(execFile)(process.execPath, [program, platform]);
  // A program may be asked for several times, so a set keeps one of each. Sorting makes the order
  // of the calls irrelevant, and the lists above must be sorted too.
  const asked = new Set<string>(JSON.parse(stdout));
  expect([...asked].sort()).toEqual(missing.map((name) => `/not-in-a-test/${name}`));
});

test('the app starts no program synchronously, which would pass that door and hold up the app', () => {
  // The search for the word spares most files the parsing. Taking the whole module, reported as
  // `*`, counts as well, since `execSync` could be called through it.
  const starts = Object.entries(readProductSources())
    .filter(([path, text]) => /^(app|packages|platform)\//.test(path) && text.includes('child_process'))
    .flatMap(([path, text]) => importsOf(path, text).map((entry) => ({ path, ...entry })))
    .filter(
      ({ target, names }) => /child_process$/.test(target) && names.some(({ exported }) => /Sync$|^\*$/.test(exported)),
    );
  expect(starts).toEqual([]);
});
