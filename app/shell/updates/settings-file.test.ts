/*
 * Checks the settings file through real reads and writes: a missing file means on, a saved choice
 * comes back unchanged, and an unreadable one means off with a single debug line.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test } from 'vitest';
import { readAppUpdateSettings, writeAppUpdateSettings } from './settings-file.ts';

test('automatic download is on until the user has chosen', async () => {
  const path = join(homedir(), 'data', 'settings.json');
  const log = recordingLogger();
  expect(await readAppUpdateSettings(path, log)).toBe(true);
  for (const choice of [true, false]) {
    await writeAppUpdateSettings(path, choice);
    expect(await readAppUpdateSettings(path, log)).toBe(choice);
  }
  // Pins the exact bytes, since the reader refuses other versions and extra keys.
  expect(readFileSync(path, 'utf8')).toBe('{"schemaVersion":1,"automaticDownload":false}\n');
  expect(log.lines).toEqual([]);
});

// The third text is valid JSON, padded with spaces to 20,000 characters, so it fails on the
// 16,384-byte limit alone.
test.each([
  '',
  '{',
  '{"schemaVersion":1,"automaticDownload":true}'.padEnd(20_000),
  '{"schemaVersion":2,"automaticDownload":true}',
  '{"schemaVersion":1,"automaticDownload":true,"other":1}',
])('a choice that cannot be read means off (%#)', async (text) => {
  const path = join(homedir(), 'settings.json');
  const log = recordingLogger();
  writeFileSync(path, text);
  expect(await readAppUpdateSettings(path, log)).toBe(false);
  expect(log.lines).toEqual([expect.stringMatching(/^debug app update settings ignored: /)]);
});
