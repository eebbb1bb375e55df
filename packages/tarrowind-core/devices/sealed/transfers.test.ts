/*
 * Runs workflow and child messages between devices that exist only in memory and temporary stores,
 * with real libsodium boxes. Each test takes a new account, whose devices share one registry and
 * one clock that the test moves by hand, while each keeps its own store. So a test can let an
 * envelope expire, remove a device or make one forget its records, and then see whether a repeat
 * is answered, renewed or refused. The last test uses the replay store alone.
 */
import { randomUUID } from 'node:crypto';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { AgentStore } from '../../agent/store/agent-store.ts';
import { memoryVault } from '../../agent/testing/memory-vault.ts';
import {
  type ChildBinding,
  readNativeChildRequest,
  readNativeChildResult,
  resendNativeChildRequest,
  sealNativeChildRequest,
  sealNativeChildResult,
} from './child-records.ts';
import type { DeviceCryptoContext } from './crypto-context.ts';
import { sealEnvelope } from './envelope.ts';
import { createDeviceIdentity, type RegistryRecord } from './identity.ts';
import { ReplayClaimStore } from './replay-claims.ts';
import { loadSodium } from './sodium.ts';
import { readWorkflowResult, sealWorkflowInput } from './workflow-records.ts';

const sodium = await loadSodium();
const HOUR = 3_600_000;
const NOT_AUTHORIZED = 'Native workflow transport requires current paired-device authorization.';
const NOT_AVAILABLE = 'The encrypted native child message is no longer available.';
const newStore = () => new AgentStore(temporaryFolder(), memoryVault(), 'scope');

function account() {
  // The clock is an object so that a change to `now` reaches every device made here.
  const [accountId, records, clock] = [randomUUID(), new Map<string, RegistryRecord>(), { now: 1_000_000 }];
  const device = (): DeviceCryptoContext => {
    const identity = createDeviceIdentity(sodium, accountId, randomUUID());
    records.set(identity.deviceId, { ...identity, revoked: false });
    return {
      identity,
      sodium,
      persistence: newStore(),
      registry: { resolve: async (_, id) => records.get(id) },
      authorize: async () => {},
      now: () => clock.now,
    };
  };
  return { records, clock, a: device(), b: device(), c: device() };
}

const stage = { projectId: randomUUID(), runId: randomUUID(), handoffId: randomUUID(), stepId: 'build' };

test('a stage’s input is sealed once, and never again with other content or after its hour', async () => {
  const { a, b, clock, records } = account();
  const seal = (input: unknown, ids = {}) => sealWorkflowInput(a, { ...stage, ...ids, peer: b.identity }, input);
  // Sealing both at once, with the members in another order, must still give a single envelope.
  const [first, second] = await Promise.all([seal({ x: 1, y: 2 }), seal({ y: 2, x: 1 })]);
  expect(second).toEqual(first);
  await expect(seal({ x: 2 })).rejects.toThrow(NOT_AUTHORIZED);
  // The quotes of JSON bring these 29,999 characters to 30,001.
  await expect(seal('x'.repeat(29_999), { handoffId: randomUUID() })).rejects.toThrow(NOT_AUTHORIZED);
  // Exactly one hour on, the envelope already counts as expired.
  clock.now += HOUR;
  await expect(seal({ x: 1, y: 2 })).rejects.toThrow(NOT_AUTHORIZED);
  // The new handoff id leaves no earlier record that could cause the refusal, only the missing
  // peer.
  records.delete(b.identity.deviceId);
  await expect(seal(1, { handoffId: randomUUID() })).rejects.toThrow(NOT_AUTHORIZED);
});

test('a stage’s result is taken once, only as bound and within its limits, and can be read again for good', async () => {
  const { a, b, clock } = account();
  const execution = { status: 'completed', evidence: [], invocationIds: [], text: 'done' };
  // Sealed by hand, so that the payload can be wrong in ways under test. Each envelope has its own
  // message id, so none is refused for repeating another's.
  const sealed = (changes: object = {}) => {
    const { runId, ...ids } = stage;
    const payload = { kind: 'native_workflow_result', ...ids, execution, checks: [], evidence: [], ...changes };
    return sealEnvelope(
      sodium,
      b.identity,
      a.identity,
      { runId, messageId: randomUUID(), issuedAt: clock.now, expiresAt: clock.now + HOUR },
      payload,
    );
  };
  const read = (envelope: ReturnType<typeof sealed>) => readWorkflowResult(a, { ...stage, peer: b.identity }, envelope);
  const item = { id: randomUUID(), kind: 'tool', value: null };
  // Another stage, too many checks, and two pieces of evidence with one id.
  for (const changes of [{ stepId: 'other' }, { checks: Array(33).fill({}) }, { evidence: [item, item] }])
    await expect(read(sealed(changes))).rejects.toThrow(NOT_AUTHORIZED);

  const envelope = sealed({ evidence: [item] });
  await read(envelope);
  await expect(read(sealed())).rejects.toThrow(NOT_AUTHORIZED);
  // The envelope ran out an hour ago, so this answer can come only from what the first read
  // stored.
  clock.now += 2 * HOUR;
  expect(await read(envelope)).toEqual({ execution, checks: [], evidence: [item] });
});

