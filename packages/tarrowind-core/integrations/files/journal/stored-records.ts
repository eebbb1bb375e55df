/** What all journals have in common: their text, their ids, and the identities and descriptors that they keep. */
import { isRecord } from '@tarrowind/shared/json.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { parseInode } from '../entry-identity.ts';
import { isSafeRelativePath, UUID_V4 } from '../home-paths.ts';

const Count = z.int().nonnegative();

export const TransactionId = z.string().regex(new RegExp(`^${UUID_V4}$`));
export const StoredDigest = z.string().refine(isSha256Hex);
export const StoredPath = z.string().refine(isSafeRelativePath);
export const StoredMode = Count.max(0o777);
const StoredInode = z.union([Count, z.string().refine((text) => parseInode(text) === text)]);
export const StoredIdentity = z.strictObject({ device: Count, inode: StoredInode });
export const StoredDescriptor = z.strictObject({ size: Count, sha256: StoredDigest });

export function jsonLine(record: unknown): string {
  return `${JSON.stringify(record)}\n`;
}

/**
 * Device numbers may change when the computer restarts (btrfs, macOS, reordered disks), while inodes stay. A record
 * whose identities all lay on one device is therefore read as lying on `device`, that of its own folder today.
 */
export function onDeviceOfToday<T>(record: T, device: number): T {
  const recorded = new Set<unknown>();
  const moved = JSON.stringify(record, (_, value: unknown) => {
    if (!isRecord(value) || !('device' in value && 'inode' in value)) return value;
    recorded.add(value.device);
    return { ...value, device };
  });
  return recorded.size === 1 ? JSON.parse(moved) : record;
}
