/*
 * Checks the records for share links, conversions, linked documents, outcome reviews and
 * decisions. Each describeRecord call starts from a valid sample and applies small changes to it,
 * with the expected issue beside those that must fail. The samples are built from two shared
 * bases, and most of the cases probe a limit from both sides or a field that belongs to another
 * action.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import {
  ConvertedItems,
  ConvertReceipt,
  ConvertRequest,
  DecisionReceipt,
  DecisionRequest,
  DocumentLinkAction,
  LinkedDocuments,
  OutcomeReviewReceipt,
  OutcomeReviewRequest,
  ShareLinkAction,
  ShareLinks,
} from './sharing.ts';
import { id, time, times } from './testing/examples.ts';

/**
 * Spread into the samples below; the second adds the thought for records that name both it and the
 * root.
 */
const onMap = { version: 2, root_thought_id: id };
const onThought = { ...onMap, thought_id: id };

// 14 lies between allowed spans but is not one of them, as the choice is a fixed set and not a
// range. The second case clears `expires_in_days` because `revoke` takes only an id.
describeRecord('ShareLinkAction', ShareLinkAction, { action: 'create', expires_in_days: 30 }, [
  [{ expires_in_days: 14 }, 'expires_in_days: *'],
  [{ action: 'revoke', id, expires_in_days: undefined }],
]);

test('a link lasts a week unless another span is chosen', () => {
  expect(ShareLinkAction.parse({ action: 'create' })).toEqual({ action: 'create', expires_in_days: 7 });
});

/**
 * The token starts with one character of each kind that the pattern allows and is exactly 32 long.
 * The failing ones break one rule each: 31 valid characters, then 32 with a '+' among them.
 */
const links = [{ id, created_at: time, expires_at: null, revoked_at: null }];
describeRecord('ShareLinks', ShareLinks, { ...onMap, token: 'aZ9_-'.padEnd(32, 'a'), links }, [
  [{ token: null }],
  [{ token: 'a'.repeat(31) }, 'token: *'],
  [{ token: '+'.padEnd(32, 'a') }, 'token: *'],
]);

// Criteria may be left out, as in the sample, but a list that is given needs 1 to 20 entries.
describeRecord('ConvertRequest', ConvertRequest, { target: 'goal', expected_revision: 0, idempotency_key: 'k' }, [
  [{ completion_criteria: times(20, 'Done') }],
  [{ completion_criteria: times(21, 'Done') }, 'completion_criteria: *'],
  [{ completion_criteria: [] }, 'completion_criteria: *'],
]);

describeRecord('ConvertReceipt', ConvertReceipt, { ...onThought, document_id: id, target: 'todo', replayed: false });

describeRecord('ConvertedItems', ConvertedItems, { ...onThought, items: [{ id, title: '', kind: 'goal' }] }, [
  [{ 'items.0.kind': 'plan' }, 'items.0.kind: *'],
]);

// Changing only the action leaves a record with two faults: the `id` that `unlink` needs is
// absent, and `document_id` does not belong to it. Hence two expected issues.
describeRecord('DocumentLinkAction', DocumentLinkAction, { action: 'link', document_id: id }, [
  [{ action: 'unlink' }, 'id: *', '*'],
]);

const link = { id, document_id: id, title: '', kind: 'todo', created_at: time, reviews: [{ id, created_at: time }] };
describeRecord('LinkedDocuments', LinkedDocuments, {
  ...onThought,
  can_manage: true,
  can_convert: true,
  links: [link],
});

describeRecord('OutcomeReviewRequest', OutcomeReviewRequest, { idempotency_key: 'k', verdict: 'held' });

/**
 * `legacy_receipt` is either absent or true; false is refused.
 */
const reviewed = { ...onMap, review_id: id, replayed: false, command_receipt_id: null };
describeRecord('OutcomeReviewReceipt', OutcomeReviewReceipt, reviewed, [
  [{ legacy_receipt: true }],
  [{ legacy_receipt: false }, 'legacy_receipt: *'],
]);

// The key of 120 spaces passes because this field counts characters without asking for visible
// ones. Either half of the question pair alone fails, and the issue has no field path because it
// concerns the whole record.
describeRecord('DecisionRequest', DecisionRequest, { expected_revision: 1, idempotency_key: ' '.repeat(120) }, [
  [{ question_id: id, question_revision: 1 }],
  [{ question_id: id }, 'Question identity and revision are required together'],
  [{ question_revision: 1 }, 'Question identity and revision are required together'],
  [{ expected_revision: 0 }, 'expected_revision: *'],
  [{ idempotency_key: 'k'.repeat(121) }, 'idempotency_key: *'],
]);

/**
 * Both question fields are null here, as for a decision that answers no question, while the other
 * ids are required.
 */
const decided = {
  ...onThought,
  thought_revision_id: id,
  document_id: id,
  document_version_id: id,
  projection_id: id,
  question_id: null,
  question_revision_id: null,
  command_receipt_id: id,
  cursor: 1,
  replayed: false,
};
describeRecord('DecisionReceipt', DecisionReceipt, decided, [[{ cursor: 0 }, 'cursor: *']]);
