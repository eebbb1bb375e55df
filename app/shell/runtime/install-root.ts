/** The folder of the installed runtimes, and its pointers to the copy in use and to the one before. */
import { randomUUID } from 'node:crypto';
import { readFile, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';

export const POINTERS = ['current', 'previous'] as const;
type Pointer = (typeof POINTERS)[number];

const WAY_FROM_HOME = ['.config', 'vextal', 'runtimes'];

export async function installRoot(home: string): Promise<string> {
  return join(await realpath(home), ...WAY_FROM_HOME);
}

/** Makes the install root. Fails at a link on the way, before anything is made behind it. */
export async function prepareInstallRoot(home: string): Promise<void> {
  let folder = await realpath(home);
  for (const name of WAY_FROM_HOME) {
    folder = join(folder, name);
    await ensureFolder(folder);
    if (!(await linkStatus(folder))?.isDirectory()) throw new Error(`${folder} is not a real folder.`);
  }
}

/** The path of a regular file in a real folder; undefined when either is missing or is something else, such as a link. */
export async function regularFileIn(folder: string, name: string): Promise<string | undefined> {
  const path = join(folder, name);
  return (await linkStatus(folder))?.isDirectory() && (await linkStatus(path))?.isFile() ? path : undefined;
}

/** The text of a pointer; empty when it is missing or no regular file. */
export async function readPointer(root: string, pointer: Pointer): Promise<string> {
  const path = join(root, pointer);
  return (await linkStatus(path))?.isFile() ? readFile(path, 'utf8') : '';
}

/** Points "current" at a copy, and "previous" at the copy that it leaves. */
export async function pointAt(root: string, copyName: string): Promise<void> {
  for (const pointer of POINTERS) {
    const status = await linkStatus(join(root, pointer));
    if (status && !status.isFile()) throw new Error(`The runtime pointer "${pointer}" is not a regular file.`);
  }
  const before = await readPointer(root, 'current');
  const after = `${copyName}\n`;
  if (before !== '' && before.trim() !== copyName) await writePointer(root, 'previous', before);
  if (before !== after) await writePointer(root, 'current', after);
}

function writePointer(root: string, pointer: Pointer, text: string): Promise<void> {
  return replaceFile(join(root, pointer), text, { temporary: join(root, `.${pointer}-${randomUUID()}`) });
}
