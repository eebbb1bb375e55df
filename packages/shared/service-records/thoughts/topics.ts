/** A topic is a root thought that holds a tree of others: where a thought could go in one, and how it is moved. */
import { z } from 'zod';
import { ClientKey, closed, int, list, oneOf, SafeCount, trimmedText, Uuid } from '../../contracts/fields.ts';
import { ThoughtStatus } from './map-commands.ts';

/**
 * Limits both the tree and the preview, so a preview can list as many nodes as a full tree.
 */
const MAX_TOPIC_NODES = 5000;

/**
 * Only `thought_id` is required. Both context ids default to null separately, so a parent can
 * arrive without a topic. The highest `limit`, 10, equals the most suggestions that an answer can
 * hold.
 */
export const TopicSuggestionQuery = closed({
  thought_id: Uuid,
  context_topic_id: Uuid.nullable().default(null),
  context_parent_id: Uuid.nullable().default(null),
  query: trimmedText(0, 160).default(''),
  limit: int(1, 10).default(3),
});
export type TopicSuggestionQuery = z.output<typeof TopicSuggestionQuery>;

/**
 * `strength` runs from 0 to 1 with both ends allowed. `path` may be empty and holds at most 20
 * steps.
 */
const Suggestion = closed({
  topic_root_id: Uuid,
  topic_title: z.string(),
  topic_revision: SafeCount,
  parent_thought_id: Uuid,
  path: list(closed({ thought_id: Uuid, title: z.string() }), 0, 20),
  strength: z.number().min(0).max(1),
  reason: z.enum(['context', 'match', 'recent', 'search']),
});

export const TopicSuggestions = closed({
  version: z.literal(2),
  thought_id: Uuid,
  /** The best suggestion is a strong match. */
  strong: z.boolean(),
  suggestions: list(Suggestion, 0, 10),
});
export type TopicSuggestions = z.output<typeof TopicSuggestions>;

/**
 * `parent_thought_id` can't be null, so each node must name a parent; the root is given apart from
 * the nodes, as `topic_root_id`.
 */
const PreviewNode = closed({ thought_id: Uuid, parent_thought_id: Uuid, title: z.string() });
/**
 * Extending keeps the ban on unknown fields, so a tree node can't stand in for a preview node: its
 * three added fields must be dropped first.
 */
const TreeNode = PreviewNode.extend({ kind: z.string(), workflow_status: ThoughtStatus, private_to_you: z.boolean() });

export const TopicTree = closed({
  version: z.literal(2),
  topic_root_id: Uuid,
  title: z.string(),
  topic_revision: SafeCount,
  can_edit: z.boolean(),
  nodes: list(TreeNode, 0, MAX_TOPIC_NODES),
});
export type TopicTree = z.output<typeof TopicTree>;

/**
 * `connect` and `reparent` take the same fields, so only `action` tells them apart. `restore`
 * names no thought but the receipt of the removal to undo, so a client must keep that
 * `receipt_id`. Each action also states the topic revision it was based on.
 */
export const TopicMembershipAction = oneOf(
  'action',
  {
    connect: { thought_id: Uuid, parent_thought_id: Uuid },
    reparent: { thought_id: Uuid, parent_thought_id: Uuid },
    remove: { thought_id: Uuid },
    restore: { remove_receipt_id: Uuid },
  },
  { version: z.literal(2), expected_topic_revision: SafeCount, idempotency_key: ClientKey },
);
export type TopicMembershipAction = z.output<typeof TopicMembershipAction>;

/** What a change would touch. */
export const TopicMembershipPreview = closed({
  version: z.literal(2),
  topic_root_id: Uuid,
  thought_id: Uuid,
  topic_revision: SafeCount,
  requires_confirmation: z.boolean(),
  nodes: list(PreviewNode, 0, MAX_TOPIC_NODES),
});
export type TopicMembershipPreview = z.output<typeof TopicMembershipPreview>;

/**
 * `parent_thought_id` is null in cases such as a removal, where no parent is left to name.
 * `changed` and `replayed` are separate answers, and `affected_memberships` may be 0.
 */
export const TopicMembershipReceipt = closed({
  version: z.literal(2),
  receipt_id: Uuid,
  operation: z.enum(['connect', 'reparent', 'remove', 'restore']),
  topic_root_id: Uuid,
  thought_id: Uuid,
  parent_thought_id: Uuid.nullable(),
  topic_revision: SafeCount,
  affected_memberships: int(0),
  private_to_you: z.boolean(),
  changed: z.boolean(),
  replayed: z.boolean(),
});
export type TopicMembershipReceipt = z.output<typeof TopicMembershipReceipt>;
