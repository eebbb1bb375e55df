import { hash } from 'node:crypto';

/**
 * The identity of one turn's resolve run, as a version 5 UUID. A hook that retries the turn and the app that restores
 * the run from disk agree on it without exchanging it.
 */
export function deriveResolveId(
  accountId: string,
  host: string,
  sessionId: string | null | undefined,
  turnId: string,
): string {
  const turn = JSON.stringify([accountId, host, sessionId ?? null, turnId]);
  const bytes = hash('sha256', `vextal.resolve.v2\0${turn}`, 'buffer').subarray(0, 16);
  bytes.writeUInt8((bytes.readUInt8(6) & 0x0f) | 0x50, 6);
  bytes.writeUInt8((bytes.readUInt8(8) & 0x3f) | 0x80, 8);
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}
