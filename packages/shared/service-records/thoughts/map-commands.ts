/** How a thought map is changed: by an atomic batch of commands, guarded by revisions and made idempotent by a key. */
import { z } from 'zod';
import {
  CanvasPosition,
  CanvasSize,
  ClientKey,
  closed,
  int,
  list,
  oneOf,
  refuse,
  repeatsIn,
  SafeCount,
  text,
  trimmedText,
  Uuid,
} from '../../contracts/fields.ts';

/**
 * Snapshots read their relations with this same list, so removing a name also makes any snapshot
 * that still holds it invalid.
 */
export const RelationType = z.enum([
  'expands',
  'answers',
  'supports',
  'contradicts',
  'causes',
  'depends_on',
  'leads_to',
  'related',
  'references',
  'decided_by',
  'produces_action',
]);
export type RelationType = z.output<typeof RelationType>;

/**
 * Preconditions and command receipts share these names. Linked resources have no kind of their own
 * here; only their placements do.
 */
export const MapEntityKind = z.enum([
  'thought',
  'relation',
  'placement',
  'resource_placement',
  'canvas_element',
  'canvas_connector',
  'proposal',
]);
export type MapEntityKind = z.output<typeof MapEntityKind>;

export const ThoughtStatus = z.enum(['active', 'resolved', 'dismissed']);
export type ThoughtStatus = z.output<typeof ThoughtStatus>;

export const CanvasElementKind = z.enum(['frame', 'group', 'text', 'shape', 'drawing']);
export type CanvasElementKind = z.output<typeof CanvasElementKind>;

export const ThoughtTitle = trimmedText(1, 240);
/**
 * A body may be empty, a title may not. These limits hold for what is written; a `ThoughtRecord`
 * that is read back has plain strings.
 */
export const ThoughtBody = text(0, 20_000);
const ThoughtKind = trimmedText(1, 40);

/** The entity must still be at this revision. */
export const EntityPrecondition = closed({ kind: MapEntityKind, id: Uuid, revision: SafeCount });
export type EntityPrecondition = z.output<typeof EntityPrecondition>;

/** A thought that exists, or one that an earlier command of the batch creates under that key. */
export const ThoughtHandle = z.union([closed({ id: Uuid }), closed({ created: ClientKey })]);
export type ThoughtHandle = z.output<typeof ThoughtHandle>;

/**
 * Only undefined counts as no change. { parent_id: null }, { collapsed: false } and { body: '' }
 * each change something, while {} and { title: undefined } do not.
 */
function changesSomething(patch: object): boolean {
  return Object.values(patch).some((value) => value !== undefined);
}

/**
 * Returns a schema of the same type, so a checked patch can stand wherever the unchecked one
 * could.
 */
export function nonEmpty<Patch extends z.ZodType<object>>(patch: Patch): Patch {
  return patch.refine(changesSomething, 'empty patch');
}

/**
 * The members are first made optional, then at least one is required.
 */
export const ThoughtPatch = nonEmpty(
  closed({ title: ThoughtTitle, body: ThoughtBody, kind: ThoughtKind, workflow_status: ThoughtStatus }).partial(),
);
export type ThoughtPatch = z.output<typeof ThoughtPatch>;

/**
 * The empty patch is allowed at this level, because `canvas_element.update` may change the body
 * alone. The two placement updates wrap it in `nonEmpty` instead. A null `parent_id` is a value,
 * which differs from leaving the member out.
 */
export const LayoutPatch = closed({
  position: CanvasPosition,
  size: CanvasSize,
  parent_id: Uuid.nullable(),
  collapsed: z.boolean(),
  order: z.number().min(-1_000_000_000).max(1_000_000_000),
  z_index: int(-100_000, 100_000),
}).partial();
export type LayoutPatch = z.output<typeof LayoutPatch>;

/**
 * The `type` value chooses the members. Every creation, and no other command, has a `key`; the
 * batch check relies on this to find creations. Relations accept handles and so can join thoughts
 * made in the same batch, while a connector takes plain ids. The final check concerns
 * `canvas_element.update` only: an empty patch passes with a body, even an empty one, and is
 * otherwise reported at `patch`.
 */
export const MapCommand = oneOf('type', {
  'thought.create': {
    key: ClientKey,
    title: ThoughtTitle,
    body: ThoughtBody.default(''),
    kind: ThoughtKind.default('thought'),
    position: CanvasPosition.optional(),
  },
  'thought.update': { id: Uuid, patch: ThoughtPatch },
  'thought.archive': { id: Uuid },
  'relation.create': {
    key: ClientKey,
    source: ThoughtHandle,
    target: ThoughtHandle,
    relation: RelationType,
    label: text(0, 120).nullish(),
  },
  'relation.archive': { id: Uuid },
  'placement.create': { key: ClientKey, thought: ThoughtHandle, position: CanvasPosition },
  'placement.update': { id: Uuid, patch: nonEmpty(LayoutPatch) },
  'placement.archive': { id: Uuid },
  'resource.link': { key: ClientKey, resource_id: Uuid, thought: ThoughtHandle, position: CanvasPosition.optional() },
  'resource.unlink': { id: Uuid },
  'resource_placement.update': { id: Uuid, patch: nonEmpty(LayoutPatch) },
  'canvas_element.create': {
    key: ClientKey,
    kind: CanvasElementKind,
    body: ThoughtBody.default(''),
    position: CanvasPosition,
    size: CanvasSize,
  },
  'canvas_element.update': { id: Uuid, patch: LayoutPatch, body: ThoughtBody.optional() },
  'canvas_element.archive': { id: Uuid },
  'canvas_connector.create': { key: ClientKey, source_id: Uuid, target_id: Uuid, label: text(0, 120).default('') },
  'canvas_connector.archive': { id: Uuid },
  'proposal.accept': { id: Uuid },
  'proposal.reject': { id: Uuid },
}).refine(
  (command) =>
    command.type !== 'canvas_element.update' || changesSomething(command.patch) || command.body !== undefined,
  { path: ['patch'], error: 'Canvas content or layout is required' },
);
export type MapCommand = z.output<typeof MapCommand>;

/** Whether a `created` handle names a creation of the batch is left to the service. */
export const MapCommandBatch = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  /** The map's cursor that the batch was made against. */
  base_cursor: SafeCount,
  idempotency_key: ClientKey,
  preconditions: list(EntityPrecondition, 0, 200),
  commands: list(MapCommand, 1, 50),
}).superRefine(({ preconditions, commands }, context) => {
  // The revision is left out of the compared text, so one entity cannot be guarded at two
  // revisions. The loop variable is unused, since each repetition just adds one issue for the
  // batch as a whole.
  for (const _ of repeatsIn(preconditions, ({ kind, id }) => `${kind} ${id}`)) {
    refuse(context, [], 'duplicate entity precondition');
  }
  // Keys must differ across all kinds of creation, not just within one, because a `created` handle
  // and the receipt's `created` record go by the key alone.
  const creations = commands.filter((command) => 'key' in command);
  for (const _ of repeatsIn(creations, ({ key }) => key)) refuse(context, [], 'duplicate creation key');
  // A lone command may be a proposal review. The return stands after the duplicate checks because
  // even a batch of one command can repeat a precondition.
  if (commands.length === 1) return;
  // Each review in a mixed batch gets its own issue: accept, create, reject gives two.
  for (const { type } of commands) {
    if (type.startsWith('proposal.')) refuse(context, [], 'proposal review must be its own atomic batch');
  }
});
export type MapCommandBatch = z.output<typeof MapCommandBatch>;
