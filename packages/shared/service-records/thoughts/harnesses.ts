/** A harness is a small workflow built on a thought map: artifacts joined from outputs to inputs, saved and run. */
import { z } from 'zod';
import { toCanonicalJson } from '../../canonical-json.ts';
import {
  areDistinct,
  closed,
  int,
  JsonObject,
  list,
  mapOf,
  NamespacedId,
  oneOf,
  Sha256Digest,
  text,
  trimmedText,
  UtcTimestamp,
  Uuid,
} from '../../contracts/fields.ts';
import { ContextArtifactRef } from '../context/graph.ts';
import { ContextManifest } from '../context/manifest.ts';

/**
 * This one bound also limits each id list of a selection, the selection as a whole and, times
 * three, the stages of a run. Raising it moves all of them, but not the "32" written out in the
 * selection's message.
 */
export const HARNESS_MAX_NODES = 32;
/**
 * At 32 nodes this leaves room for eight edges per node on average.
 */
export const HARNESS_MAX_EDGES = 256;
/**
 * Counted in UTF-16 units of the compact JSON text, not in bytes.
 */
const MAX_ACTION_INPUT_CHARS = 8192;

/**
 * Stored revisions start at 1. "Nothing saved yet" is therefore written as null, never as 0.
 */
const Revision = int(1);
const RevisionToken = text(1, 2048);
const IdempotencyKey = text(1, 160);
const StageId = text(1, 128);

/** Members keep their order, except in a value nested too deep for `JSON.stringify`. The length is the same. */
function compactJson(value: object): string {
  // `JSON.stringify` recurses and throws on a value nested too deep. Without the catch, such input
  // would make a refinement throw instead of being measured against its limit.
  try {
    return JSON.stringify(value);
  } catch {
    return toCanonicalJson(value);
  }
}

export const HarnessAssignment = closed({ task: trimmedText(1, 8192), target_agent_installation_id: Uuid });
export type HarnessAssignment = z.output<typeof HarnessAssignment>;

export const MemoryQuery = closed({ query: trimmedText(1, 2000) });
export type MemoryQuery = z.output<typeof MemoryQuery>;

/**
 * Only `input` is measured, not the action id. For example, {"a":"b"} counts as 9 characters, and
 * a text of exactly 8192 still passes.
 */
export const RegisteredActionCall = closed({ action_id: Uuid, input: JsonObject }).refine(
  ({ input }) => compactJson(input).length <= MAX_ACTION_INPUT_CHARS,
  'Action input exceeds the workflow limit',
);
export type RegisteredActionCall = z.output<typeof RegisteredActionCall>;

/**
 * The payload members are optional whatever the `kind`, and nothing here ties the two together.
 * Code that reads an artifact of kind `action`, say, must still check that `registered_action` is
 * there.
 */
export const HarnessArtifact = ContextArtifactRef.extend({
  kind: z.enum([
    'thought',
    'markdown',
    'document',
    'prompt',
    'source',
    'memory',
    'memory_query',
    'skill',
    'schema',
    'agent',
    'decision_gate',
    'action',
    'output',
  ]),
  content_hash: Sha256Digest,
  memory_query: MemoryQuery.optional(),
  assignment: HarnessAssignment.optional(),
  registered_action: RegisteredActionCall.optional(),
});
export type HarnessArtifact = z.output<typeof HarnessArtifact>;

/**
 * An edge runs from a named output of one node to a named input of another. The names have the
 * same type as the keys of `inputs` and `outputs` in `NodeContract`.
 */
const Edge = closed({ id: Uuid, from_node_id: Uuid, output: NamespacedId, to_node_id: Uuid, input: NamespacedId });

/** No rule here asks that edges name existing nodes, or that the nodes' ids differ. */
const definition = {
  context: ContextManifest,
  harness: closed({ output_mode: z.enum(['inline', 'resource']) }).optional(),
  nodes: list(closed({ id: Uuid, artifact: HarnessArtifact }), 1, HARNESS_MAX_NODES),
  edges: list(Edge, 0, HARNESS_MAX_EDGES),
};

