import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';

/** Most files are small, and a transaction digests hundreds: a large buffer for each keeps the collector busy. */
const FIRST_PIECE_BYTES = 16 * 1024;
const PIECE_BYTES = 1024 * 1024;

/**
 * The size and the SHA-256 (lowercase hex) of a file of any size, read piece by piece through one small buffer.
 * `onPiece` sees exactly the bytes that are digested; they are overwritten once it has finished.
 */
export async function digestFile(
  path: string,
  onPiece?: (piece: Uint8Array) => Promise<void>,
): Promise<{ size: number; sha256: string }> {
  await using file = await open(path);
  let buffer = Buffer.allocUnsafe(FIRST_PIECE_BYTES);
  const hash = createHash('sha256');
  for (let size = 0; ; ) {
    const { bytesRead } = await file.read(buffer);
    if (bytesRead === 0) return { size, sha256: hash.digest('hex') };
    const piece = buffer.subarray(0, bytesRead);
    hash.update(piece);
    await onPiece?.(piece);
    size += bytesRead;
    if (bytesRead === buffer.length && buffer.length < PIECE_BYTES) buffer = Buffer.allocUnsafe(PIECE_BYTES);
  }
}
