/**
 * The state of a thought map on its way to a client, and the requests that change one thought as a whole.
 * In a receipt, `replayed` says that the idempotency key was known and this is the earlier outcome.
 */
import { z } from 'zod';
import {
  CanvasPosition,
  CanvasSize,
  ClientKey,
  closed,
  int,
  list,
  OffsetTimestamp,
  SafeCount,
  text,
  Uuid,
} from '../../contracts/fields.ts';
import { hasConsistentHome, PROJECT_HOME_MESSAGE } from '../../contracts/library-originals.ts';
import {
  CanvasElementKind,
  EntityPrecondition,
  MapEntityKind,
  nonEmpty,
  RelationType,
  ThoughtBody,
  ThoughtStatus,
  ThoughtTitle,
} from './map-commands.ts';

/**
 * A thought may have any of these scopes, but a settings patch can only choose `personal` or
 * `team`.
 */
export const ThoughtScope = z.enum(['personal', 'project', 'team']);
export type ThoughtScope = z.output<typeof ThoughtScope>;

export const ResourceCoverage = z.enum(['pending', 'partial', 'complete', 'unavailable', 'failed']);
export type ResourceCoverage = z.output<typeof ResourceCoverage>;

/**
 * Used in both the settings patch and its receipt, so a change of range affects what is accepted
 * and what is reported.
 */
export const Importance = int(0, 5);

/**
 * Title, body and kind are plain strings without the limits that commands put on them. A text
 * outside those limits can still be read.
 */
export const ThoughtRecord = closed({
  id: Uuid,
  account_id: Uuid,
  project_id: Uuid.nullable(),
  created_by: Uuid,
  scope: ThoughtScope,
  title: z.string(),
  body: z.string(),
  kind: z.string(),
  workflow_status: ThoughtStatus,
  authority: z.enum(['authored', 'proposed', 'verified']),
  revision: SafeCount,
  current_revision_id: Uuid,
  updated_at: OffsetTimestamp,
});
export type ThoughtRecord = z.output<typeof ThoughtRecord>;

/**
 * The common part of the three placed lists in a snapshot, each of which adds its own members.
 * Every member is required, and `order` and `z_index` have no range here, whereas `LayoutPatch`
 * makes all optional and limits both numbers.
 */
const Layout = closed({
  id: Uuid,
  revision: SafeCount,
  position: CanvasPosition,
  size: CanvasSize,
  parent_id: Uuid.nullable(),
  collapsed: z.boolean(),
  order: z.number(),
  z_index: z.number(),
});

/**
 * Both ends are real ids. The handles that a command may use for thoughts not yet created do not
 * occur in a snapshot.
 */
const Relation = closed({
  id: Uuid,
  revision: SafeCount,
  source_thought_id: Uuid,
  target_thought_id: Uuid,
  relation: RelationType,
  label: z.string().nullable(),
});

/**
 * It has no `revision`, unlike the thoughts, relations and layouts beside it, and so gives nothing
 * to build a precondition from.
 */
const LinkedResource = closed({
  id: Uuid,
  title: z.string(),
  kind: z.string(),
  current_version_id: Uuid.nullable(),
  canonical_uri: z.string().nullable(),
  status: z.string(),
  coverage: ResourceCoverage,
});

/**
 * The label is never null, in line with the command that creates a connector, where it defaults to
 * an empty text. A relation's label may be null.
 */
const Connector = closed({ id: Uuid, revision: SafeCount, source_id: Uuid, target_id: Uuid, label: z.string() });

/**
 * `read` can only be true, so a snapshot for someone who may not read cannot be expressed. The
 * revision token needs at least one character and has no upper limit. Nothing here checks that ids
 * in one list occur in another, for example that a placement's thought is among `thoughts`, so a
 * client must be ready for a lookup that finds nothing.
 */
export const MapSnapshot = closed({
  version: z.literal(2),
  root: ThoughtRecord,
  cursor: SafeCount,
  revision_token: text(1, Infinity),
  thoughts: list(ThoughtRecord),
  relations: list(Relation),
  placements: list(Layout.extend({ thought_id: Uuid })),
  resources: list(LinkedResource),
  resource_placements: list(Layout.extend({ resource_id: Uuid, thought_id: Uuid })),
  canvas_elements: list(Layout.extend({ kind: CanvasElementKind, body: z.string() })),
  canvas_connectors: list(Connector),
  capabilities: closed({ read: z.literal(true), edit: z.boolean(), comment: z.boolean() }),
});
export type MapSnapshot = z.output<typeof MapSnapshot>;

/**
 * The limit of 128 equals that of both lists in `MapChanges`, so an answer has room for every id
 * asked about. Raise them together.
 */
export const MapChangesRequest = closed({
  version: z.literal(2),
  after_cursor: SafeCount,
  /** The thoughts that the client holds. */
  thought_ids: list(Uuid, 0, 128),
});
export type MapChangesRequest = z.output<typeof MapChangesRequest>;

