/*
 * Runs the switch for Claude Code's own memory against real files in the home folder, and compares
 * the resulting bytes, status and permissions. A table covers both modes on missing, valid,
 * already correct and broken settings. Further tests cover what the table cannot: a link whose
 * target does not exist yet, a pipe in place of the file, and a process killed during the write.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, statSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { readNativeMemoryManaged, setNativeAutoMemory } from './claude-switch.ts';
import { claudeFiles, claudeFolder } from './testing/claude-home.ts';

/**
 * The layout that the switch itself writes: two spaces of indent and a final newline. Rows marked
 * "applied" expect it even where the input was on one line.
 */
const written = (settings: object) => `${JSON.stringify(settings, null, 2)}\n`;

// Each row holds the file before, the mode, the status and the file after. An undefined first
// value means that there is no settings file yet.
test.each([
  [undefined, 'disable', 'applied', written({ autoMemoryEnabled: false })],
  ['{"autoMemoryEnabled":true,"a":1}', 'disable', 'applied', written({ autoMemoryEnabled: false, a: 1 })],
  ['{"autoMemoryEnabled":false}', 'disable', 'unchanged', '{"autoMemoryEnabled":false}'],
  ['{"autoMemoryEnabled":true,"a":1}', 'off', 'applied', written({ a: 1 })],
  ['{"a":1}', 'off', 'unchanged', '{"a":1}'],
  // As some editors save it. Claude Code leaves the mark out too when it writes the file.
  ['\uFEFF{"a":1}', 'disable', 'applied', written({ a: 1, autoMemoryEnabled: false })],
  ['{"a":1,}', 'disable', 'failed', '{"a":1,}'],
] as const)('%s and "%s": %s', async (before, mode, status, after) => {
  if (before) writeFiles(claudeFolder(), { 'settings.json': before });
  expect((await setNativeAutoMemory(mode)).status).toBe(status);
  // For "unchanged" and "failed" the text must be the very same, so a mere reformatting would show
  // up here.
  expect(claudeFiles()).toEqual({ 'settings.json': after });
  // Looking for the word is enough, since in these rows "false" appears only as the value of
  // `autoMemoryEnabled`. The broken row has none, and unreadable settings count as not managed.
  expect((await readNativeMemoryManaged()).managed).toBe(after.includes('false'));
});

test('linked settings stay a link and keep their permissions, even where the link leads nowhere yet', async () => {
  const real = join(homedir(), 'dotfiles', 'claude.json');
  mkdirSync(claudeFolder());
  symlinkSync('../dotfiles/claude.json', join(claudeFolder(), 'settings.json'));
  await setNativeAutoMemory('disable');
  // Done after the first write, because that write creates the target. A usual umask would cut
  // 0o666 down, so the mode survives only if it is set explicitly.
  chmodSync(real, 0o666);
  await setNativeAutoMemory('off');
  // The one field that "disable" added is gone again, which leaves an empty object and not an
  // empty file.
  expect(readFiles(homedir())).toEqual({
    '.claude/settings.json': '-> ../dotfiles/claude.json',
    'dotfiles/claude.json': '{}\n',
  });
  expect(statSync(real).mode & 0o777).toBe(0o666);
});

test('a pipe in place of the settings holds nothing up', async () => {
  mkdirSync(claudeFolder());
  // Opening a pipe for reading waits until somebody writes to it. Without the check for a regular
  // file both calls below would hang.
  execFileSync('mkfifo', [join(claudeFolder(), 'settings.json')]);
  expect((await readNativeMemoryManaged()).managed).toBe(false);
  expect((await setNativeAutoMemory('disable')).status).toBe('failed');
});

test('a kill never costs the settings, and the next change leaves nothing behind', async () => {
  await crashAtEveryEffect({
    prepare: () => writeFiles(claudeFolder(), { 'settings.json': '{"a":1}' }),
    work: () => setNativeAutoMemory('disable'),
    // The same call serves as recovery, whether the kill came before or after the new text was in
    // place. Only `settings.json` may remain, so a leftover temporary file fails the test.
    recover: () => setNativeAutoMemory('disable'),
    outcome: claudeFiles,
    allowed: [{ 'settings.json': written({ a: 1, autoMemoryEnabled: false }) }],
  });
});
