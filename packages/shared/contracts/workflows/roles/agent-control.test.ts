/*
 * These tests fix the bounds of the records that a paired device and this one exchange: control
 * requests and their answers, task reads, role setup and chat pages. Most start from one valid
 * record and lay changes over it, keyed by path; a change paired with an issue must be refused
 * there, and a change alone must be accepted. A "*" stands where the wording of the issue doesn't
 * matter. Many values sit right at a limit or one past it, so a changed bound in a schema shows up
 * here.
 */
import { expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../testing/cases.ts';
import { issuesOf } from '../../testing/issues.ts';
import { digest, id, letters, offsetTime, times, utcTime } from '../testing/records.ts';
import { AgentControlRequest, AgentControlResult } from './agent-control.ts';
import { RoleReview, WorkflowSetupAction } from './role-setup.ts';
import { WorkflowChatPage } from './task-conversation.ts';
import { TaskReadArtifactChunk, TaskReadIndex, TaskReadRequest, TaskReadResultChunk } from './task-reads.ts';

/**
 * The envelope shared by the request tests. Its expiresAt of 1 is the smallest that the schema
 * takes, as the case with 0 shows further down.
 */
const request = (action: string, input: object) => ({
  kind: 'agent_control',
  version: 1,
  id,
  expiresAt: 1,
  action,
  input,
});

// One valid input for each action of AgentControlRequest, so a new action needs a row here too.
// Some values sit at their cap, such as 3 concurrent runs and an "after" of 2,000,000.
test.each(
  Object.entries({
    read: { part: 'index', runId: id },
    workflow_setup: { action: 'inspect', id, actionHash: digest },
    workflow_native_recipient: { action: 'list' },
    workflow_chat: { approvalId: id, handoffId: id },
    workflow_status: {},
    workflow_disable: { approvalId: id },
    workflow_retry: { approvalId: id },
    catalog: {},
    models: { provider: 'claude-code' },
    prepare: { agent: { id, name: 'A', paused: false, maxConcurrentRuns: 3 } },
    save: { reviewId: id },
    start: { agentId: id, task: 'Go' },
    status: { runId: id, after: 2_000_000 },
    history: { agentId: id },
    stop: { runId: id },
    approve: { runId: id, approvalId: id, turnId: 't', decision: 'deny' },
  }),
)('the action %s takes its input and no other key', (action, input) => {
  expect(AgentControlRequest.parse(request(action, input))).toEqual(request(action, input));
  // The whole list of issues is compared, so the stray key must be the only complaint and must be
  // reported at "input", even where the input is itself a choice between several shapes.
  expect(issuesOf(AgentControlRequest, request(action, { ...input, cwd: '/' }))).toEqual([
    'input: Unrecognized key: "cwd"',
  ]);
});

// The task is trimmed before it is measured: 30,000 letters between two spaces pass, 30,001
// letters fail, and a task of blanks alone counts as empty. The last case is an effort without a
// model.
describeRecord('AgentControlRequest', AgentControlRequest, request('start', { agentId: id, task: 'Go' }), [
  [{ more: 1 }, '*'],
  [{ action: 'remove' }, 'action: *'],
  [{ expiresAt: 0 }, 'expiresAt: *'],
  [{ 'input.task': ' \n' }, 'input.task: *'],
  [{ 'input.task': ` ${letters(30_000)} `, 'input.reasoningEffortOverride': null, project: id }],
  [{ 'input.task': letters(30_001) }, 'input.task: *'],
  [{ 'input.cliOverride': { effort: 'high' } }, 'input.cliOverride: *'],
]);

// The result is taken as unknown and not walked through, so even 10,000 levels of nesting must
// pass.
describeRecord(
  'AgentControlResult',
  AgentControlResult,
  { kind: 'agent_control_result', version: 1, requestId: id, ok: true, observedAt: 1.5 },
  [[{ result: deeplyNested(10_000) }], [{ error: letters(601) }, 'error: *']],
);

// The index and "after" cases go one past their caps of 1023 and 2,000,000. An artifact name is
// lower case and starts with a letter or digit, which rules out "Notes.md" and "..".
describeRecord('TaskReadRequest', TaskReadRequest, { part: 'result', runId: id, index: 1023 }, [
  [{ index: 1024 }, 'index: *'],
  [{ after: 2_000_001 }, 'after: *'],
  [{ part: 'artifact', index: undefined, name: 'notes_1.md', offset: 0 }],
  [{ part: 'artifact', index: undefined, name: 'Notes.md' }, 'name: *'],
  [{ part: 'artifact', index: undefined, name: '..' }, 'name: *'],
]);

// The index is an open record, so unknown keys pass at both levels. A flag is either true or left
// out, hence the refusal of false.
describeRecord(
  'TaskReadIndex',
  TaskReadIndex,
  {
    id,
    part: 'index',
    resultsTotal: 1,
    results: [{ index: 0, status: 'limited', chars: 0, sha256: digest }],
    artifacts: [{ name: 'a', label: 'A', mediaType: 'text/plain', bytes: 0, sha256: digest, truncated: true }],
  },
  [[{ more: 1, 'results.0.more': 1 }], [{ 'results.0.tooLarge': false }, 'results.0.tooLarge: *']],
);

// The light bulb takes two UTF-16 units, so with 23,999 letters it makes 24,001, one over the
// limit, although a reader would count 24,000 characters.
describeRecord(
  'TaskReadResultChunk',
  TaskReadResultChunk,
  {
    id,
    part: 'result',
    index: 0,
    status: 'completed',
    text: letters(24_000),
    after: 0,
    next: 24_000,
    total: 24_001,
    sha256: digest,
  },
  [[{ text: `${letters(23_999)}💡` }, 'text: *']],
);

// 48,000 bytes become exactly 64,000 base64 characters, the most allowed; one byte more makes
// 64,004. The last case uses the "-" and "_" of the URL variant of base64, which the pattern
// refuses.
describeRecord(
  'TaskReadArtifactChunk',
  TaskReadArtifactChunk,
  {
    id,
    part: 'artifact',
    name: 'a',
    mediaType: 'image/png',
    offset: 0,
    next: 48_000,
    total: 48_001,
    sha256: digest,
    data: Buffer.alloc(48_000).toString('base64'),
  },
  [
    [{ data: Buffer.alloc(48_001).toString('base64') }, 'data: *'],
    [{ data: 'a-_b' }, 'data: *'],
  ],
);

test('a role is prepared without command files unless it names some', () => {
  const action = { action: 'prepare', agentId: id, personaId: 'developer', personaRevision: 1 };
  expect(WorkflowSetupAction.parse(action)).toEqual({ ...action, commandFiles: [] });
});

// A review's expiry must be written in UTC, so a time with an offset fails here though other
// records take it. The model policy is closed, and its prices and cost limit may be zero but not
// negative.
describeRecord(
  'RoleReview',
  RoleReview,
  {
    id,
    actionHash: digest,
    expiresAt: utcTime,
    projectId: id,
    agentId: id,
    folder: '/a',
    agentName: 'A',
    personaName: 'B',
    personaId: 'b',
    personaRevision: 1,
    provider: 'endpoint',
    model: null,
    effort: null,
    memoryWrites: false,
    peer: { accountId: id, deviceId: id, publicKey: 'key', epoch: 0 },
    checks: [],
    modelPolicy: {
      kind: 'local',
      endpointId: id,
      destination: 'http://127.0.0.1',
      funding: 'personal',
      tools: 'supported',
      contextWindow: 1,
      inputUsdPerMillion: 0,
      outputUsdPerMillion: 0.5,
      maxOutputTokens: 1,
      budget: { maxTurns: 1, maxTokens: 1, maxCostUsd: 0 },
    },
  },
  [
    [{ expiresAt: offsetTime }, 'expiresAt: *'],
    [{ checks: [letters(201)] }, 'checks.0: *'],
    [{ 'modelPolicy.apiKey': 'secret' }, 'modelPolicy: *'],
    [{ 'modelPolicy.budget.maxCostUsd': -0.1 }, 'modelPolicy.budget.maxCostUsd: *'],
  ],
);

/**
 * The message stands at 100, the highest position, while the page below has the cursor 0: the
 * schema doesn't compare the two.
 */
const message = { id, body: 'Hello', author: 'human', source: 'paired', cursor: 100, createdAt: 1 };
const peerMessage = {
  id,
  cursor: 1,
  sender: { handoffId: id, nodeId: id, personaId: 'a', personaRevision: 1 },
  recipientId: id,
  body: 'Hello',
  createdAt: 1,
};

// A body has two limits, one in characters and one in bytes. 4000 times "é" is 8000 bytes and
// passes; with "€" as the last character it is still 4000 characters but 3999 × 2 + 3 = 8001
// bytes, and fails.
describeRecord(
  'WorkflowChatPage',
  WorkflowChatPage,
  {
    handoffId: id,
    flowId: id,
    peers: { sent: [peerMessage], received: [], sentCursor: 1, receivedCursor: 0, hasMore: false },
    messages: [message],
    cursor: 0,
    hasMore: false,
    authority: 'data_only',
  },
  [
    [{ 'messages.0.body': 'é'.repeat(4000) }],
    [{ 'messages.0.body': `${'é'.repeat(3999)}€` }, 'messages.0.body: Message is too large.'],
    [{ 'messages.0.body': letters(4001) }, 'messages.0.body: *'],
    [{ 'messages.0.source': 'agent' }, 'messages.0: *'],
    [{ 'messages.0.author': 'agent' }, 'messages.0: *'],
    [{ 'messages.0.author': 'agent', 'messages.0.source': 'agent' }],
    [{ messages: times(9, message) }, 'messages: *'],
    [{ 'peers.sent.0.cursor': 0 }, 'peers.sent.0.cursor: *'],
  ],
);
