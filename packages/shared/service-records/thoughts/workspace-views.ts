/** What a user sees while working inside one map: a body being edited, the conversation, its sources, feedback. */
import { z } from 'zod';
import { closed, list, OffsetTimestamp, SafeCount, text, trimmedText, Uuid } from '../../contracts/fields.ts';
import { ThoughtBody } from './map-commands.ts';
import { MapSnapshot, ResourceCoverage } from './map-snapshots.ts';
import { CitationText } from './proposals.ts';

/** A thought's body, edited together with others as a shared document. */
export const BodyEditSession = closed({
  version: z.literal(1),
  session_id: Uuid,
  root_thought_id: Uuid,
  thought_id: Uuid,
  /** The revision of the thought that the shared document started from. */
  canonical_revision: SafeCount,
  event_cursor: SafeCount,
  document_revision: SafeCount,
  document_epoch: Uuid,
  /** The shared document's state, in the editor's own encoding. */
  update: text(0, 4_000_000),
  state_vector: text(0, 100_000),
  body: ThoughtBody,
  /** The shared document differs from the saved thought. */
  dirty: z.boolean(),
  /** The session's realtime channel. */
  channel: text(1, Infinity),
  expires_at: OffsetTimestamp,
  capabilities: closed({ read: z.literal(true), edit: z.boolean() }),
});
/**
 * `update` and `state_vector` may be empty texts and are opaque here: only their length is
 * checked. `capabilities.read` has the type true, so `edit` is the one to test.
 */
export type BodyEditSession = z.output<typeof BodyEditSession>;

/**
 * `contexts` takes up to 101 entries, one more than a round hundred, so don't size a reader for
 * 100. `more_contexts` tells of further ones.
 */
export const WorkspaceView = closed({
  workspace: MapSnapshot,
  focus_thought_id: Uuid,
  contexts: list(closed({ root_thought_id: Uuid, title: z.string() }), 0, 101),
  more_contexts: z.boolean(),
});
export type WorkspaceView = z.output<typeof WorkspaceView>;

/**
 * The three optional fields stay undefined when absent, so a missing `coverage` is not the same as
 * 'unavailable'. `body` can't be empty, so a message without text can't be sent as a placeholder.
 */
const Message = closed({
  id: Uuid,
  assist_run_id: Uuid.optional(),
  feedback_recorded: z.boolean().optional(),
  coverage: z.enum(['complete', 'partial', 'unavailable']).optional(),
  role: z.enum(['user', 'assistant']),
  body: text(1, 20_000),
  citations: list(CitationText, 0, 100),
});

/**
 * At most 12 messages, so this is a window and not necessarily the whole conversation.
 * `conversation_id` may be null even when `history_enabled` is true.
 */
export const ConversationHistory = closed({
  version: z.literal(2),
  history_enabled: z.boolean(),
  conversation_id: Uuid.nullable(),
  context_revision_token: text(1, Infinity),
  messages: list(Message, 0, 12),
});
export type ConversationHistory = z.output<typeof ConversationHistory>;

/**
 * Plain fields, spread into the two records below so that the limits on a quoted passage stay the
 * same in both.
 */
const excerpt = { locator: text(0, 400), excerpt: text(0, 2000), truncated: z.boolean() };

export const CitationDetail = closed({
  version: z.literal(2),
  assist_run_id: Uuid,
  citation: CitationText,
  resource_id: Uuid,
  resource_version_id: Uuid,
  title: text(1, 500),
  ...excerpt,
});
export type CitationDetail = z.output<typeof CitationDetail>;

/**
 * Unlike CitationDetail, this accepts a null `resource_version_id` and an empty `title`. It
 * carries at most 3 excerpts and `more_available` for the rest.
 */
export const ResourceExcerpts = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  resource_id: Uuid,
  resource_version_id: Uuid.nullable(),
  title: z.string(),
  kind: z.string(),
  coverage: ResourceCoverage,
  excerpts: list(closed({ chunk_id: Uuid, ...excerpt }), 0, 3),
  more_available: z.boolean(),
});
export type ResourceExcerpts = z.output<typeof ResourceExcerpts>;

/**
 * An omitted flag becomes false before the rules below run, so they can compare plain booleans.
 */
const Flag = z.boolean().default(false);

/**
 * The last rule tests types, not truth, so `helpful: false` counts as a signal and null does not.
 * `run_id` is taken out along with `helpful` and `note`, leaving only the flags to search for
 * true: `{ run_id, too_long: true }` passes, `{ run_id }` alone fails. A new boolean field lands
 * among the flags and would count as a signal unless it is taken out too.
 */
export const AssistFeedback = closed({
  run_id: Uuid,
  helpful: z.boolean().nullish(),
  inaccurate: Flag,
  too_simple: Flag,
  too_complex: Flag,
  too_long: Flag,
  tone_wrong: Flag,
  missing_context: Flag,
  note: trimmedText(1, 4000).nullish(),
})
  .refine(
    ({ too_simple, too_complex }) => !(too_simple && too_complex),
    'Feedback cannot be both too simple and too complex',
  )
  .refine(
    ({ run_id, helpful, note, ...flags }) =>
      typeof helpful === 'boolean' || typeof note === 'string' || Object.values(flags).includes(true),
    'Feedback needs at least one signal',
  );
export type AssistFeedback = z.output<typeof AssistFeedback>;

/**
 * `created_at` is any text, with no format checked, unlike the OffsetTimestamp fields elsewhere;
 * don't rely on parsing it as a date.
 */
export const AssistFeedbackReceipt = closed({
  status: z.literal('recorded'),
  feedback_id: Uuid,
  run_id: Uuid,
  created_at: z.string(),
  replayed: z.boolean(),
});
export type AssistFeedbackReceipt = z.output<typeof AssistFeedbackReceipt>;
