/** The field types from which the records shared with the service are built. */
import { z } from 'zod';

/**
 * A text of `min` to `max` UTF-16 code units, which is how the service counts. Zod's own `.min()` and `.max()` count
 * code points, so they must not be used on texts.
 *
 * @example text(1, 2048, z.url())
 */
export function text(min: number, max: number): z.ZodString;
export function text<T extends z.ZodType<string>>(min: number, max: number, base: T): T;
export function text(min: number, max: number, base: z.ZodType<string> = z.string()): z.ZodType<string> {
  return base
    .refine((value) => value.length >= min, `must have at least ${min} characters`)
    .refine((value) => value.length <= max, `must have at most ${max} characters`);
}

/** A text without the white space around it; the bounds apply to what remains. */
export function trimmedText(min: number, max: number): z.ZodString {
  return text(min, max, z.string().trim());
}

export const CONTEXT_PROTOCOL_VERSION = 1;

const SHA256_PATTERN = /^[a-f0-9]{64}$/;

export const BoundedId = text(1, 256);
export const NamespacedId = text(1, 128).regex(/^[a-z][a-z0-9._:-]*$/, 'must be a lowercase namespaced identifier');
export const Sha256Digest = z.string().regex(SHA256_PATTERN, 'must be a lowercase SHA-256 digest');
export const Sha256Hex = z.string().regex(SHA256_PATTERN);
export const OffsetTimestamp = z.iso.datetime({ offset: true });
export const UtcTimestamp = z.iso.datetime();
/** Of any version: `z.uuid()` would refuse ids whose version digit is unknown to it. */
export const Uuid = z.guid();
export const SafeCount = z.int().min(0);
export const ClientKey = trimmedText(1, 160);

export const JsonValue = z.json();
export type JsonValue = z.infer<typeof JsonValue>;

const Coordinate = z.number().min(-1_000_000).max(1_000_000);
export const CanvasPosition = z.strictObject({ x: Coordinate, y: Coordinate });
export type CanvasPosition = z.infer<typeof CanvasPosition>;

export const CanvasSize = z.strictObject({ width: z.number().min(80).max(4000), height: z.number().min(40).max(4000) });
export type CanvasSize = z.infer<typeof CanvasSize>;

/** Names one container of evidence, such as a project or a room. Without a provider it is the service's own. */
export const ContextRef = z.strictObject({
  type: NamespacedId,
  id: BoundedId,
  provider_id: NamespacedId.optional(),
  revision: text(1, 256).optional(),
});
export type ContextRef = z.infer<typeof ContextRef>;

/** Equal for two references to the same context, whatever their revisions. */
export function contextIdentityKey(ref: ContextRef): string {
  return `${ref.provider_id ?? 'vextal'}\0${ref.type}\0${ref.id}`;
}

/** Equal for two references to the same context at the same revision. */
export function contextRefKey(ref: ContextRef): string {
  return `${contextIdentityKey(ref)}\0${ref.revision ?? ''}`;
}
