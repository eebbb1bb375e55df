import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { type ReplaceOptions, replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';

/** Replaces a state file in the form, and through the sibling, that the other programs sharing it use. */
export async function writeStateFile(path: string, state: object, options?: ReplaceOptions): Promise<void> {
  const temporary = `${path}.${process.pid}.tmp`;
  // A killed process that had this id may have left it.
  await removeFile(temporary);
  await replaceFile(path, JSON.stringify(state, null, 2), { mode: 0o666, temporary, ...options });
}
