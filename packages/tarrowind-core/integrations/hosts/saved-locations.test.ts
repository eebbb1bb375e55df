/*
 * Writes and reads the saved agent paths in the home folder, first by way of the module itself and
 * then with faulty files put there by hand. A faulty file has to give an empty object and one
 * debug line with the reason, not an error.
 */
import { statSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test } from 'vitest';
import {
  defaultIntegrationLocationsPath,
  readIntegrationLocations,
  writeIntegrationLocations,
} from './saved-locations.ts';

test('reads back what it wrote, and neither writes a bad path nor follows a link', async () => {
  const log = recordingLogger();
  // No file is there yet, which is no fault and so is not logged.
  expect(await readIntegrationLocations(undefined, log)).toEqual({});
  expect(log.lines).toEqual([]);

  const locations = { codex: '/opt/codex', cursor: 'C:\\Cursor\\Cursor.exe' };
  await writeIntegrationLocations(locations);
  // The refused write must leave the earlier file alone, as the next read shows.
  await expect(writeIntegrationLocations({ codex: 'codex' })).rejects.toThrow('invalid agent path');
  expect(await readIntegrationLocations()).toEqual(locations);
  expect(statSync(defaultIntegrationLocationsPath()).mode & 0o777).toBe(0o600);

  symlinkSync(defaultIntegrationLocationsPath(), join(homedir(), 'link'));
  expect(await readIntegrationLocations(join(homedir(), 'link'))).toEqual({});
});

/**
 * The path of `cursor` is good in each case, so an empty result shows that one bad entry discards
 * its neighbours too.
 */
const withPath = (path: unknown) => ({ schemaVersion: 1, locations: { cursor: '/opt/cursor', codex: path } });

// The two long paths fail at different steps: 4,097 characters fit into the file limit of 32,768
// bytes and fail as a path, while 40,000 exceed it before any parsing.
test.each([
  [[], 'must be an object'],
  [{ ...withPath('/a'), more: 1 }, 'have an unsupported shape'],
  [{ ...withPath('/a'), schemaVersion: 2 }, 'have an unsupported shape'],
  [{ schemaVersion: 1, locations: { vim: '/a' } }, 'contain an invalid agent path'],
  [withPath('bin/codex'), 'contain an invalid agent path'],
  [withPath('/a\0b'), 'contain an invalid agent path'],
  [withPath('/'.repeat(4097)), 'contain an invalid agent path'],
  [withPath('/'.repeat(40_000)), 'have an invalid type or size'],
])('ignores a faulty file as a whole (%#)', async (settings, reason) => {
  const log = recordingLogger();
  writeFiles(homedir(), { 'locations.json': JSON.stringify(settings) });
  expect(await readIntegrationLocations(join(homedir(), 'locations.json'), log)).toEqual({});
  expect(log.lines).toEqual([`debug integration location settings ignored: location settings ${reason}`]);
});
