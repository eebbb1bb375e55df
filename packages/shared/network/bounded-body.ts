/** Takes in a reply's body without trusting its sender to stop: both hang up at the first piece past the limit. */
import { type OpenFile, write } from '../files/disk.ts';
import type { ServiceResponse } from './service-fetch.ts';

/** The network delivers some 16 KB at a time, and a write for each would cost more than all the rest. */
const WRITE_BYTES = 1024 * 1024;

/** A result longer than `maxBytes` means that the body was too long. */
export async function readBodyUpTo({ body }: Pick<ServiceResponse, 'body'>, maxBytes: number): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let total = 0;
  for await (const piece of body ?? []) {
    pieces.push(piece);
    total += piece.length;
    if (total > maxBytes) break;
  }
  return Buffer.concat(pieces);
}

/** Resolves to the number of bytes received. One above `maxBytes` means that the body was too long. */
export async function saveBodyUpTo(
  { body }: ServiceResponse,
  file: OpenFile,
  maxBytes: number,
  onPiece: (piece: Uint8Array, received: number) => void,
): Promise<number> {
  const unwritten: Uint8Array[] = [];
  let received = 0;
  let written = 0;
  for await (const piece of body ?? []) {
    received += piece.length;
    if (received > maxBytes) return received;
    onPiece(piece, received);
    unwritten.push(piece);
    if (received - written < WRITE_BYTES) continue;
    await write(file, unwritten.splice(0));
    written = received;
  }
  if (unwritten.length > 0) await write(file, unwritten);
  return received;
}
