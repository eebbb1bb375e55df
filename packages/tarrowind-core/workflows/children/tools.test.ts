/** The delegation tools against a service that the test steers, and that may lie. */
import { randomUUID } from 'node:crypto';
import type {
  Grant,
  GrantedChildAction,
  GrantedChildRequest,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { NativeChildRequest } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { digest, id, idOf, peer } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { ToolRefusal } from '../../agent/run-loop/tool.ts';
import { AgentStore } from '../../agent/store/agent-store.ts';
import { memoryVault } from '../../agent/testing/memory-vault.ts';
import { createDeviceIdentity, publicDeviceIdentity } from '../../devices/sealed/identity.ts';
import { loadSodium } from '../../devices/sealed/sodium.ts';
import { sendGrantedChildResult } from './granted/mailbox.ts';
import { grantedChildTools } from './granted/tools.ts';
import { nativeChildTools } from './reviewed/tools.ts';
import { grantFor } from './testing/grants.ts';

/**
 * Two failures end in this message: a repeated operation id with another task, and a granted
 * listing that no longer agrees with the request.
 */
const ATTENTION = 'The original automatic native child needs attention.';
const REVIEWED_REQUEST = {
  action: 'request',
  target: {
    kind: 'paired_native',
    node_id: idOf(8),
    node_epoch: 1,
    executor_id: id,
    persona_id: 'p',
    persona_revision: 1,
  },
  task: 'Do it',
};

/**
 * Builds one parent with both sets of delegation tools and the service behind them. A test steers
 * the next answer by changing `service` and `clock` in place. Assigning a new object to
 * `service.grant` would do nothing, because the closures hold `grant` itself.
 */
async function startParent(personas = ['writer']) {
  const sodium = await loadSodium();
  const [identity, phone, remote] = [id, idOf(7), idOf(8)].map((device) => createDeviceIdentity(sodium, id, device));
  const resolve = async (_: string, deviceId: string) => ({
    ...publicDeviceIdentity([identity, phone, remote].find((device) => device?.deviceId === deviceId)),
    revoked: false,
  });
  // `ahead` is how many milliseconds the parent's time runs before the real one. `step` is added
  // to it at each reviewed service call, so time can pass in the middle of one tool call.
  const clock = { ahead: 0, step: 0 };
  const crypto = {
    identity: identity!,
    sodium,
    persistence: new AgentStore(temporaryFolder(), memoryVault(), 'test'),
    registry: { resolve },
    now: () => Date.now() + clock.ahead,
  };
  const grant = grantFor(personas, {}, { ...peer, public_key: identity!.publicKey });
  const service = { grant, rows: [] as GrantedChildRequest[], reviewed: [] as NativeChildRequest[], lose: '' };
  const notices: object[] = [];
  const listing = { flow_id: id, project_id: id };
  // Runs after the state has changed, so a lost reply means that the service did act and the
  // parent cannot tell. `lose` is cleared before the throw, which lets the same action through the
  // next time.
  const answered = (action: string) => {
    if (service.lose !== action) return;
    service.lose = '';
    throw new Error('The reply was lost.');
  };
  const parent = {
    crypto,
    projectId: id,
    parentRunId: id,
    parentHandoffId: id,
    leaseId: id,
    signal: new AbortController().signal,
    patienceMs: 0,
    authorize: async () => {},
  };
  const reviewed = nativeChildTools({
    ...parent,
    reviewer: publicDeviceIdentity(phone),
    async request(action) {
      if (action.action === 'request') {
        const ids = {
          parent_handoff_id: id,
          parent_workflow_run_id: id,
          parent_node_id: id,
          reviewer_device_id: idOf(7),
        };
        // Replaces the list instead of adding to it, so at most one reviewed request exists at a
        // time.
        service.reviewed = [
          { ...action, ...ids, parent_node_epoch: 1, reviewer_device_epoch: 1, status: 'pending_review' } as never,
        ];
      }
      clock.ahead += clock.step;
      answered(action.action);
      return { ...listing, targets: [], requests: service.reviewed, admission: 'per_child_human_review' };
    },
  });
  // The granted tools are given the reviewed ones, and the `delegate` they return takes both kinds
  // of target, `granted_native` and `paired_native`.
  const [list, delegate] = grantedChildTools(reviewed, {
    ...parent,
    parentAgentId: id,
    parentApprovalId: id,
    onGuardNotice: (notice) => notices.push(notice),
    onExpiredUnconsumed() {},
    async request(action) {
      act(grant, service.rows, action);
      answered(action.action);
      const words = { admission: 'bounded_parent_native_grant', acceptance: 'parent_stage_unaccepted' } as const;
      // A copy, as a reply over a network would be. With the live objects, a later change by a
      // test would also reach answers that the tools had already received.
      return structuredClone({ ...listing, ...words, grants: [grant], requests: service.rows });
    },
  });
  const context = (operationId: string = randomUUID()) => ({ runId: id, operationId, signal: parent.signal });
  const call = async (input: Record<string, unknown>, operationId?: string) => {
    const checked = delegate.validate(input);
    if (!checked.success) throw new Error(checked.error);
    return (await delegate.execute(checked.data, context(operationId))) as { requestId: string; status: string };
  };
  const targetOf = (index: number) => {
    const { policy, policy_digest } = grant.review.targets[index]!;
    return { kind: 'granted_native', grant_id: id, policy_id: policy.id, policy_digest };
  };
  const observe = (requestId: string) => call({ action: 'observe', requestId });
  return {
    service,
    clock,
    notices,
    delegate,
    call,
    observe,
    list: () => list.execute({}, context()),
    ask: (index: number, task = 'Do it', operationId?: string) =>
      call({ action: 'request', target: targetOf(index), task }, operationId),
    /** The newest child answers, and the parent looks. */
    async finish(status = 'completed') {
      // Needs an `ask` that reached the service. A refused one adds no row, and the answer would
      // go to the child before it.
      const row = service.rows.at(-1)!;
      const ids = { projectId: id, handoffId: row.id, stepId: 'child' };
      const payload = {
        kind: 'native_workflow_result',
        ...ids,
        execution: { status, value: { text: 'Done' } },
        checks: [],
        evidence: [],
      };
      const sent = await sendGrantedChildResult(
        { ...crypto, authorize: parent.authorize },
        { ...ids, runId: row.id, claim: row.claim },
        payload,
      );
      // The row is `completed` whatever `status` says, because success or failure stands inside
      // the payload. So `finish('unable')` gives a completed row whose execution reads `unable`.
      Object.assign(row, { status: 'completed', source_result_hash: digest, local_result: Object.values(sent)[0] });
      return observe(row.id);
    },
  };
}

/**
 * The service's part in a granted request: `request` reserves a child, `input` dispatches it and
 * `consume` closes it. It checks no limit, stage order or repeated id, so a refusal must come from
 * the tools, and a request sent twice would show as two rows.
 */
function act(grant: Grant, rows: GrantedChildRequest[], action: GrantedChildAction): void {
  const row = rows.find((other) => 'id' in action && other.id === action.id);
  if (row && action.action === 'input') Object.assign(row, { input_ready: true, status: 'dispatched' });
  if (row && action.action === 'consume') row.status = 'consumed';
  if (action.action !== 'request') return;
  const { grant_id, policy_id, policy_digest, task_hash } = action;
  const { policy } = grant.review.targets.find((target) => target.policy.id === policy_id)!;
  const asked = { grant_id, policy_digest, task_hash, parent_handoff_id: id };
  const limits = { max_result_bytes: 32_000, expires_at: grant.expires_at };
  grant.children_reserved++;
  // `claim` shares its `policy` object with the grant, so an edit in place changes both. To make
  // the claim alone differ, a test has to give it a copy.
  rows.push({
    ...asked,
    id: action.id,
    policy_id,
    claim: { version: 1, ...asked, ...limits, request_id: action.id, parent_lease_id: id, policy },
    status: 'reserved',
    ...{ child_workflow_run_id: action.id, child_handoff_id: action.id, child_step_id: 'child', input_ready: false },
    ...{ source_result_hash: null, protected_result: null, local_result: null },
  });
}

test('wrong input is answered with how to do better', async () => {
  const { delegate } = await startParent();
  const target = { kind: 'granted_native', grant_id: id, policy_id: id, policy_digest: digest };
  const request = { action: 'request', target, task: 'Do it' };
  // `é` takes two bytes in UTF-8, so 4001 of them are 8002 bytes, too many although they are fewer
  // than 8000 characters. With 8001 the complaint is about characters, and it comes ahead of the
  // one about the empty target.
  const cases: [Record<string, unknown>, string][] = [
    [{ action: 'start' }, 'action must be'],
    [{ action: 'observe', requestId: '7' }, 'requestId must be'],
    [{ action: 'observe', requestId: id, task: 'x' }, 'An observe takes only'],
    [{ ...request, target: { policy_id: id, policy_digest: 'A' } }, 'malformed kind, grant_id, policy_digest. Copy'],
    [{ ...request, task: {} }, 'task must be a string'],
    [{ ...request, task: ' ' }, 'task must not be empty.'],
    [{ ...request, task: 'é'.repeat(4001) }, 'at most 8000 bytes'],
    [{ ...request, task: 'é'.repeat(8001), target: {} }, 'at most 8000 characters'],
    [{ ...request, requestId: id }, 'A request takes only'],
    [{ ...request, target: { kind: 'paired_native' } }, 'target must be one object'],
  ];
  for (const [input, error] of cases)
    expect(delegate.validate(input)).toMatchObject({ error: expect.stringContaining(error) });
  expect(delegate.validate({ ...request, target: { ...target, label: 'x' } })).toEqual({
    success: true,
    data: request,
  });
});

// When the reply is lost, the row is already reserved for `request` and already dispatched for
// `input`. Both cases must end with one row, so the repeat uses the operation id `call` again.
test.each(['request', 'input'])('a lost reply to "%s" never makes a second child', async (action) => {
  const { service, ask, observe, delegate, finish } = await startParent();
  service.lose = action;
  const { requestId, status } = await ask(0, 'Do it', 'call');
  expect([status, await delegate.pendingWork()]).toEqual(['unconfirmed', [requestId]]);
  const waiting = await observe(requestId);
  expect(delegate.isPendingObservation({ action: 'observe', requestId }, waiting)).toBe(true);
  expect(await ask(0, 'Do it', 'call')).toMatchObject({ requestId, status: 'dispatched' });
  await expect(ask(0, 'Do something else', 'call')).rejects.toThrow(ATTENTION);
  const done = { status: 'consumed', execution: { value: { text: 'Done' } } };
  expect([await finish(), await observe(requestId)]).toMatchObject([done, done]);
  expect([service.rows.length, await delegate.pendingWork()]).toEqual([1, []]);
});

test('an ordered grant takes one child at a time, holds the parent to its next stage, and stops at a failed one', async () => {
  // Index 0 is the engineering stage and index 1 the design stage, which comes first although its
  // persona is named second.
  const { ask, finish, list, delegate, observe } = await startParent(['developer', 'ux-designer']);
  const early = await ask(0, 'Build', 'early');
  // Started without waiting, so both compete for the one free place.
  const both = await Promise.all([ask(1, 'Draw'), ask(1, 'Sketch')]);
  expect([early, ...both].map(({ status }) => status)).toEqual(['refused', 'dispatched', 'refused']);
  await finish();
  // The refusal is kept under its operation id: `early` gets the same answer even now that
  // engineering is next. Starting that stage takes a new call.
  expect([await ask(0, 'Build', 'early'), await observe(early.requestId)]).toEqual([early, early]);
  expect(await delegate.pendingWork()).toEqual(['stage:engineering']);

  await ask(0, 'Build');
  await finish('unable');
  expect(await ask(0, 'Again')).toMatchObject({ message: expect.stringContaining('ended with status unable') });
  // After `unable` the grant takes no further child. A stage left pending would hold the parent
  // for something it cannot start.
  expect(await delegate.pendingWork()).toEqual([]);
  // Two children were reserved and three asks refused: `early`, `Sketch` and `Again`. The refused
  // ones are listed but use up none of the grant, so six tasks remain.
  expect(await list()).toMatchObject({
    grantedAgents: [
      { stage: 'design', eligible: false },
      { stage: 'engineering', limits: { tasksRemaining: 6 } },
    ],
    requests: [{ status: 'consumed' }, { executionStatus: 'unable' }, { guard: 'stage_order' }, {}, {}],
  });
});

test('the same task and the same answer, over and over, end the exchange', async () => {
  const { ask, finish, notices, service } = await startParent();
  let last: object = {};
  // The tasks differ just in their number and the answer is `Done` each time, which counts as
  // repetition. `finish` must wait for `ask`, because it answers the newest row.
  for (let round = 1; round <= 4; round++) last = await ask(0, `Try ${round}`).then(() => finish());
  expect(last).toMatchObject({ status: 'consumed', exchange: { status: 'stopped' } });
  expect(await ask(0, 'Something new')).toMatchObject({ status: 'refused', reason: 'peer_no_progress' });
  expect(notices).toMatchObject([{ kind: 'repeated_steps', count: 6 }]);
  expect(service.rows).toHaveLength(4);
});

test('a request beyond the grant’s children, or a look at an unknown one, leaves nothing pending', async () => {
  const { ask, observe, service, delegate } = await startParent();
  // `act` would still accept a child at this count, so the refusal is the tool's own. It is
  // thrown, whereas a refusal for stage order comes back as a result.
  service.grant.children_reserved = 8;
  await expect(ask(0)).rejects.toBeInstanceOf(ToolRefusal);
  await expect(observe(idOf(5))).rejects.toBeInstanceOf(ToolRefusal);
  expect(await delegate.pendingWork()).toEqual([]);
});

// Each case changes one thing after the child was accepted. The altered policy is the object that
// grant and claim share, so the two still agree while `policy_digest` stays as it was. The case of
// another recipient copies the policy first, so that the claim alone departs from the grant.
test.each<[string, (grant: Grant, row: GrantedChildRequest) => unknown]>([
  ['another lease', (grant) => (grant.review.parent.lease_id = idOf(5))],
  ['another key', (grant) => (grant.review.parent.peer = { ...grant.review.parent.peer, public_key: 'x' })],
  ['a revoked grant', (grant) => (grant.revoked_at = grant.created_at)],
  ['an altered policy', (grant) => (grant.review.targets[0]!.policy.recipient.node_id = idOf(8))],
  ['a claim for another recipient', (_, { claim }) => (claim.policy = { ...claim.policy, recipient: peer })],
  ['another task', (_, row) => (row.task_hash = digest)],
  ['a stale row', (_, row) => (row.status = 'stale')],
])('a listing with %s is not believed', async (_, alter) => {
  const { ask, observe, service } = await startParent();
  const { requestId } = await ask(0);
  alter(service.grant, service.rows[0]!);
  await expect(observe(requestId)).rejects.toThrow(ATTENTION);
});

test.each([
  ['of another stage', { parent_handoff_id: idOf(5) }],
  ['of another run', { parent_workflow_run_id: idOf(5) }],
  ['from another computer', { parent_node_id: idOf(5) }],
  ['from another pairing of this computer', { parent_node_epoch: 2 }],
  ['for another reviewing device', { reviewer_device_id: idOf(8) }],
  ['for another pairing of the reviewing device', { reviewer_device_epoch: 2 }],
])('a reviewed request %s is not believed', async (_, changes) => {
  const { call, list, service } = await startParent();
  const { requestId } = await call(REVIEWED_REQUEST);
  // The untouched row is accepted, so the refusal below is due to the one changed field.
  expect(await list()).toMatchObject({ requests: [{ requestId }] });
  Object.assign(service.reviewed[0]!, changes);
  await expect(list()).rejects.toThrow('The reviewed native child operation is stopped or requires reconciliation.');
});

test('a reviewed request keeps its id through a lost reply, and is sealed anew when the review takes over an hour', async () => {
  const { call, observe, service, clock, delegate } = await startParent();
  const ask = () => call(REVIEWED_REQUEST, 'call');
  const envelope = () => service.reviewed[0]!.protected_request;
  service.lose = 'request';
  const { requestId, status } = await ask();
  const first = envelope();
  expect([status, await ask(), envelope()]).toMatchObject(['unconfirmed', { requestId }, first]);

  // 3,700 seconds, 100 more than an hour, now pass at each reviewed service call. The first
  // envelope therefore expires during the look itself, and the task has to be sealed again under
  // the same request id.
  clock.step = 3_700_000;
  const waiting = await observe(requestId);
  expect(delegate.isPendingObservation({ action: 'observe', requestId }, waiting)).toBe(true);
  expect(envelope().issuedAt).toBeGreaterThanOrEqual(first.expiresAt);

  // A service that forgets the request does not end it: the parent still counts it as pending.
  service.reviewed = [];
  expect(await delegate.pendingWork()).toEqual([requestId]);
});
