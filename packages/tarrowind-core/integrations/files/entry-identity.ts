/**
 * Pins files and folders by device and inode, so that one that was swapped under its name is taken for somebody
 * else's. No link is ever followed. A `label` is the noun phrase with which a refusal begins.
 */
import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { deviceOf, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { PathFailure } from './path-failure.ts';

/** Text where a number would be rounded until two files looked like one. On NTFS that is usual. */
export type Inode = number | string;

export interface FileIdentity {
  device: number;
  inode: Inode;
}

export type EntryKind = 'file' | 'directory';

export function identityOf(status: BigIntStats): FileIdentity {
  return { device: deviceOf(status), inode: exactInode(status.ino) };
}

function exactInode(told: bigint): Inode {
  // Node tells one that fills all 64 bits as a negative number.
  const whole = BigInt.asUintN(64, told);
  return whole <= Number.MAX_SAFE_INTEGER ? Number(whole) : String(whole);
}

/** From its digits in a name or a journal; undefined if no file can have it. */
export function parseInode(digits: string): Inode | undefined {
  const inode = /^\d{1,20}$/.test(digits) ? exactInode(BigInt(digits)) : undefined;
  return String(inode) === digits ? inode : undefined;
}

export function permissionsOf(status: BigIntStats): number {
  return Number(status.mode) & 0o777;
}

export function isSameIdentity(a: FileIdentity, b: FileIdentity): boolean {
  return a.device === b.device && a.inode === b.inode;
}

export function assertSameIdentity(a: FileIdentity, b: FileIdentity, label: string): void {
  if (!isSameIdentity(a, b)) throw new Error(`${label} identity changed`);
}

export async function readDirectoryIdentity(path: string, label: string): Promise<FileIdentity> {
  const status = await lstat(path, { bigint: true });
  if (!status.isDirectory()) throw new PathFailure(`${label} is not a regular directory`, path);
  return identityOf(status);
}

export async function assertDirectoryIdentity(path: string, pinned: FileIdentity, label: string): Promise<void> {
  if (isSameIdentity(await readDirectoryIdentity(path, label), pinned)) return;
  const isCursors = label.includes('Cursor');
  throw new Error(`${label} ${isCursors ? 'changed while Tarrowind prepared the Cursor update' : 'identity changed'}`);
}

export async function readEntryIdentity(path: string, kind: EntryKind, label: string): Promise<FileIdentity> {
  const status = await lstat(path, { bigint: true });
  if (!(kind === 'file' ? status.isFile() : status.isDirectory())) {
    throw new PathFailure(`${label} has an unsafe type`, path);
  }
  return identityOf(status);
}

export async function assertEntryUnchanged(
  path: string,
  kind: EntryKind,
  pinned: FileIdentity,
  label: string,
): Promise<void> {
  if (!isSameIdentity(await readEntryIdentity(path, kind, label), pinned)) {
    throw new Error(`${label} changed before a destructive operation`);
  }
}

export async function readDirectoryState(path: string, label: string): Promise<'directory' | 'missing'> {
  const status = await linkStatus(path);
  if (!status) return 'missing';
  if (!status.isDirectory()) throw new PathFailure(`${label} is not a regular directory`, path);
  return 'directory';
}

export async function assertPathAbsent(path: string, label: string): Promise<void> {
  if (await linkStatus(path)) throw new PathFailure(`${label} already exists`, path);
}
