/** The readers' only way to the disk. It can only read, follows no link and opens no file that is as it was. */
import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { type FileHandle, lstat, readdir } from 'node:fs/promises';
import { basename } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { KeptValues } from './kept-values.ts';

const CHUNK_BYTES = 65_536;
/** The coarsest clock of a file system: a file younger than this can change again and keep its times. */
const SETTLED_MS = 2000;

export interface DirEntry {
  name: string;
  abs: string;
  kind: 'symlink' | 'dir' | 'file' | 'other';
  size: number;
  mtimeMs: number;
  /** Differs as soon as the file is written to or replaced. */
  stamp: string;
}

export interface FileText {
  text: string;
  /** Else some of its characters are lost in the text. */
  isUtf8: boolean;
  bytes: number;
  /** ISO-8601. */
  mtime: string;
}

const texts = new KeptValues<{ stamp: string; value: FileText }>();
const digests = new KeptValues<{ stamp: string; value: string }>();

export function isAbsentPathError(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'ENOENT' || code === 'ENOTDIR';
}

/** The entry itself, not what it links to. */
export async function lookAt(abs: string): Promise<DirEntry> {
  const status = await lstat(abs);
  const { size, mtimeMs } = status;
  return { name: basename(abs), abs, kind: kindOf(status), size, mtimeMs, stamp: stampOf(status) };
}

export function namesIn(folder: string): Promise<string[]> {
  return readdir(folder);
}

/** Null when what is opened turns out to be no regular file, or larger than the cap. */
export function readFileText(entry: DirEntry, cap: number): Promise<FileText | null> {
  return unlessKept(texts, entry, cap, async (file, { size, mtimeMs }) => {
    const chunks: Buffer[] = [];
    const fits = await readChunks(file, size, cap, (chunk) => chunks.push(Buffer.from(chunk)));
    if (!fits) return null;
    const bytes = Buffer.concat(chunks);
    const mtime = new Date(mtimeMs || entry.mtimeMs).toISOString();
    return { text: bytes.toString(), isUtf8: isUtf8(bytes), bytes: bytes.length, mtime };
  });
}

/** The SHA-256 in hex; null as above. */
export function digestOfFile(entry: DirEntry, cap: number): Promise<string | null> {
  return unlessKept(digests, entry, cap, async (file, { size }) => {
    const hash = createHash('sha256');
    return (await readChunks(file, size, cap, (chunk) => hash.update(chunk))) ? hash.digest('hex') : null;
  });
}

async function unlessKept<Value>(
  kept: KeptValues<{ stamp: string; value: Value }>,
  entry: DirEntry,
  cap: number,
  read: (file: FileHandle, status: Stats) => Promise<Value | null>,
): Promise<Value | null> {
  const known = kept.get(entry.abs);
  if (known?.stamp === entry.stamp) return entry.size <= cap ? known.value : null;

  const openedAt = Date.now();
  const file = await openNoFollow(entry.abs);
  try {
    const status = await file.stat();
    const value = status.isFile() && status.size <= cap ? await read(file, status) : null;
    const hasSettled = openedAt - status.ctimeMs > SETTLED_MS;
    if (value !== null && hasSettled) kept.set(entry.abs, { stamp: stampOf(status), value });
    return value;
  } finally {
    await file.close().catch(() => {});
  }
}

/** Answers false as soon as the file has grown beyond the cap. A chunk is overwritten once `take` has returned. */
async function readChunks(file: FileHandle, size: number, cap: number, take: (chunk: Buffer) => void) {
  const buffer = Buffer.allocUnsafe(Math.min(size + 1, CHUNK_BYTES));
  try {
    for (let total = 0; ; ) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, total);
      total += bytesRead;
      if (total > cap) return false;
      take(buffer.subarray(0, bytesRead));
      if (bytesRead === 0 || (total === size && bytesRead < buffer.length)) return true;
    }
  } finally {
    buffer.fill(0);
  }
}

function kindOf(status: Stats): DirEntry['kind'] {
  if (status.isSymbolicLink()) return 'symlink';
  if (status.isDirectory()) return 'dir';
  return status.isFile() ? 'file' : 'other';
}

function stampOf({ ino, size, ctimeMs, mtimeMs }: Stats): string {
  return `${ino} ${size} ${ctimeMs} ${mtimeMs}`;
}
