/*
 * Checks the exchange of a task and its result between a parent and a child that share one
 * computer and its store. Sending returns a small marker with a hash, and reading needs that
 * marker together with the same binding of project, handoff, step, run and claim. Each refusal
 * gives the same message, so a test must break one rule at a time to show which one is at work.
 */
import { randomUUID } from 'node:crypto';
import { GrantedChildClaim } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { grantedClaim, peer, policy } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test } from 'vitest';
import { sortedKeyDigest } from '../../digests.ts';
import { oneHandoff } from '../../handoff/testing/one-handoff.ts';
import {
  readGrantedChildInput,
  readGrantedChildResult,
  sendGrantedChildInput,
  sendGrantedChildResult,
} from './mailbox.ts';

const REFUSED = 'The original protected native child delivery is unavailable or changed.';
const task = 'Review it';

/** Parent and child on one computer. */
async function mailbox() {
  const context = { ...(await oneHandoff()).options.crypto, authorize: async () => {} };
  const { deviceId: node_id, publicKey: public_key } = context.identity;
  // Both sides have the device's id and key, as they run on one computer, but separate agents,
  // approvals and executors.
  const side = () => ({
    ...peer,
    node_id,
    public_key,
    agent_id: randomUUID(),
    approval_id: randomUUID(),
    executor_id: randomUUID(),
  });
  const expires_at = new Date(Date.now() + 3_600_000).toISOString();
  // The policy and the claim expire at the same moment, one hour ahead, which is the latest that
  // the claim may last.
  const local = { ...policy, transport: 'protected_local', parent: side(), recipient: side(), expires_at };
  // The digest is taken over the finished policy, and the task hash fixes the one text that may be
  // sent under this claim.
  const claim = GrantedChildClaim.parse({
    ...grantedClaim,
    policy: local,
    policy_digest: sortedKeyDigest(local),
    task_hash: sha256Hex(task),
    max_result_bytes: 500,
    expires_at,
  });
  const ids = { projectId: randomUUID(), handoffId: randomUUID(), stepId: 'review' };
  const resultOf = (text: string) => ({
    kind: 'native_workflow_result',
    ...ids,
    execution: { text },
    checks: [],
    evidence: [],
  });
  return { context, binding: { ...ids, runId: randomUUID(), claim }, resultOf };
}

test('a task and its result pass through the store once, and only against their own markers', async () => {
  const { context, binding, resultOf } = await mailbox();
  const marker = { version: 1, request_id: binding.claim.request_id, task_hash: sha256Hex(task) };
  // Nothing has been sent yet, so even a correct marker finds no task.
  await expect(readGrantedChildInput(context, binding, marker)).rejects.toThrow(REFUSED);
  await expect(sendGrantedChildInput(context, binding, 'Another')).rejects.toThrow(REFUSED);
  expect(await sendGrantedChildInput(context, binding, task)).toEqual({ native_local_child: marker });
  // A read from another run is refused without using up the task: the proper read below still
  // succeeds.
  await expect(readGrantedChildInput(context, { ...binding, runId: randomUUID() }, marker)).rejects.toThrow(REFUSED);
  expect(await readGrantedChildInput(context, binding, marker)).toMatchObject({ input: { task } });

  // The text alone fills the 500 bytes, so the fields around it push the result over. The limit
  // applies to the whole record, not to the answer.
  await expect(sendGrantedChildResult(context, binding, resultOf('a'.repeat(500)))).rejects.toThrow(REFUSED);
  const local_result = {
    version: 1 as const,
    request_id: marker.request_id,
    result_hash: sortedKeyDigest(resultOf('Fine')),
  };
  expect(await sendGrantedChildResult(context, binding, resultOf('Fine'))).toEqual({
    native_local_result: local_result,
  });
  // The first result stands: a different one for the same request is refused, and the read at the
  // end still gets `Fine`.
  await expect(sendGrantedChildResult(context, binding, resultOf('Not fine'))).rejects.toThrow(REFUSED);
  // This marker is well formed but carries the hash of a result that was not stored.
  const forged = { ...local_result, result_hash: sortedKeyDigest(resultOf('Not fine')) };
  await expect(readGrantedChildResult(context, binding, { local_result: forged })).rejects.toThrow(REFUSED);
  expect(await readGrantedChildResult(context, binding, { local_result })).toMatchObject({
    execution: { text: 'Fine' },
  });
});

// Each case breaks one rule of a claim that is otherwise valid. The second lasts two hours against
// the policy's one, and the third leaves the claim at 500 bytes while its policy allows 499.
test.for<[string, (claim: GrantedChildClaim) => unknown]>([
  ['has expired', (claim) => (claim.expires_at = new Date(0).toISOString())],
  ['outlives its policy', (claim) => (claim.expires_at = new Date(Date.now() + 7_200_000).toISOString())],
  ['allows more than its policy', (claim) => (claim.policy.task_scope.max_result_bytes = 499)],
  ['names an earlier key of the recipient', (claim) => claim.policy.recipient.node_epoch++],
  ['makes an agent its own child', ({ policy }) => (policy.recipient.agent_id = policy.parent.agent_id)],
])('nothing is sent under a claim that %s', async ([, change]) => {
  const { context, binding } = await mailbox();
  change(binding.claim);
  // The digest is renewed after the change, or a changed policy would be refused for its digest
  // and the rule under test would not be reached.
  binding.claim.policy_digest = sortedKeyDigest(binding.claim.policy);
  await expect(sendGrantedChildInput(context, binding, task)).rejects.toThrow(REFUSED);
});
