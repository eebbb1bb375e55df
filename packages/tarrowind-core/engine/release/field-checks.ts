import { isRecord } from '@tarrowind/shared/json.ts';
import { invalidManifest } from './manifest-error.ts';

/** The value as an object that has these members and no other. */
export function exactMembers(value: unknown, names: readonly string[], subject: string): Record<string, unknown> {
  if (!isRecord(value)) throw invalidManifest(`${subject} must be an object`);
  if (Object.keys(value).length !== names.length || !names.every((name) => Object.hasOwn(value, name))) {
    throw invalidManifest(`${subject} contains unsupported or missing fields`);
  }
  return value;
}

/** Decoders forgive much, so only the one text that the bytes encode to is accepted. */
export function isBase64Of64Bytes(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  const bytes = Buffer.from(value, 'base64');
  return bytes.length === 64 && bytes.toString('base64') === value;
}

/** A refused value for a message. `String` alone would throw on an object with a member named "toString". */
export function shown(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
