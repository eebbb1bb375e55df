/*
 * Checks that a secret sealed under a home's key file can be opened by a new storage for that
 * home, and is rejected by one for another home.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { createSystem } from '@tarrowind/platform/desktop/system/create-system.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { keyInHome } from './key-in-home.ts';

const storageOf = (home: string) =>
  createSystem({ executable: process.execPath, log() {}, storageKey: keyInHome(home) }).protectedStorage;

test('without any keyring, a secret outlasts a restart and opens in its own home only', async () => {
  const home = temporaryFolder();
  const storage = storageOf(home);
  // Both encryptions start on a fresh home, and `find` hands out one shared promise, so they get
  // the same key.
  const sealed = await Promise.all([storage.encrypt('one'), storage.encrypt('two')]);
  expect(await Promise.all(sealed.map((bytes) => storageOf(home).decrypt(bytes)))).toEqual(['one', 'two']);
  await expect(storageOf(temporaryFolder()).decrypt(sealed[0])).rejects.toThrow('another keyring');
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(join(home, '.trial-keyring')).mode & 0o777).toBe(0o600);
});
