import { randomUUID } from 'node:crypto';
import { basename, dirname } from 'node:path';
import { removeLeftovers } from '@tarrowind/shared/files/removing/remove-leftovers.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';

const SIBLING_ENDING = /^\.(?:tmp|rollback)-\d+-[0-9a-f-]{36}$/;

/** Replaces a sign-in file, for its owner only, through a sibling named as the other programs that share it do. */
export function replacePrivateFile(
  path: string,
  contents: string | Uint8Array,
  purpose: 'tmp' | 'rollback' = 'tmp',
): Promise<void> {
  const temporary = `${path}.${purpose}-${process.pid}-${randomUUID()}`;
  return replaceFile(path, contents, { mode: 0o600, temporary });
}

/** Removes the siblings that killed writes of a sign-in file left, and tells how many. */
export function removePrivateLeftovers(path: string, minAgeMs?: number): Promise<number> {
  const own = basename(path);
  const isSibling = (name: string) => name.startsWith(own) && SIBLING_ENDING.test(name.slice(own.length));
  return removeLeftovers(dirname(path), isSibling, minAgeMs);
}
