/** The secrets by which a caller proves that a run, or a reservation, is its own. */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { textOf } from './fields.ts';

const HOOK_REFERENCE = /^([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.([\w-]{24,64})$/i;

export interface HookReference {
  resolveId: string;
  token: string;
}

export function newCorrelationToken(): string {
  return randomBytes(24).toString('base64url');
}

export function newReservationToken(): string {
  return randomBytes(32).toString('base64url');
}

/** Takes the same time wherever the two differ. */
export function isSameToken(known: string, given: unknown): boolean {
  const [a, b] = [Buffer.from(known), Buffer.from(textOf(given))];
  return a.length === b.length && timingSafeEqual(a, b);
}

export function formatHookReference({ resolveId, token }: HookReference): string {
  return `${resolveId}.${token}`;
}

export function parseHookReference(given: unknown): HookReference | undefined {
  const [, id, token] = HOOK_REFERENCE.exec(textOf(given).trim()) ?? [];
  // Where file names ignore case, an id in capitals would find the run's file and have it deleted as another's.
  return id && token ? { resolveId: id.toLowerCase(), token } : undefined;
}
