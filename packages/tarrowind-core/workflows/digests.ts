import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { sortedKeyJson } from '@tarrowind/shared/sorted-key-json.ts';

/** An id that is the same at every attempt, so that a repeated call names the same message, file or request. */
export function digestUuid(text: string): string {
  return sha256Hex(text).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-4$3-a$4-$5');
}

/** Binds policies, scopes, reviews and local results. Never compare it with a digest of another form. */
export function sortedKeyDigest(value: unknown): string {
  return sha256Hex(sortedKeyJson(value));
}
