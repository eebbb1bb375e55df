import { createHash } from 'node:crypto';
import type { OpenedFile } from './open-inside.ts';

/** Hashing this much takes about 2 ms. */
const BLOCK_BYTES = 1024 * 1024;

/** The length and SHA-256 of what an open file holds now, or undefined when that is more than `maxBytes`. */
export async function digestOpened(
  { handle, size }: OpenedFile,
  maxBytes: number,
): Promise<{ bytes: number; sha256: string } | undefined> {
  if (size > maxBytes) return undefined;
  const block = Buffer.allocUnsafe(Math.min(size + 1, BLOCK_BYTES));
  const hash = createHash('sha256');
  for (let bytes = 0; bytes <= maxBytes; ) {
    const { bytesRead } = await handle.read(block, 0, block.length, bytes);
    if (bytesRead === 0) return { bytes, sha256: hash.digest('hex') };
    hash.update(block.subarray(0, bytesRead));
    bytes += bytesRead;
  }
  return undefined;
}
