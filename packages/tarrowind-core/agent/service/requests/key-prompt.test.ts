/*
 * Runs `promptModelKey` with small programs in place of the system's dialog. They show which
 * output is taken as a key, how the dialog is called on Linux and Windows, and that a failure
 * reveals nothing of what was typed.
 */
import { writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Command } from '@tarrowind/platform/desktop/system/system-programs.ts';
import { standInPowerShell } from '@tarrowind/platform/desktop/testing/stand-in-program.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { promptModelKey } from './key-prompt.ts';

/**
 * Node itself plays the dialog. Setting `exitCode` rather than exiting at once lets the output be
 * written first.
 */
const printing = (text: string, status = 0): Command => ({
  program: process.execPath,
  args: ['-e', `process.stdout.write(${JSON.stringify(text)}); process.exitCode = ${status}`],
});

test('the key is what the dialog printed, without the space around it', async () => {
  expect(await promptModelKey(printing('  sk-1 2\n'))).toBe('sk-1 2');
  // 8192 characters is the longest key; 8193 are refused below.
  expect(await promptModelKey(printing('k'.repeat(8192)))).toHaveLength(8192);
});

test.runIf(process.platform === 'linux')('the dialog asks for the API key, and hides it', async () => {
  const folder = temporaryFolder();
  // Prints its own arguments, which then come back as if they were the key. It is found first
  // because its folder leads the path.
  writeFileSync(join(folder, 'zenity'), '#!/bin/sh\necho "$@"', { mode: 0o700 });
  process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
  expect(await promptModelKey()).toMatch(/^--entry --hide-text .*--text=Enter the model API key\./);
});

test('on Windows the dialog has an owner, without which a first window stays hidden', async () => {
  const script = standInPowerShell('sk-1');
  expect(await promptModelKey()).toBe('sk-1');
  expect(script()).toContain('$form.ShowDialog($front)');
});

// The last would be a good key once trimmed, but its 20,009 characters exceed the 16,384 that are
// read from a dialog.
test.each<[string, Command]>([
  ['is missing', { program: '/no/such/dialog', args: [] }],
  ['was cancelled', printing('sk-secret', 1)],
  ['is left empty', printing(' \n')],
  ['gives two lines', printing('sk-secret\nsecond')],
  ['gives too long a key', printing('k'.repeat(8193))],
  ['prints too much', printing(`sk-secret${' '.repeat(20_000)}`)],
])('a dialog that %s fails with one sentence, and with nothing that it printed', async (_, dialog) => {
  const failure = await promptModelKey(dialog).catch((error) => error);
  expect(failure.message).toMatch(/^Secure key entry cancelled or unavailable\./);
  // Neither a cause nor the program's output hangs on the error, since either could carry the key
  // into a log.
  expect(Object.getOwnPropertyNames(failure)).toEqual(['stack', 'message']);
});