/**
 * The peer is left out because each side names the other. `more` is spread last, so it can replace
 * the kind and the epoch too.
 */
function childOn({ identity }: DeviceCryptoContext, more: object = {}): Omit<ChildBinding, 'peer'> {
  const target = {
    kind: 'paired_native' as const,
    node_id: identity.deviceId,
    node_epoch: 1,
    executor_id: randomUUID(),
    persona_id: 'developer',
    persona_revision: 1,
    ...more,
  };
  return {
    projectId: stage.projectId,
    parentRunId: stage.runId,
    parentHandoffId: stage.handoffId,
    requestId: randomUUID(),
    target,
  };
}

test('a child’s request is sealed anew once it has expired, with the same text; its result is not', async () => {
  const { a, b, c, clock } = account();
  const child = childOn(c);
  // One child as its two devices bind it: `a` uses the first and names `b`, `b` uses the second
  // and names `a`.
  const [toReviewer, toParent] = [
    { ...child, peer: b.identity },
    { ...child, peer: a.identity },
  ];
  // Nothing has been sealed under this id yet, so there is no text to send again.
  await expect(resendNativeChildRequest(a, toReviewer)).rejects.toThrow(NOT_AVAILABLE);
  const request = await sealNativeChildRequest(a, toReviewer, 'Draw it');
  await expect(sealNativeChildRequest(a, toReviewer, 'Paint it')).rejects.toThrow(NOT_AVAILABLE);
  // Within the hour, sending again gives the very same envelope and not a new one.
  expect([await resendNativeChildRequest(a, toReviewer), await readNativeChildRequest(b, toParent, request)]).toEqual([
    request,
    'Draw it',
  ]);
  const result = {
    agentId: randomUUID(),
    approvalId: randomUUID(),
    childHandoffId: randomUUID(),
    childRunId: randomUUID(),
    sourceResultHash: 'a'.repeat(64),
    text: 'Drawn',
  };
  expect(await readNativeChildResult(a, toReviewer, await sealNativeChildResult(b, toParent, result))).toEqual(result);

  clock.now += HOUR;
  // With an empty store `a` has forgotten its first text and seals another under the same id. It
  // is `b` that refuses it, by the text it kept.
  const changed = await sealNativeChildRequest({ ...a, persistence: newStore() }, toReviewer, 'Paint it');
  await expect(readNativeChildRequest(b, toParent, changed)).rejects.toThrow(NOT_AVAILABLE);
  expect(await readNativeChildRequest(b, toParent, await resendNativeChildRequest(a, toReviewer))).toBe('Draw it');
  // Unlike the request, an expired result is not sealed anew, even with the same content.
  await expect(sealNativeChildResult(b, toParent, result)).rejects.toThrow(NOT_AVAILABLE);
});

test('a child runs on a third device, or on its parent’s with another agent', async () => {
  const { a, b, c } = account();
  const agents = {
    kind: 'same_host_native',
    agent_id: randomUUID(),
    approval_id: randomUUID(),
    parent_agent_id: randomUUID(),
    parent_approval_id: randomUUID(),
  };
  const seal = (child: ReturnType<typeof childOn>) =>
    sealNativeChildRequest(a, { ...child, peer: b.identity }, 'Draw it');
  await seal(childOn(a, agents));
  // In turn: a paired child on the parent's device, one on the reviewer's, an epoch that the
  // registry does not have, a same-host child away from its parent, and a child with its parent's
  // own agent.
  for (const child of [
    childOn(a),
    childOn(b),
    childOn(c, { node_epoch: 2 }),
    childOn(c, agents),
    childOn(a, { ...agents, agent_id: agents.parent_agent_id }),
  ]) {
    await expect(seal(child)).rejects.toThrow(NOT_AVAILABLE);
  }
});

test('a key is claimed once, and a full store takes no other until one has expired', async () => {
  const claims = new ReplayClaimStore(newStore(), 'workflow', 2);
  // At 9 both `a` and `b` are still in date and fill the two places, so `c` is refused.
  expect(
    await Promise.all([
      claims.claim('a', 10, 0),
      claims.claim('a', 10, 0),
      claims.claim('b', 20, 0),
      claims.claim('c', 20, 9),
    ]),
  ).toEqual([true, false, true, false]);
  // The first claim would expire at the very moment it is made. For the second, `a` has run out at
  // 10 and left a place free.
  expect([await claims.claim('c', 10, 10), await claims.claim('c', 20, 10)]).toEqual([false, true]);
});
