/*
 * Runs two ways for a parent stage to hand work to a child on another device: under a grant given
 * in advance, and with each task and result reviewed on the phone. `family` sets up the two roles
 * and the parent's claim, and `granted` builds a policy and a grant on top and returns helpers
 * bound to that claim. The tests then follow a request from reservation through sealed input,
 * claim and completion to consumption, or cut it short. Each call of the helpers starts a new
 * scene, so no test depends on another.
 */
import { randomUUID } from 'node:crypto';
import { readNativeChildResult, sealNativeChildRequest } from '@tarrowind/core/devices/sealed/child-records.ts';
import { sortedKeyDigest } from '@tarrowind/core/workflows/digests.ts';
import type { GrantedChildAction } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { expect, test } from 'vitest';
import { GRANT_PARENT } from '../executors.ts';
import { inSeconds } from '../rules.ts';
import { bareRoles } from '../testing/bare-roles.ts';
import type { GrantOrder } from './grants.ts';

const allowed = async () => {};
/**
 * Only a 409 counts as the expected refusal; a call that succeeds or fails in another way fails
 * the test.
 */
const refuses = (call: Promise<unknown>) => expect(call).rejects.toMatchObject({ status: 409 });

async function family() {
  const scene = await bareRoles();
  // The two roles are added one after the other, as the second `await` starts only when the first
  // has finished.
  const [parent, child] = [await scene.addRole([GRANT_PARENT]), await scene.addRole()];
  return { ...scene, parent, child, ...(await parent.claimNew()) };
}

/** The child has published a policy for the parent, which has a grant on it. */
async function granted(order: GrantOrder) {
  const scene = await family();
  const { standIn, parent, child, claimed, projectId } = scene;
  const { executor_id, approval_id } = child.peer;
  const configuration = { executor_binding: { executor_id, approval_id } };
  const scope = { purpose: 'Review', max_task_bytes: 100, max_result_bytes: 2000 };
  const policy = {
    version: 1,
    id: randomUUID(),
    transport: 'paired_native',
    parent: parent.peer,
    recipient: child.peer,
    configuration_digest: sortedKeyDigest(configuration),
    task_scope: { ...scope, scope_hash: sortedKeyDigest(scope) },
    funding: 'external_unknown',
    expires_at: inSeconds(600),
  } as const;
  // The digest covers the whole policy, expiry included, so the policy must be complete before
  // this line and unchanged after it.
  const policy_digest = sortedKeyDigest(policy);
  const labels = { agent_label: 'Ada', device_label: 'Laptop', persona_label: 'Tester', runtime_label: 'codex' };
  const assignment = { request_id: policy.id, ...configuration };
  await child.client.nativeChildPolicies({ action: 'publish', policy, policy_digest, ...labels, assignment });
  const grant = await standIn.workflows.grantChildren(claimed.id, order);
  await parent.device.trust(child.peer.node_id, child.device.fingerprint);

  // Adds the parent's lease to each action, so the tests name only what is particular to it.
  const act = (action: object) =>
    parent.client.grantedNativeChildren(claimed.id, { lease_id: claimed.lease_id, ...action } as GrantedChildAction);
  // A call without an id makes a new request; passing an earlier id repeats that request.
  const request = (id: string = randomUUID()) =>
    act({ action: 'request', id, grant_id: grant.id, policy_id: policy.id, policy_digest, task_hash: policy_digest });
  // Takes a request to the point where the child has claimed it: reserve, seal the input for the
  // child's device, send it, claim.
  const dispatch = async () => {
    const row = (await request()).requests.at(-1)!;
    const ids = {
      projectId,
      runId: row.child_workflow_run_id!,
      handoffId: row.child_handoff_id!,
      stepId: row.child_step_id!,
    };
    // A reservation alone offers the child nothing; it can claim only after the sealed input has
    // arrived.
    expect(await child.client.inbox()).toEqual([]);
    const sealed = await parent.device.client.sealWorkflowInput(
      { ...ids, peer: child.device.identity },
      { task: 'Review' },
      allowed,
    );
    await act({ action: 'input', id: row.id, protected_input: sealed.native_envelope });
    return { id: row.id, childClaim: await child.client.claim(ids.handoffId, randomUUID()) };
  };
  return { ...scene, policy, grant, act, request, dispatch };
}

