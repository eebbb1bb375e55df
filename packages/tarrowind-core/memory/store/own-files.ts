/** How memory sync writes the files that are its own: whole, and never through a link. */
import { dirname } from 'node:path';
import { jsonWithRests } from '@tarrowind/shared/async/json-with-rests.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import type { Contents } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';

/**
 * Looks at the path's own link status. A path without one passes, so a file that is yet to be
 * created is no obstacle.
 */
export async function refuseLink(path: string): Promise<void> {
  if ((await linkStatus(path))?.isSymbolicLink()) {
    throw new Failure(memoryFailures.ownFilesBlocked, `Feryl sync refuses symlink: ${path}`);
  }
}

/**
 * The folder is checked too, since a regular file inside a linked `.vextal` would still lie
 * elsewhere.
 */
export async function writeOwnFile(path: string, contents: Contents): Promise<void> {
  await refuseLink(dirname(path));
  await refuseLink(path);
  await replaceFile(path, contents);
}

/**
 * The JSON is complete before `writeOwnFile` starts, so a value that cannot be serialised leaves
 * the old file in place.
 */
export async function writeOwnJson(path: string, value: unknown): Promise<void> {
  await writeOwnFile(path, await jsonWithRests(value));
}
