/*
 * Checks the topic records: suggestions, the tree, and the request, preview and receipt of a
 * membership change. Each describeRecord call takes a valid sample and cases that alter it, some
 * of which must still pass. The node samples build on one another, which lets a test put the
 * larger node where only the smaller one is allowed.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { id, times } from './testing/examples.ts';
import {
  TopicMembershipAction,
  TopicMembershipPreview,
  TopicMembershipReceipt,
  TopicSuggestionQuery,
  TopicSuggestions,
  TopicTree,
} from './topics.ts';

const topic = { version: 2, topic_root_id: id, topic_revision: 1 };
const node = { thought_id: id, parent_thought_id: id, title: '' };

describeRecord('TopicSuggestionQuery', TopicSuggestionQuery, { thought_id: id, limit: 10 }, [
  [{ limit: 11 }, 'limit: *'],
]);

// Compares the whole result, so a new field with a default has to be added here as well.
test('a query for suggestions needs only the thought', () => {
  expect(TopicSuggestionQuery.parse({ thought_id: id })).toEqual({
    thought_id: id,
    context_topic_id: null,
    context_parent_id: null,
    query: '',
    limit: 3,
  });
});

const suggestion = {
  topic_root_id: id,
  topic_title: '',
  topic_revision: 1,
  parent_thought_id: id,
  path: [{ thought_id: id, title: '' }],
  strength: 1,
  reason: 'match',
};
describeRecord(
  'TopicSuggestions',
  TopicSuggestions,
  { version: 2, thought_id: id, strong: true, suggestions: [suggestion] },
  [[{ 'suggestions.0.strength': 1.5 }, 'suggestions.0.strength: *']],
);

/**
 * 5000 nodes fill the tree exactly; writing index 5000 adds one more and must fail.
 */
const treeNode = { ...node, kind: '', workflow_status: 'resolved', private_to_you: false };
describeRecord('TopicTree', TopicTree, { ...topic, title: '', can_edit: true, nodes: times(5000, treeNode) }, [
  [{ 'nodes.5000': treeNode }, 'nodes: *'],
]);

/**
 * Follows one sample through the actions: `connect` and `reparent` need a parent as well, and
 * `restore` takes the receipt id in place of the thought, so keeping `thought_id` beside it is
 * refused.
 */
const removal = { version: 2, expected_topic_revision: 1, idempotency_key: 'k', action: 'remove', thought_id: id };
describeRecord('TopicMembershipAction', TopicMembershipAction, removal, [
  [{ thought_id: undefined }, 'thought_id: *'],
  [{ action: 'connect', parent_thought_id: id }],
  [{ action: 'reparent' }, 'parent_thought_id: *'],
  [{ action: 'restore', remove_receipt_id: id }, '*'],
  [{ action: 'restore', remove_receipt_id: id, thought_id: undefined }],
]);

/**
 * A tree node has everything a preview node needs and is still refused, because of its extra
 * fields.
 */
const preview = { ...topic, thought_id: id, requires_confirmation: true, nodes: [node] };
describeRecord('TopicMembershipPreview', TopicMembershipPreview, preview, [[{ 'nodes.0': treeNode }, 'nodes.0: *']]);

describeRecord('TopicMembershipReceipt', TopicMembershipReceipt, {
  ...topic,
  receipt_id: id,
  operation: 'remove',
  thought_id: id,
  parent_thought_id: null,
  affected_memberships: 0,
  private_to_you: false,
  changed: true,
  replayed: false,
});
