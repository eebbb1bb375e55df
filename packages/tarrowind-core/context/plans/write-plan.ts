/** Changes plan files that an agent or an editor may be writing at the same moment, without losing a word of theirs. */
import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { flush, write } from '@tarrowind/shared/files/disk.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { renameAtomically } from '@tarrowind/shared/files/writing/rename-atomically.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fillNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { decodePlan, type PlanBinding, withBinding, withMarkersOf } from './plan-file.ts';

const MAX_ATTEMPTS = 3;

/**
 * Puts the service's text in a file's place. What the file holds is first copied beside it, unless it says the same or is
 * what the last sync left. Gives the paths of such copies, which do not end in ".md" and so are never pushed.
 */
export async function overwritePlan(path: string, text: string, syncedHash: string | undefined): Promise<string[]> {
  const copies: string[] = [];
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const found = await readIfPresent(path);
    if (found?.equals(Buffer.from(text))) return copies;
    const saysTheSame = found && withMarkersOf(text, found.toString()) === text;
    if (found?.length && !saysTheSame && sha256Hex(found) !== syncedHash) copies.push(await keepBeside(path, found));
    if (await replaceUnlessChanged(path, found, text)) return copies;
  }
  throw new Error(`${path} keeps changing; it is pulled again in the next pass`);
}

/**
 * Leaves a file alone that is unreadable, in another encoding or being edited: its entry in the sync state names the
 * document too.
 */
export async function rewritePlanBindingMarker(path: string, binding: PlanBinding): Promise<void> {
  const found = await readFile(path).catch(() => undefined);
  const text = found && decodePlan(found);
  if (text === undefined) return;
  const bound = withBinding(text, binding);
  if (bound !== text) await replaceUnlessChanged(path, found, bound);
}

/** Undefined only when there is no file: one that cannot be read may hold an edit. */
export async function readIfPresent(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Named for its contents, so that no copy replaces another and a pull repeated after a kill makes no second one. */
async function keepBeside(path: string, contents: Buffer): Promise<string> {
  const copy = `${path}.unsent-${sha256Hex(contents).slice(0, 12)}`;
  await replaceFile(copy, contents);
  return copy;
}

/**
 * The last look comes after the slow part, the write, so that only the rename itself can meet an edit. While an editor
 * keeps the file from being replaced, each further attempt begins with another look.
 */
async function replaceUnlessChanged(path: string, seen: Buffer | undefined, text: string): Promise<boolean> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  const mode = seen ? (await stat(path)).mode & 0o777 : 0o666;
  const isUnchanged = async () => {
    const now = await readIfPresent(path);
    return !now || !!seen?.equals(now);
  };
  let replaced = false;
  try {
    await fillNewFile(temporary, mode, async (file) => {
      await write(file, text);
      await flush(file);
    });
    replaced = (await isUnchanged()) && (await renameAtomically(temporary, path, isUnchanged));
    return replaced;
  } finally {
    if (!replaced) await removeFile(temporary).catch(() => {});
  }
}
