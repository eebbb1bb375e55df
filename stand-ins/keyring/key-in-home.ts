import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { KEY_BYTES, type StorageKey } from '@tarrowind/platform/desktop/system/protected-storage.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';

/** Stands in for the system's keyring where the home is not the person's own: the key lies in a file of that home. */
export function keyInHome(home: string): StorageKey {
  let key: Promise<Buffer> | undefined;
  return {
    backend: () => 'trial-key-file',
    find() {
      key ??= readOrCreateKey(join(home, '.trial-keyring'));
      return key;
    },
  };
}

async function readOrCreateKey(path: string): Promise<Buffer> {
  try {
    return await readFile(path);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  const key = randomBytes(KEY_BYTES);
  await replaceFile(path, key);
  return key;
}
