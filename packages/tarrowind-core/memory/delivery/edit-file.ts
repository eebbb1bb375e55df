/**
 * Changes a file that a person may be saving at this very moment. There is no lock that editors honour, so it waits
 * until the file has rested, looks again right before replacing it, and looks into the replaced file once more.
 */
import { randomBytes } from 'node:crypto';
import { type BigIntStats, lstatSync } from 'node:fs';
import { access, constants, type FileHandle } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { savedMeanwhile } from '@tarrowind/shared/failures/memory.ts';
import { flush, isHeld, rename, setModeOfOpenFile, write } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isSameFile } from '@tarrowind/shared/files/link-status.ts';
import { moveUnlessTaken } from '@tarrowind/shared/files/move-unless-taken.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { removeLeftovers } from '@tarrowind/shared/files/removing/remove-leftovers.ts';
import { fillNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { linesOf, openRegularFile, probeWithoutFile, readOpenFile } from './file-text.ts';

const REST_MS = 100;
const MOST_LOOKS = 20;
const TEMPORARY = /^\..+\.vextal-\d+-[0-9a-f]{8}\.tmp$/;

/** Byte text, or null for no file. */
type Contents = string | null;
type Skipped = { skipped: string };
export type Edit = (current: Contents) => Contents | Skipped;
export type EditOutcome = 'changed' | 'unchanged' | Skipped;

/** Saved again and again, or open in a program that keeps others from replacing it. The next pass tries again. */
export const IN_USE = { skipped: 'file is being edited' };

/** `edit` may be asked several times, each time with what the file holds by then. */
export async function editFile(path: string, edit: Edit): Promise<EditOutcome> {
  for (let look = 0; look < MOST_LOOKS; look++) {
    await using file = await openRegularFile(path);
    const found = file ? await readOpenFile(file) : await probeWithoutFile(path);
    if (found.kind === 'unusable') return { skipped: found.reason };
    const { text, status } = found.kind === 'file' ? found : { text: null, status: undefined };

    const next = edit(text);
    if (next === text) return 'unchanged';
    if (isSkipped(next)) return next;
    if (status) await letRest(status);
    const replaced = await replaceUnlessChanged(path, next, status, file);
    if (!replaced) continue;
    if (isSkipped(replaced)) return replaced;

    const late = file && isOpen(file) ? await readWhenRested(file, text) : undefined;
    if (late !== undefined && late !== text) {
      const outcome = await editFile(path, (current) => {
        const theirs = current === next ? late : withNewLines(current ?? '', text ?? '', late);
        const edited = edit(theirs);
        return isSkipped(edited) ? theirs : edited;
      });
      if (isSkipped(outcome)) throw new Failure(savedMeanwhile.of({ file: basename(path) }));
    }
    return 'changed';
  }
  return IN_USE;
}

/** Removes what a killed process left of an edit. */
export async function removeUnfinishedEdits(folder: string): Promise<void> {
  await removeLeftovers(folder, (name) => TEMPORARY.test(name));
}

function isSkipped(value: Contents | boolean | Skipped): value is Skipped {
  return typeof value === 'object' && value !== null;
}

const isOpen = (file: FileHandle) => file.fd >= 0;

async function letRest({ mtimeMs }: BigIntStats): Promise<void> {
  const age = Date.now() - Number(mtimeMs);
  if (Math.abs(age) < REST_MS) await sleep(REST_MS - age);
}

async function replaceUnlessChanged(
  path: string,
  next: Contents,
  seen: BigIntStats | undefined,
  file: FileHandle | undefined,
): Promise<boolean | Skipped> {
  // We keep the old file open to see what an editor still writes to it. Windows replaces no open file, not even for us,
  // so there no editor can.
  const mayRetry = async () => {
    await file?.close();
    return isAsSeen(path, seen);
  };
  if (next === null) return isAsSeen(path, seen) && removeFile(path, mayRetry).catch(unlessInUse(path));
  const temporary = join(
    dirname(path),
    `.${basename(path)}.vextal-${process.pid}-${randomBytes(4).toString('hex')}.tmp`,
  );
  const mode = seen ? Number(seen.mode) & 0o777 : 0o644;
  if (!seen) await ensureFolder(dirname(path), 0o755);
  try {
    await fillNewFile(temporary, mode, async (file) => {
      await write(file, Buffer.from(next, 'latin1'));
      if (seen) await setModeOfOpenFile(file, mode);
      await flush(file);
    });
    if (!seen) return await moveUnlessTaken(temporary, path);
    return isAsSeen(path, seen) && (await rename(temporary, path, mayRetry).catch(unlessInUse(path)));
  } finally {
    await removeFile(temporary).catch(() => {});
  }
}

/** The system refuses in the same words when a program has the file open, and when we may not change it at all. */
function unlessInUse(path: string): (error: unknown) => Promise<Skipped> {
  return async (error) => {
    if (!isHeld(error)) throw error;
    const mayWrite = (place: string) => access(place, constants.W_OK);
    await Promise.all([path, dirname(path)].map(mayWrite)).catch(() => Promise.reject(error));
    return IN_USE;
  };
}

/** Synchronous, so that no other work of this process comes between the last look and the change. */
function isAsSeen(path: string, seen: BigIntStats | undefined): boolean {
  const now = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return !!now && !!seen && isSameFile(now, seen) && now.size === seen.size && now.ctimeNs === seen.ctimeNs;
}

/** What a file that has lost its name holds, once an editor that had it open is done. */
async function readWhenRested(file: FileHandle, known: Contents): Promise<string | undefined> {
  let last = known;
  for (let look = 0; look < MOST_LOOKS; look++) {
    const found = await readOpenFile(file);
    if (found.kind !== 'file' || found.text === last) break;
    last = found.text;
    await sleep(REST_MS);
  }
  return last ?? undefined;
}

/** Both the old file and the new one were written to: what only the old one gained goes to the end. */
function withNewLines(current: string, before: string, late: string): string {
  const known = new Set([...linesOf(before), ...linesOf(current)]);
  const gained = linesOf(late).filter((line) => !known.has(line));
  const gap = gained.length > 0 && current !== '' && !current.endsWith('\n') ? '\n' : '';
  return current + gap + gained.join('');
}
