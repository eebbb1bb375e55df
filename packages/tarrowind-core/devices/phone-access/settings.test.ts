/*
 * Checks the settings file of phone access against real files in the user's config folder. The
 * reading tests put raw JSON there with `store`, past the checks of the writer, while the others
 * go through `writeRemoteControlSettings` and read back what it left. All of them use the same
 * path, `remote-control.json`, so each test counts on a config folder without leftovers of
 * another.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { expect, test } from 'vitest';
import { readRemoteControlSettings, remoteReportingAllowed, writeRemoteControlSettings } from './settings.ts';

const OFF = { enabled: false, workspace_roots: [] };
const on = (workspace_roots: string[]) => ({ enabled: true, workspace_roots });
const roots = (count: number, name = 'p') => Array.from({ length: count }, (_, at) => `/${name}${at}`);

function store(value: unknown, name = 'remote-control.json'): void {
  mkdirSync(userConfigPath(), { recursive: true });
  writeFileSync(userConfigPath(name), JSON.stringify(value));
}

// The root of 8193 characters alone exceeds the 8192 bytes that are read, so the whole file counts
// as off. Of 150 short roots, the first 100 are kept.
test.each([
  ['not plainly on', { enabled: 1, workspace_roots: ['/a'] }, OFF],
  ['no absolute root', on(['a', '/a\0']), OFF],
  ['too long', on([`/${'a'.repeat(8192)}`]), OFF],
  ['too many roots', on(roots(150)), on(roots(100))],
])('reads a file with %s', async (_, stored, read) => {
  store(stored);
  expect(await readRemoteControlSettings()).toEqual(read);
});

test('a linked file reads as off', async () => {
  store(on(['/a']), 'elsewhere.json');
  symlinkSync(userConfigPath('elsewhere.json'), userConfigPath('remote-control.json'));
  expect(await readRemoteControlSettings()).toEqual(OFF);
});

// Fifty roots of 100 "ü" are some 5500 characters but over 10,000 bytes, so this case passes only
// if the limit is measured in bytes.
test.each([
  ['101 roots', roots(101)],
  ['a relative root', ['a']],
  ['more than could be read back', roots(50, 'ü'.repeat(100))],
])('refuses to write %s, and leaves the old file', async (_, refused) => {
  // The double is dropped on writing, which is why a single "/a" is read back below.
  await writeRemoteControlSettings(on(['/a', '/a']));
  await expect(writeRemoteControlSettings(on(refused))).rejects.toThrow('Invalid remote project folders.');
  expect(await readRemoteControlSettings()).toEqual(on(['/a']));
});

test('settings that cannot be saved are told without their path', async () => {
  // A folder in the place of the file makes the replacement fail.
  mkdirSync(userConfigPath('remote-control.json'), { recursive: true });
  const failure = await writeRemoteControlSettings(on(['/a'])).catch(sentenceOf);
  expect(failure).toBe(projectFailures.phoneNotSaved);
});

test('reporting is allowed in the very folder, by whatever path', async () => {
  const at = (name: string) => join(homedir(), name);
  mkdirSync(at('shop/src'), { recursive: true });
  symlinkSync(at('shop'), at('link'));
  // "gone" is allowed but was never created, so it has no real path and is refused. "link"
  // resolves to the allowed "shop", while "shop/src" lies below it and is not itself listed.
  await writeRemoteControlSettings(on([at('gone'), at('shop')]));
  const answers = await Promise.all(['link', 'shop/src', 'gone'].map((name) => remoteReportingAllowed(at(name))));
  expect(answers).toEqual([true, false, false]);
});
