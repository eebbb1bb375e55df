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
import { linesOf } from '@tarrowind/shared/memory-section/byte-text.ts';
import { openRegularFile, type PathProbe, probeDeliveryPath, readOpenFile } from './file-text.ts';

const REST_MS = 100;
const MOST_LOOKS = 20;
const TEMPORARY = /^\..+\.vextal-\d+-[0-9a-f]{8}\.tmp$/;

/** Byte text, or null for no file. */
type Contents = string | null;
type Skipped = { skipped: string };
export type Edit = (current: Contents) => Contents | Skipped;
export type EditOutcome = 'changed' | 'unchanged' | Skipped;

type FoundFile = Extract<PathProbe, { kind: 'file' }>;
/** What the file that was replaced holds in the end, or false when it had changed before. */
type Replaced = false | Skipped | { late: Contents };

/** Saved again and again, or open in a program that keeps others from replacing it. The next pass tries again. */
export const IN_USE = { skipped: 'file is being edited' };

/**
 * @param edit may be asked several times, each time with what the file holds by then
 * @param restMs for how long nobody may have written there
 */
export async function editFile(path: string, edit: Edit, restMs = REST_MS): Promise<EditOutcome> {
  for (let look = 0; look < MOST_LOOKS; look++) {
    const found = await probeDeliveryPath(path);
    if (found.kind === 'unusable') return { skipped: found.reason };
    const text = found.kind === 'file' ? found.text : null;

    const next = edit(text);
    if (next === text) return 'unchanged';
    if (isSkipped(next)) return next;
    const replaced =
      found.kind === 'file' ? await replaceWhenRested(path, next, found, restMs) : await create(path, next ?? '');
    if (!replaced) continue;
    if (isSkipped(replaced)) return replaced;

    const { late } = replaced;
    if (late !== text) {
      const outcome = await editFile(path, (current) => {
        const theirs = current === next ? late : withNewLines(current ?? '', text ?? '', late ?? '');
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

function isSkipped(value: Contents | Replaced): value is Skipped {
  return typeof value === 'object' && value !== null && 'skipped' in value;
}

async function create(path: string, text: string): Promise<Replaced> {
  await ensureFolder(dirname(path), 0o755);
  await using temporary = await writeBeside(path, text);
  return (await moveUnlessTaken(temporary.path, path)) && { late: null };
}

async function replaceWhenRested(
  path: string,
  next: Contents,
  { text, status }: FoundFile,
  restMs: number,
): Promise<Replaced> {
  const age = Date.now() - Number(status.mtimeMs);
  if (Math.abs(age) < restMs) await sleep(restMs - age);
  await using temporary = next === null ? null : await writeBeside(path, next, Number(status.mode) & 0o777);

  // An editor that has the file open may go on writing to the old one, so that stays open here too. Not so on Windows:
  // it replaces no open file, not even for us. There the editor is done before we are let through.
  await using old = await openRegularFile(path);
  const mayRetry = async () => {
    await old?.close();
    return isAsSeen(path, status);
  };
  if (!isAsSeen(path, status)) return false;
  const change = temporary ? rename(temporary.path, path, mayRetry) : removeFile(path, mayRetry);
  const changed = await change.catch(unlessInUse(path));
  if (changed !== true) return changed;
  return { late: old && old.fd >= 0 ? await readWhenRested(old, text) : text };
}

/** The new text in a file of its own, which is gone afterwards wherever it was not moved. */
async function writeBeside(path: string, text: string, mode?: number) {
  const name = `.${basename(path)}.vextal-${process.pid}-${randomBytes(4).toString('hex')}.tmp`;
  const temporary = join(dirname(path), name);
  const remove = async () => void (await removeFile(temporary).catch(() => {}));
  try {
    await fillNewFile(temporary, mode ?? 0o644, async (file) => {
      await write(file, Buffer.from(text, 'latin1'));
      if (mode !== undefined) await setModeOfOpenFile(file, mode);
      await flush(file);
    });
  } catch (error) {
    await remove();
    throw error;
  }
  return { path: temporary, [Symbol.asyncDispose]: remove };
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
function isAsSeen(path: string, seen: BigIntStats): boolean {
  const now = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return !!now && isSameFile(now, seen) && now.size === seen.size && now.ctimeNs === seen.ctimeNs;
}

/** What a file that has lost its name holds, once an editor that had it open is done. */
async function readWhenRested(file: FileHandle, known: string): Promise<string> {
  let last = known;
  for (let look = 0; look < MOST_LOOKS; look++) {
    const found = await readOpenFile(file);
    if (found.kind !== 'file' || found.text === last) break;
    last = found.text;
    await sleep(REST_MS);
  }
  return last;
}

/** Both the old file and the new one were written to: what only the old one gained goes to the end. */
function withNewLines(current: string, before: string, late: string): string {
  const known = new Set([...linesOf(before), ...linesOf(current)]);
  const gained = linesOf(late).filter((line) => !known.has(line));
  const gap = gained.length > 0 && current !== '' && !current.endsWith('\n') ? '\n' : '';
  return current + gap + gained.join('');
}