test('a granted child runs, talks to its parent alone, and is consumed against the budget', async () => {
  const budget = { delegation_budget: { turns: { ceiling: 10, per_child: 6 } } };
  const { parent, child, stage, policy, act, request, dispatch } = await granted(budget);
  await stage.join();
  const { id, childClaim } = await dispatch();

  expect(childClaim.native_grant_child).toMatchObject({
    policy,
    max_result_bytes: 2000,
    expires_at: policy.expires_at,
  });
  // Arrays must match in length too, so a third member would fail here. The limits come from the
  // policy's task scope: 100 bytes for the task, 2000 for the result.
  expect(await child.client.grantedChannel(childClaim.id, childClaim.lease_id)).toMatchObject({
    activeMemberIds: [childClaim.id, stage.handoffId],
    granted: { relations: [{ requestId: id, maxParentBytes: 100, maxChildBytes: 2000 }] },
  });
  // Repeating the id returns the one dispatched request and reserves no more turns.
  expect((await request(id)).requests).toMatchObject([{ status: 'dispatched' }]);
  // The first child holds 6 of the 10 turns, and another 6 would make 12, so a new request is
  // refused.
  await refuses(request());

  await child.client.complete(
    childClaim.id,
    childClaim.lease_id,
    await child.receipt(childClaim, 'Fine.', parent.device.identity),
  );
  const { source_result_hash } = (await act({ action: 'list' })).requests[0]!;
  // A well-formed digest of something else is refused, and the request stays open for the right
  // one on the next line.
  await refuses(act({ action: 'consume', id, source_result_hash: policy.configuration_digest }));
  await act({ action: 'consume', id, source_result_hash, usage: { turns: 2 } });
  // Consuming with 2 turns used frees the other 4. The new request then fits: 2 spent and 6
  // reserved make the 8 committed.
  expect(await request()).toMatchObject({
    grants: [{ children_reserved: 2, children_active: 1, delegation: { turns: { committed: 8 } } }],
    requests: [{ status: 'consumed' }, { status: 'reserved' }],
  });
});

// The first column is both title and switch: the test body compares these exact texts, so they
// must be changed together.
test.each([
  ['the parent stops all', 'cancelled'],
  ['the policy is withdrawn', 'cancelled'],
  ['the grant expires', 'expired_unconsumed'],
])('a granted child loses its lease when %s', async (cause, status) => {
  const { standIn, child, policy, grant, act, request, dispatch } = await granted({ max_concurrent: 1 });
  const { id, childClaim } = await dispatch();
  // The only place under `max_concurrent: 1` is taken by the running child.
  await refuses(request());
  // The parent cannot expire a request while its grant still holds.
  await refuses(act({ action: 'expire', id }));

  if (cause === 'the parent stops all') await act({ action: 'stop_all' });
  if (cause === 'the policy is withdrawn') await child.client.nativeChildPolicies({ action: 'revoke', id: policy.id });
  if (cause === 'the grant expires') {
    // Moves only the grant's expiry into the past; the policy still has its ten minutes. The
    // request is then closed by the parent's `expire`, the same action that was refused above.
    await standIn.update('childGrants', grant.id, { expires_at: inSeconds(-1) });
    await act({ action: 'expire', id });
  }
  expect((await act({ action: 'list' })).requests).toMatchObject([{ status }]);
  // The change reaches the child as well: its old lease can no longer be renewed.
  await refuses(child.client.renew(childClaim.id, childClaim.lease_id, randomUUID()));
});

test('a reviewed child’s task and result both pass through the phone', async () => {
  const { phone, parent, child, stage, claimed, projectId } = await family();
  const { id: parentHandoffId, lease_id } = claimed;
  const list = () => parent.client.nativeChildren(parentHandoffId, { action: 'list', lease_id });
  const { targets } = await list();
  expect(targets).toMatchObject([{ executor_id: child.peer.executor_id }]);
  const [id, target] = [randomUUID(), targets[0]!];
  // The same binding seals the task and later opens the result, so both belong to this one
  // request, target and phone.
  const binding = { projectId, parentRunId: stage.runId, parentHandoffId, requestId: id, target, peer: phone.identity };
  const crypto = await parent.device.client.workflowOptions(binding, allowed);
  const protected_request = await sealNativeChildRequest(crypto, binding, 'Count the otters');
  await parent.client.nativeChildren(parentHandoffId, { action: 'request', lease_id, id, target, protected_request });

  const asked = await stage.askedChild();
  // The phone can read the task, while the child's inbox stays empty until the approval.
  expect([asked.task, asked.approvalId, await child.client.inbox()]).toEqual([
    'Count the otters',
    child.role.approvalId,
    [],
  ]);
  const started = await asked.approve(child.role);
  const childClaim = await child.client.claim(started.stage.handoffId, randomUUID());
  expect(childClaim.native_child).toMatchObject({ requestId: id, parentHandoffId, agentId: child.peer.agent_id });
  await child.client.complete(childClaim.id, childClaim.lease_id, await child.receipt(childClaim, 'Seven'));
  // The result has to be relayed before the parent lists again, because the checks below read
  // `protected_result` from that row.
  await started.relay();

  const row = (await list()).requests[0]!;
  const { text, sourceResultHash } = await readNativeChildResult(crypto, binding, row.protected_result!);
  // The hash found inside the sealed result must equal the one in the row; it is also what
  // `consume` has to name.
  expect([text, row.status, row.child_result_hash]).toEqual(['Seven', 'relayed', sourceResultHash]);
  const consume = { action: 'consume', lease_id, id, source_result_hash: sourceResultHash } as const;
  expect((await parent.client.nativeChildren(parentHandoffId, consume)).requests).toMatchObject([
    { status: 'consumed' },
  ]);
});
