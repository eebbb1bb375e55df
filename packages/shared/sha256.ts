import { hash } from 'node:crypto';

/** The SHA-256 of a text (as UTF-8) or of bytes, in lowercase hex. */
export function sha256Hex(data: string | Uint8Array): string {
  return hash('sha256', data);
}

/** Whether a value has the form that `sha256Hex` gives. */
export function isSha256Hex(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}
