/*
 * Exercises the records for saving, listing and running harnesses, and for choosing the artifacts
 * that go into one. Each block begins with an acceptable record, often filled exactly to its
 * limits, and then changes one thing at a time. The context, artifact and definition built at the
 * top are reused, so a change to them reaches the save, receipt and node cases alike.
 */
import { expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../contracts/testing/cases.ts';
import {
  HarnessListPage,
  HarnessListQuery,
  HarnessReceipt,
  HarnessRevisionRef,
  HarnessRunAction,
  HarnessRunStart,
  HarnessRunStatus,
  HarnessSaveRequest,
  HarnessSelection,
  NodeContract,
  RegisteredActionCall,
} from './harnesses.ts';
import { digest, id, otherId, time, times } from './testing/examples.ts';

const TOO_LARGE = 'Action input exceeds the workflow limit';
const BAD_SELECTION = 'Select between 1 and 32 distinct artifacts';

const home = { type: 'project', id: 'p' };
const context = {
  version: 1,
  account_id: id,
  home,
  policy_anchor: home,
  focus: null,
  capability: 'plan',
  audience: { kind: 'team' },
  acl_revision: '1',
};
const artifact = { version: 1, kind: 'decision_gate', id: 'a', context_ref: home, revision: '1', content_hash: digest };
const node = { id, artifact };
// Neither repeated nodes nor an edge to a missing one are refused.
const edge = { id, from_node_id: id, output: 'text', to_node_id: otherId, input: 'text' };
/**
 * Holds the most nodes and edges allowed, so that adding a node at index 32 or an edge at index
 * 256 goes over by one.
 */
const definition = { context, nodes: times(32, node), edges: times(256, edge) };
const onMap = { version: 2, root_thought_id: id, root_revision_token: 't' };
const call = (input: object) => ({ action_id: id, input });

// Written as JSON, an input with the single member "a" needs 8 characters around its text, so 8184
// letters make 8192 and one more goes over. Very deep nesting must end in the same refusal and not
// in a thrown error. A bigint has no JSON form and is refused at its own path.
describeRecord('RegisteredActionCall', RegisteredActionCall, call({ a: 'x'.repeat(8184) }), [
  [{ 'input.a': 'x'.repeat(8185) }, TOO_LARGE],
  [{ 'input.a': deeplyNested(10_000) }, TOO_LARGE],
  [{ 'input.a': 1n }, 'input.a: *'],
]);

// The harness ID and the expected revision come together or not at all: both for an existing
// harness, neither for a new one.
describeRecord(
  'HarnessSaveRequest',
  HarnessSaveRequest,
  { ...onMap, idempotency_key: 'k', title: 'Review', definition },
  [
    [{ harness_id: id, expected_revision: 1, 'definition.harness': { output_mode: 'inline' } }],
    [{ harness_id: id }, 'Existing harness requires its current revision'],
    [{ expected_revision: 1 }, 'Existing harness requires its current revision'],
    [{ 'definition.nodes': [] }, 'definition.nodes: *'],
    [{ 'definition.nodes.32': node }, 'definition.nodes: *'],
    [{ 'definition.edges.256': edge }, 'definition.edges: *'],
    [{ 'definition.context.linked_contexts': [home] }, 'definition.context.linked_contexts.0: *'],
  ],
);

const manifest = { ...onMap, ...definition, id, revision: 2 };
const receipt = { version: 2, harness_id: id, version_id: id, revision: 2, title: 'Review', replayed: false };
// The receipt repeats the ID and revision of its manifest, and both must agree. Changing either on
// the receipt alone leaves the manifest at the old value and gives the mismatch.
describeRecord('HarnessReceipt', HarnessReceipt, { ...receipt, manifest, definition_sha256: digest }, [
  [{ revision: 1 }, 'Harness receipt identity mismatch'],
  [{ harness_id: otherId }, 'Harness receipt identity mismatch'],
]);

/**
 * Distinct IDs are needed to reach the limit on the count, since repeats would be refused first
 * with the same message.
 */
const ids = (count: number) => Array.from({ length: count }, () => crypto.randomUUID());
const assignment = { task: 'Do', target_agent_installation_id: id };
// The limit of 32 counts all lists together: 1 thought, 30 resources and 1 tool make 32, and a
// further resource makes 33. Distinctness also spans the lists, as a document with the thought's
// ID is refused. Assignments are compared after trimming and whatever the order of their members,
// so " Do " repeats "Do". Action inputs with the same members in another order still count as two.
describeRecord('HarnessSelection', HarnessSelection, { version: 2, thought_ids: [id] }, [
  [{ thought_ids: undefined }, BAD_SELECTION],
  [{ thought_ids: [id, id] }, BAD_SELECTION],
  [{ document_ids: [id] }, BAD_SELECTION],
  [{ resource_ids: ids(30), tool_ids: ['vextal.thought.plan'] }],
  [{ resource_ids: ids(31), tool_ids: ['vextal.thought.plan'] }, BAD_SELECTION],
  [{ memory_queries: [{ query: 'a' }, { query: 'b' }] }, 'memory_queries: *'],
  [{ assignments: [assignment, { target_agent_installation_id: id, task: ' Do ' }] }, BAD_SELECTION],
  [{ actions: [call({ a: 1, b: 2 }), call({ b: 2, a: 1 })] }],
  [{ actions: [call({ a: deeplyNested(10_000) })] }, `actions.0: ${TOO_LARGE}`],
  [{ actions: [call({ a: 1n })] }, 'actions.0.input.a: *'],
]);

describeRecord('HarnessListQuery', HarnessListQuery, { after: id, limit: 50 }, [
  [{ limit: '0' }, 'limit: *'],
  [{ limit: 'many' }, 'limit: *'],
  [{ limit: true }, 'limit: *'],
]);

// Query strings carry text, so "5" must become the number 5. Without a limit the page size is 20.
test('reads the limit of a list from a query string', () => {
  expect([{ limit: '5' }, {}].map((query) => HarnessListQuery.parse(query).limit)).toEqual([5, 20]);
});

describeRecord('HarnessListPage', HarnessListPage, {
  version: 2,
  items: [{ id, title: 'a', current_revision: 1 }],
  next: null,
});
// Revisions of a harness count from 1.
describeRecord('HarnessRevisionRef', HarnessRevisionRef, { version: 2, revision: 1 }, [
  [{ revision: 0 }, 'revision: *'],
]);

const ref = { id: 'vextal.text', revision: '1', content_hash: digest };
const ports = { inputs: { text: { schema: ref, required: true } }, outputs: { text: ref } };
// Port names are refused when they hold a capital. The model role and the action may be left out,
// as the base record does. The artifact accepts no unknown member, and its version depends on its
// kind: a markdown artifact of version 2 is refused.
describeRecord('NodeContract', NodeContract, { receipt_id: id, manifest_hash: digest, artifact, ...ports }, [
  [{ model_role: ref, action: { adapter: ref, operation: 'issue:create' } }],
  [{ 'outputs.Text': ref }, 'outputs.Text: *'],
  [{ 'artifact.content_hash': undefined }, 'artifact.content_hash: *'],
  [{ 'artifact.kind': 'markdown', 'artifact.version': 2 }, 'artifact.version: *'],
  [{ 'artifact.more': 1 }, 'artifact: *'],
]);

/**
 * A stage that has not been attempted: its input, hash and lease are null, but the members are
 * still present.
 */
const stage = {
  id: 's',
  status: 'pending',
  attempt: 0,
  input: null,
  input_sha256: null,
  lease_id: null,
  lease_expires_at: '2026-01-05T09:00:00Z',
  receipt: { version: 2, id, kind: 'output', data: {} },
  failure: null,
};
// A run may hold 96 stages. The lease expiry has a stricter format than other times, since the
// example time that guidance records accept is refused here. Deeply nested input passes, unlike in
// an action call, so the size limit does not apply when a status is read back.
describeRecord('HarnessRunStatus', HarnessRunStatus, { version: 2, status: 'running', stages: times(96, stage) }, [
  [{ status: 'pending' }, 'status: *'],
  [{ 'stages.96': stage }, 'stages: *'],
  [{ 'stages.0.lease_expires_at': time }, 'stages.0.lease_expires_at: *'],
  [{ 'stages.0.input': { a: deeplyNested(10_000) } }],
]);

describeRecord('HarnessRunStart', HarnessRunStart, {
  version: 2,
  root_thought_id: id,
  revision: 1,
  idempotency_key: 'k',
});

// Cancelling accepts an expected revision of 0, but resuming does not. Approval names the stage
// and the hash of its input, and a rejection without that hash is refused, so a decision is tied
// to the input it was made on.
describeRecord('HarnessRunAction', HarnessRunAction, { version: 2, action: 'cancel', expected_revision: 0 }, [
  [{ action: 'resume' }, 'expected_revision: *'],
  [{ action: 'approve', expected_revision: 1, stage_id: 's', input_sha256: digest }],
  [{ action: 'reject', expected_revision: 1, stage_id: 's' }, 'input_sha256: *'],
]);
