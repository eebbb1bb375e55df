/** The agent's canonical forms of JSON, and what is derived from them. Compare a digest only with one of its own form. */
import { hash } from 'node:crypto';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { sortedKeyJson } from '@tarrowind/shared/sorted-key-json.ts';

/** Members in a reader's order, absent ones left out. */
export const stableJson = sortedKeyJson;

/** Equal whatever the order of the members, and whether one is missing or undefined. */
export function sameRecord(a: unknown, b: unknown): boolean {
  return canonicalJson(a) === canonicalJson(b);
}

/** Members in code-unit order, absent ones left out. Unlike in `toCanonicalJson`, names like list indexes are no exception. */
export function canonicalJson(value: unknown): string {
  return write(value, () => 'null');
}

export function canonicalDigest(value: unknown): string {
  return sha256Hex(canonicalJson(value));
}

/** The same text as `canonicalJson`, but a value that has no JSON form is a failure. */
export function operationCanonicalJson(value: unknown): string {
  return write(value, () => {
    throw new TypeError('An operation holds a value that has no JSON form');
  });
}

export function operationDigest(value: unknown): string {
  return sha256Hex(operationCanonicalJson(value));
}

/** The id under which the service knows an operation: the same at every attempt. */
export function invocationUuid(operationId: string): string {
  const bytes = hash('sha256', `vextal-native-invocation:${operationId}`, 'buffer');
  bytes.writeUInt8((bytes.readUInt8(6) & 0x0f) | 0x50, 6);
  bytes.writeUInt8((bytes.readUInt8(8) & 0x3f) | 0x80, 8);
  return bytes.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

function write(value: unknown, formless: () => string): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? formless();
  if (Array.isArray(value)) return `[${Array.from(value, (item) => write(item, formless)).join(',')}]`;
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${write(member, formless)}`).join(',')}}`;
}
