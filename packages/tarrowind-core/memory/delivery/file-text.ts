/** Reads a person's file as byte text. */
import type { BigIntStats } from 'node:fs';
import { type FileHandle, lstat } from 'node:fs/promises';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import type { unusableIndex } from '@tarrowind/shared/failures/memory.ts';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';

const MOST_BYTES = 2 * 2 ** 20;
const UTF16 = /^(\xff\xfe|\xfe\xff)|\0/;

export type PathProbe =
  | { kind: 'missing' }
  | { kind: 'file'; text: string; status: BigIntStats }
  /** The reason reads on from "AGENTS.md is". */
  | { kind: 'unusable'; reason: keyof typeof unusableIndex };

/** What lies at a path, without following a link. */
export async function probeDeliveryPath(path: string): Promise<PathProbe> {
  await using file = await openRegularFile(path);
  return file ? await readOpenFile(file) : await probeWithoutFile(path);
}

export async function openRegularFile(path: string): Promise<FileHandle | undefined> {
  if (!(await statusOf(path))?.isFile()) return undefined;
  return openNoFollow(path).catch(unlessMissing);
}

async function probeWithoutFile(path: string): Promise<PathProbe> {
  const status = await statusOf(path);
  // A file here came a moment ago. It counts as missing, and is found when nothing new can take its name.
  return status && !status.isFile() ? { kind: 'unusable', reason: 'not a regular file' } : { kind: 'missing' };
}

/** The status is from before the reading, so a write during it shows as a change afterwards. */
export async function readOpenFile(file: FileHandle): Promise<PathProbe> {
  const status = await file.stat({ bigint: true });
  if (!status.isFile()) return { kind: 'unusable', reason: 'not a regular file' };
  if (status.size > MOST_BYTES) return { kind: 'unusable', reason: 'too large to edit safely' };
  const { buffer, bytesRead } = await file.read(Buffer.alloc(Number(status.size)), { position: 0 });
  const text = buffer.toString('latin1', 0, bytesRead);
  return UTF16.test(text) ? { kind: 'unusable', reason: 'not saved as UTF-8' } : { kind: 'file', text, status };
}

/** Undefined also when a parent is no folder. Fails on a silent drive, as where nothing can be read. */
export async function statusOf(path: string): Promise<BigIntStats | undefined> {
  await restWhenDue();
  await assertDriveAnswers(path);
  return lstat(path, { bigint: true }).catch(unlessMissing);
}

function unlessMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT' && errorCode(error) !== 'ENOTDIR') throw error;
}
