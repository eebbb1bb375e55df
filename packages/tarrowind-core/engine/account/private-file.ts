import { randomUUID } from 'node:crypto';
import { replaceFile } from '@tarrowind/shared/files/replace-file.ts';

/** Replaces a sign-in file, for its owner only, through a sibling named as the other programs that share it do. */
export function replacePrivateFile(
  path: string,
  contents: string | Uint8Array,
  purpose: 'tmp' | 'rollback' = 'tmp',
): Promise<void> {
  return replaceFile(path, contents, { mode: 0o600, temporary: `${path}.${purpose}-${process.pid}-${randomUUID()}` });
}