/**
 * The definition is spread flat here but nested in a save request: the same nodes are
 * `manifest.nodes` in one and `definition.nodes` in the other. A member added to `definition`
 * appears in both.
 */
export const HarnessManifest = closed({
  version: z.literal(2),
  id: Uuid,
  revision: Revision,
  root_thought_id: Uuid,
  root_revision_token: RevisionToken,
  ...definition,
});
export type HarnessManifest = z.output<typeof HarnessManifest>;

/**
 * The harness id and the expected revision come together or not at all. Both default to null
 * before the check runs, so leaving both out means a new harness. An expected revision of 3
 * without an id gives true === false and is refused.
 */
export const HarnessSaveRequest = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  idempotency_key: IdempotencyKey,
  title: trimmedText(1, 240),
  root_revision_token: RevisionToken,
  /** Null for a new harness. */
  harness_id: Uuid.nullable().default(null),
  expected_revision: Revision.nullable().default(null),
  definition: closed(definition),
}).refine(
  ({ harness_id, expected_revision }) => (harness_id === null) === (expected_revision === null),
  'Existing harness requires its current revision',
);
export type HarnessSaveRequest = z.output<typeof HarnessSaveRequest>;

/**
 * Each of the three id lists may hold 32 ids by itself; their sum is limited only by the
 * refinement of the selection.
 */
const SelectedIds = list(Uuid, 0, HARNESS_MAX_NODES).default([]);
const HarnessTool = z.enum([
  'vextal.thought.review',
  'vextal.thought.plan',
  'vextal.thought.review-gate',
  'vextal.thought.output',
]);

/** The artifacts that seed a harness. */
export const HarnessSelection = closed({
  version: z.literal(2),
  thought_ids: SelectedIds,
  resource_ids: SelectedIds,
  document_ids: SelectedIds,
  memory_queries: list(MemoryQuery, 0, 1).default([]),
  assignments: list(HarnessAssignment, 0, 8).default([]),
  actions: list(RegisteredActionCall, 0, 8).default([]),
  tool_ids: list(HarnessTool, 0, 4).default([]),
}).refine(({ thought_ids, resource_ids, document_ids, tool_ids, memory_queries, assignments, actions }) => {
  // Records become text so that two with the same content can be found equal. The three sorts have
  // different member names, so a query never equals an assignment or an action.
  const records = [...memory_queries, ...assignments, ...actions].map(compactJson);
  // All sorts go into one array, so distinctness holds across lists too: an id given both as a
  // thought and as a document is refused.
  const entries = [...thought_ids, ...resource_ids, ...document_ids, ...tool_ids, ...records];
  // The lists' own limits add up to 3 * 32 + 1 + 8 + 8 + 4 = 117, so the total needs a limit of
  // its own. Every list defaults to empty, which makes the lower bound necessary as well: a
  // selection with only a `version` has 0 entries and fails.
  return entries.length >= 1 && entries.length <= HARNESS_MAX_NODES && areDistinct(entries);
}, 'Select between 1 and 32 distinct artifacts');
export type HarnessSelection = z.output<typeof HarnessSelection>;

export const HarnessRevisionRef = closed({ version: z.literal(2), revision: Revision });
export type HarnessRevisionRef = z.output<typeof HarnessRevisionRef>;

/**
 * The id and revision stand both at the top and inside the manifest, and the refinement keeps the
 * two copies equal. `version_id` has no counterpart in the manifest and is not compared.
 */
export const HarnessReceipt = closed({
  version: z.literal(2),
  harness_id: Uuid,
  version_id: Uuid,
  revision: Revision,
  title: text(1, 240),
  manifest: HarnessManifest,
  definition_sha256: Sha256Digest,
  replayed: z.boolean(),
}).refine(
  ({ harness_id, revision, manifest }) => harness_id === manifest.id && revision === manifest.revision,
  'Harness receipt identity mismatch',
);
export type HarnessReceipt = z.output<typeof HarnessReceipt>;

/**
 * The text "20" becomes the number 20 before the range check. "abc" becomes NaN and "75" becomes
 * 75, and both are refused. A missing limit takes the default of 20.
 */
