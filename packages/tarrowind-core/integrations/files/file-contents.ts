/** A file is ours only if its size and digest are those that we recorded. */
import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { flushFolder, unlink } from '@tarrowind/shared/files/disk.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { assertEntryUnchanged, readEntryIdentity } from './entry-identity.ts';

/**
 * What is recorded of a file's bytes: their count, and their digest in hex.
 */
export interface ContentDescriptor {
  size: number;
  sha256: string;
}

export function describeBytes(bytes: Uint8Array): ContentDescriptor {
  return { size: bytes.length, sha256: sha256Hex(bytes) };
}

export function bytesMatchDescriptor(bytes: Uint8Array, { size, sha256 }: ContentDescriptor): boolean {
  return bytes.length === size && sha256Hex(bytes) === sha256;
}

/**
 * Goes from the cheap check to the dear one, so a file of the wrong size is refused before its
 * bytes are read. `lstat` does not follow a link, so a link is refused even if its target holds
 * the right bytes.
 */
export async function verifyPreparedFile(path: string, size: number, sha256: string, label: string): Promise<void> {
  const refusal = (reason: string) => new Error(`Prepared ${label} artifact ${reason}`);
  const status = await lstat(path);
  if (!status.isFile()) throw refusal('is not a regular file');
  if (status.size !== size) throw refusal('size changed before install');
  const found = await digestFile(path);
  // The file may grow or shrink after `lstat`, so the bytes that were really digested are counted
  // again.
  if (found.size !== size) throw refusal(found.size < size ? 'ended unexpectedly' : 'size changed before install');
  if (found.sha256 !== sha256.toLowerCase()) throw refusal('SHA-256 changed before install');
}

export function verifyFileDescriptor(path: string, { size, sha256 }: ContentDescriptor, label: string): Promise<void> {
  return verifyPreparedFile(path, size, sha256, label);
}

/**
 * Every failure becomes false, a missing or unreadable file as much as other bytes.
 */
export function fileMatchesDescriptor(path: string, descriptor: ContentDescriptor): Promise<boolean> {
  return verifyFileDescriptor(path, descriptor, 'file').then(
    () => true,
    () => false,
  );
}

/** Deletes a file only if it holds the described bytes and is still the file whose bytes were read. */
export async function removeVerifiedFile(path: string, descriptor: ContentDescriptor, label: string): Promise<void> {
  // The identity is taken before the digest and compared after it, so a file renamed into this
  // place meanwhile is refused, not deleted.
  const identity = await readEntryIdentity(path, 'file', label);
  await verifyFileDescriptor(path, descriptor, label);
  await assertEntryUnchanged(path, 'file', identity, label);
  await unlink(path);
  // Without this flush the deleted name could be back after a power cut.
  await flushFolder(dirname(path));
}
