/*
 * Checks that FileHashes reuses a digest while the file's stamp stands, and reads again when only
 * the change time has moved.
 */
import { realpathSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { FileHashes } from './file-hashes.ts';

// A spy keeps the real digest, so hashes stay true while calls are counted.
vi.mock('@tarrowind/shared/files/digest-file.ts', { spy: true });

test('a file is read once, and again after a change that keeps its size and its date', async () => {
  const path = join(realpathSync(temporaryFolder()), 'a.test.js');
  const write = (text: string) => {
    writeFileSync(path, text);
    // Equal modification times leave ctime to tell the two writes apart.
    utimesSync(path, 1000, 1000);
    return statSync(path).ctimeMs;
  };
  const first = write('one');
  // A minute ahead, the file is past the 2000 ms of settling; a small file younger than that is
  // not remembered.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const hashes = new FileHashes();
  expect([await hashes.sha256(path, 3), await hashes.sha256(path, 3)]).toEqual([sha256Hex('one'), sha256Hex('one')]);
  expect(digestFile).toHaveBeenCalledOnce();

  // Repeats until the clock has ticked, since two quick writes may share a change time.
  while (write('two') === first);
  expect(await hashes.sha256(path, 3)).toBe(sha256Hex('two'));
});
