import type { OwnerLockRecord } from '../lock-record.ts';

/** The text of a sound owner lock of this process, but for the given changes. */
export function lockText(changes: Partial<Record<keyof OwnerLockRecord, unknown>> = {}): string {
  const createdAt = new Date().toISOString();
  return JSON.stringify({ schemaVersion: 1, pid: process.pid, token: 'a'.repeat(32), createdAt, ...changes });
}