export const HarnessListQuery = closed({
  after: Uuid.optional(),
  /** A query string gives it as a text. */
  limit: z.preprocess((limit) => (typeof limit === 'string' ? Number(limit) : limit), int(1, 50)).default(20),
});
export type HarnessListQuery = z.output<typeof HarnessListQuery>;

/**
 * The 50 items match the largest `limit` of the query, and `next` has the type that the query
 * takes as `after`.
 */
export const HarnessListPage = closed({
  version: z.literal(2),
  items: list(closed({ id: Uuid, title: text(1, 240), current_revision: Revision }), 0, 50),
  next: Uuid.nullable(),
});
export type HarnessListPage = z.output<typeof HarnessListPage>;

export const ContractRef = closed({ id: NamespacedId, revision: text(1, 128), content_hash: Sha256Digest });
export type ContractRef = z.output<typeof ContractRef>;

/** What one node takes and gives, once resolved. */
export const NodeContract = closed({
  receipt_id: Uuid,
  manifest_hash: Sha256Digest,
  artifact: HarnessArtifact,
  inputs: mapOf(NamespacedId, closed({ schema: ContractRef, required: z.boolean() })),
  outputs: mapOf(NamespacedId, ContractRef),
  model_role: ContractRef.optional(),
  action: closed({ adapter: ContractRef, operation: NamespacedId }).optional(),
});
export type NodeContract = z.output<typeof NodeContract>;

/**
 * `kind` does not constrain `data`, which may be any JSON object, so a reader must check the shape
 * for the kind it expects.
 */
export const StageReceipt = closed({
  version: z.literal(2),
  id: Uuid,
  kind: z.enum([
    'artifact',
    'resource',
    'proposal',
    'handoff',
    'prepared_action',
    'executed_action',
    'approval',
    'output',
  ]),
  data: JsonObject,
});
export type StageReceipt = z.output<typeof StageReceipt>;

/**
 * The nullable members must still be present, as null when there is nothing to say. No rule here
 * ties them to `status` or to each other, so whoever writes a stage keeps, for example, the lease
 * id and its expiry in step.
 */
const Stage = closed({
  id: StageId,
  status: z.enum(['pending', 'running', 'waiting_approval', 'completed', 'failed', 'cancelled']),
  attempt: int(0, 100),
  input: JsonObject.nullable(),
  input_sha256: Sha256Digest.nullable(),
  lease_id: Uuid.nullable(),
  lease_expires_at: UtcTimestamp.nullable(),
  receipt: StageReceipt.nullable(),
  failure: text(1, 160).nullable(),
});

/**
 * The limit is 3 * 32 = 96 stages, three for each possible node, and a run has at least one.
 * Unlike a stage, a run has no `pending` status.
 */
export const HarnessRunStatus = closed({
  version: z.literal(2),
  status: z.enum(['running', 'waiting_approval', 'completed', 'failed', 'cancelled']),
  stages: list(Stage, 1, 3 * HARNESS_MAX_NODES),
});
export type HarnessRunStatus = z.output<typeof HarnessRunStatus>;

/**
 * The request holds no harness id; the harness is given by its root thought and a revision.
 */
export const HarnessRunStart = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  /** Of the harness to run. */
  revision: Revision,
  idempotency_key: IdempotencyKey,
});
export type HarnessRunStart = z.output<typeof HarnessRunStart>;

/** The digest ties a review to the very input that the user saw. */
const stageReview = { expected_revision: Revision, stage_id: StageId, input_sha256: Sha256Digest };

/**
 * The `action` value chooses which members are allowed, and `version` is common to them all.
 * Cancelling also accepts revision 0, where the others start at 1. A review must quote an input
 * digest, so a stage whose `input_sha256` is null offers nothing to quote.
 */
export const HarnessRunAction = oneOf(
  'action',
  {
    resume: { expected_revision: Revision },
    cancel: { expected_revision: int(0) },
    approve: stageReview,
    reject: stageReview,
  },
  { version: z.literal(2) },
);
export type HarnessRunAction = z.output<typeof HarnessRunAction>;
