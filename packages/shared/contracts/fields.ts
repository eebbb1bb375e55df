/** The field types from which the records shared with the service are built. */
import { z } from 'zod';
import { pathOfNonJson } from '../json.ts';

/** A record that refuses a key it does not name. */
export const closed = z.strictObject;
/** A record that drops a key it does not name. */
export const open = z.object;
/** A record that keeps a key it does not name. */
export const passing = z.looseObject;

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

export function int(min: number, max = Number.MAX_SAFE_INTEGER): z.ZodInt {
  return z.int().min(min).max(max);
}

export function list<Item extends z.ZodType>(item: Item, min = 0, max = Infinity): z.ZodArray<Item> {
  return z.array(item).min(min).max(max);
}

/** A map whose keys are names of one kind. A bad key is refused in that kind's words, which `z.record` would bury. */
export function mapOf<Value extends z.ZodType>(name: z.ZodString, value: Value): z.ZodRecord<z.ZodString, Value> {
  return z.record(name, value, {
    error: (issue) => (issue.code === 'invalid_key' ? issue.issues[0]?.message : undefined),
  });
}

/** A word of a vocabulary that may grow: one that this version does not know reads as "unrecognized". */
export function word<const Known extends string>(...known: Known[]) {
  return z
    .string()
    .regex(/^[a-z][a-z0-9_]{0,47}$/)
    .transform((value) => known.find((name) => name === value) ?? ('unrecognized' as const));
}

/** A list in which no two items share a key. Items whose key is undefined do not count. */
export function unique<Items extends z.ZodType<readonly unknown[]>>(
  items: Items,
  keyOf: (item: z.output<Items>[number]) => unknown,
  message: string,
): Items {
  return items.refine((all) => areDistinct(all.map(keyOf).filter((key) => key !== undefined)), message);
}

export function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}

/**
 * Reports a broken rule from inside `.superRefine`, for a rule that names an item of a list or words its own message.
 *
 * @example refuse(context, ['nodes', index, 'id'], `duplicate graph node id ${id}`)
 */
export function refuse(context: z.RefinementCtx, path: PropertyKey[], message: string): void {
  context.addIssue({ code: 'custom', path, message });
}

/** Each item whose key an earlier item has already, with its index. */
export function repeatsIn<Item>(items: readonly Item[], keyOf: (item: Item) => unknown): [number, Item][] {
  const seen = new Set<unknown>();
  return [...items.entries()].filter(([, item]) => {
    const key = keyOf(item);
    const repeated = seen.has(key);
    seen.add(key);
    return repeated;
  });
}

type Shape = z.core.$ZodLooseShape;
type Variants<Field extends string, Table extends Record<string, Shape>, Common extends Shape> = {
  [Name in keyof Table & string]: z.ZodObject<Record<Field, z.ZodLiteral<Name>> & Common & Table[Name], z.core.$strict>;
}[keyof Table & string][];

/**
 * Closed records told apart by one field: a table from that field's value to the other members.
 *
 * @example oneOf('action', { list: {}, consume: { id: Uuid } }, { lease_id: Uuid })
 */
export function oneOf<
  Field extends string,
  Table extends Record<string, Shape>,
  Common extends Shape = Record<never, never>,
>(field: Field, table: Table, common?: Common): z.ZodDiscriminatedUnion<Variants<Field, Table, Common>> {
  const variants = Object.entries(table).map(([name, own]) => closed({ [field]: z.literal(name), ...common, ...own }));
  // The compiler cannot follow a table's names through `Object.entries`.
  return z.discriminatedUnion(field, variants as never) as never;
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
export const SafeCount = int(0);
export const ClientKey = trimmedText(1, 160);
export const BoundedUrl = text(0, 4096, z.url());

export type JsonValue = null | boolean | number | string | JsonValue[] | { [name: string]: JsonValue };
/** Of any depth: `z.json()` recurses, and a few thousand levels overflow the stack. */
export const JsonValue = z.custom<JsonValue>().check(({ value, issues }) => {
  const path = pathOfNonJson(value);
  if (path) issues.push({ code: 'custom', input: value, path, message: 'must be a JSON value' });
});
export const JsonObject = z.record(z.string(), JsonValue);
export const AnyMap = z.record(z.string(), z.unknown());

const Coordinate = z.number().min(-1_000_000).max(1_000_000);
export const CanvasPosition = closed({ x: Coordinate, y: Coordinate });
export type CanvasPosition = z.output<typeof CanvasPosition>;

export const CanvasSize = closed({ width: z.number().min(80).max(4000), height: z.number().min(40).max(4000) });
export type CanvasSize = z.output<typeof CanvasSize>;

/** Names one container of evidence, such as a project or a room. Without a provider it is the service's own. */
export const ContextRef = closed({
  type: NamespacedId,
  id: BoundedId,
  provider_id: NamespacedId.optional(),
  revision: text(1, 256).optional(),
});
export type ContextRef = z.output<typeof ContextRef>;

/** Equal for two references to the same context, whatever their revisions. */
export function contextIdentityKey(ref: ContextRef): string {
  return `${ref.provider_id ?? 'vextal'}\0${ref.type}\0${ref.id}`;
}

/** Equal for two references to the same context at the same revision. */
export function contextRefKey(ref: ContextRef): string {
  return `${contextIdentityKey(ref)}\0${ref.revision ?? ''}`;
}
