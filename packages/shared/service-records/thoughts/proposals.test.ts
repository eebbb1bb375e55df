/*
 * Checks the thought list, the question and the proposal schemas against sample records. Each
 * describeRecord call gets one valid sample and, where needed, cases that change it at dotted
 * paths; a case names the issue it expects, or none when the changed record must still pass. The
 * samples sit on the edges of the allowed ranges, so a tightened limit breaks the sample and a
 * loosened one breaks a case.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { AskProposal, AskRequest, ThoughtListCounts, ThoughtListPage, ThoughtListQuery } from './proposals.ts';
import { digest, id, otherId, time, times } from './testing/examples.ts';

/**
 * Sits on several limits at once: empty texts, zero counts, four tags of exactly 40 characters,
 * and a due date that has the right shape but is no real day.
 */
const item = {
  id,
  title: '',
  summary: '',
  scope: 'team',
  project_id: null,
  created_by: id,
  is_room: false,
  importance: 0,
  revision: 0,
  updated_at: time,
  from_ask: false,
  tags: times(4, 'a'.repeat(40)),
  due_dates: ['2025-13-45'],
  card_count: 0,
  connection_count: 0,
  can_edit_workspace: true,
  can_edit_thought: true,
};
// Index 4 adds a fifth tag, so the issue is reported on the list, while the tag of 41 characters
// is reported on the tag itself.
describeRecord(
  'ThoughtListPage',
  ThoughtListPage,
  { version: 2, items: [item], next_cursor: { updated_at: time, id } },
  [
    [{ 'items.0.tags.0': 'a'.repeat(41) }, 'items.0.tags.0: *'],
    [{ 'items.0.tags.4': 'a' }, 'items.0.tags: *'],
    [{ 'items.0.due_dates.0': '2025-1-5' }, 'items.0.due_dates.0: *'],
  ],
);

describeRecord('ThoughtListCounts', ThoughtListCounts, { all: 2, starred: 0, rooms: 0, team: 1, personal: 1 });

/**
 * Leaves out `presentation`, so the test of defaults below can show that it is the one field
 * parsing adds.
 */
const ask = { version: 2, thought_id: id, capability: 'plan', audience: 'team', message: 'How?', idempotency_key: 'k' };
const context = { scope: 'branch', resource_ids: [id, otherId] };
// The nine ids are random and so distinct, which leaves the length limit of 8 as the rule that
// fails, not the one on duplicates.
describeRecord('AskRequest', AskRequest, { ...ask, context, focus: { kind: 'resource', id } }, [
  [{ 'context.resource_ids.1': id }, 'context.resource_ids: duplicate resource'],
  [{ 'context.resource_ids': Array.from({ length: 9 }, () => crypto.randomUUID()) }, 'context.resource_ids: *'],
  [{ message: ' ' }, 'message: *'],
]);

test('fills in the defaults of a list query and of a question', () => {
  expect(ThoughtListQuery.parse({})).toEqual({ query: '', filter: 'recent', limit: 30, cursor: null });
  expect(AskRequest.parse(ask)).toEqual({ ...ask, presentation: 'default' });
});

const create = { type: 'thought.create', key: 'a', title: 'Idea' };
const proposal = {
  version: 1,
  id,
  root_thought_id: id,
  assist_run_id: id,
  revision: 0,
  context_bundle_id: digest,
  context_bundle_sha256: digest,
  preconditions: [],
  commands: [create],
  citations: [],
  status: 'pending',
  expires_at: time,
  acceptance_receipt_id: null,
};
// The case without an expected issue repeats a command, mixes in an acceptance and lists 201
// preconditions: all of that is allowed in a proposal. The last case shows that a single command's
// own rule still applies.
describeRecord('AskProposal', AskProposal, proposal, [
  [{ version: 2 }, 'version: *'],
  [{ commands: [] }, 'commands: *'],
  [{ commands: times(51, create) }, 'commands: *'],
  [
    {
      commands: [create, create, { type: 'proposal.accept', id }],
      preconditions: times(201, { kind: 'thought', id, revision: 0 }),
    },
  ],
  [
    { 'commands.0': { type: 'canvas_element.update', id, patch: {} } },
    'commands.0.patch: Canvas content or layout is required',
  ],
]);