/**
 * The lists are required even when `requires_snapshot` is true, and no rule here says that they
 * must then be empty.
 */
export const MapChanges = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  cursor: SafeCount,
  /** The changes cannot be given incrementally. */
  requires_snapshot: z.boolean(),
  thoughts: list(ThoughtRecord, 0, 128),
  missing_thought_ids: list(Uuid, 0, 128),
});
export type MapChanges = z.output<typeof MapChanges>;

/**
 * With `created` a client can replace its own keys by real ids: a thought made under key `a`
 * appears as `created.a`. Entries of `changed` have the shape of a precondition, so they can guard
 * the next batch as they are.
 */
export const MapCommandReceipt = closed({
  version: z.literal(2),
  receipt_id: Uuid,
  root_thought_id: Uuid,
  /** The map's cursor after the batch. */
  cursor: SafeCount,
  replayed: z.boolean(),
  /** By the key of the creating command. */
  created: z.record(z.string(), closed({ id: Uuid, kind: MapEntityKind })),
  /** Every entity changed, at its new revision. */
  changed: list(EntityPrecondition),
});
export type MapCommandReceipt = z.output<typeof MapCommandReceipt>;

/**
 * The refinement looks at scope and project id together, which neither member can check alone: a
 * `project` home needs an id, and the other scopes need null.
 */
export const ThoughtCreateRequest = closed({
  version: z.literal(2),
  idempotency_key: ClientKey,
  title: ThoughtTitle,
  body: ThoughtBody.default(''),
  home: closed({ scope: ThoughtScope, project_id: Uuid.nullable() }),
}).refine(hasConsistentHome, PROJECT_HOME_MESSAGE);
export type ThoughtCreateRequest = z.output<typeof ThoughtCreateRequest>;

/**
 * The guard is the time of the last update, not a revision number. The patch leaves out the
 * `project` scope; the request has no member for a project id to go with it.
 */
export const ThoughtSettingsRequest = closed({
  version: z.literal(2),
  thought_id: Uuid,
  expected_updated_at: OffsetTimestamp,
  idempotency_key: ClientKey,
  patch: nonEmpty(closed({ importance: Importance, scope: z.enum(['personal', 'team']) }).partial()),
});
export type ThoughtSettingsRequest = z.output<typeof ThoughtSettingsRequest>;

/**
 * Both settings are reported, even if the patch changed one. The scope can be `project` here,
 * because a thought in a project may have its importance changed.
 */
export const ThoughtSettingsReceipt = closed({
  version: z.literal(2),
  receipt_id: Uuid,
  thought_id: Uuid,
  cursor: SafeCount,
  updated_at: OffsetTimestamp,
  importance: Importance,
  scope: ThoughtScope,
  replayed: z.boolean(),
});
export type ThoughtSettingsReceipt = z.output<typeof ThoughtSettingsReceipt>;

/**
 * The request names the wanted state instead of asking for a toggle, and it has no expected
 * revision or time to guard it.
 */
export const ThoughtArchiveRequest = closed({
  version: z.literal(2),
  thought_id: Uuid,
  /** False restores the thought. */
  archived: z.boolean(),
  idempotency_key: ClientKey,
});
export type ThoughtArchiveRequest = z.output<typeof ThoughtArchiveRequest>;

export const ThoughtArchiveReceipt = closed({
  version: z.literal(2),
  receipt_id: Uuid,
  thought_id: Uuid,
  cursor: SafeCount,
  archived: z.boolean(),
  archived_at: OffsetTimestamp.nullable(),
  replayed: z.boolean(),
});
export type ThoughtArchiveReceipt = z.output<typeof ThoughtArchiveReceipt>;

/**
 * The guard is the topic's own revision, kept apart from the thought's revision and the map's
 * cursor. It may be 0.
 */
export const TopicDesignationRequest = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  /** False: the thought stops being a topic. */
  designate: z.boolean(),
  expected_topic_revision: SafeCount,
  idempotency_key: ClientKey,
});
export type TopicDesignationRequest = z.output<typeof TopicDesignationRequest>;

/**
 * `is_topic` is the resulting state, while `changed` and `replayed` are separate flags: the first
 * is about the effect, the second about the key.
 */
export const TopicDesignationReceipt = closed({
  version: z.literal(2),
  receipt_id: Uuid,
  root_thought_id: Uuid,
  is_topic: z.boolean(),
  topic_revision: SafeCount,
  connected_memberships: int(0),
  archived_memberships: int(0),
  changed: z.boolean(),
  replayed: z.boolean(),
});
export type TopicDesignationReceipt = z.output<typeof TopicDesignationReceipt>;

/** One thought's place in a topic's tree. */
export const TopicMembership = closed({
  id: Uuid,
  topic_root_id: Uuid,
  thought_id: Uuid,
  parent_thought_id: Uuid,
  placement_id: Uuid,
  relation_id: Uuid,
  revision: SafeCount,
});
export type TopicMembership = z.output<typeof TopicMembership>;
