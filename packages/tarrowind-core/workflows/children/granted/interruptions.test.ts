/*
 * Interrupts a delegation midway and checks both what the parent reports and what becomes of the
 * child. Most tests start a family, delegate a task that takes a while, wait until the child is at
 * work and only then expire, withdraw, disable or disturb something. Without that wait the
 * interruption could come before the child had started, and the test would prove nothing about
 * stopping it.
 */
import { expect, test } from 'vitest';
import { askRecipient, startFamily, startGranted, WAIT } from '../testing/family.ts';

const GRANTED_CHILDREN = '/workflow-handoffs/*/granted-native-children';

/**
 * Polls, because a task starts and stops some time after the call that causes it. It looks for the
 * child's agent with at least one active task, and fails if the wanted state is not reached in
 * time.
 */
function childIs({ handlers, cwd, child }: Awaited<ReturnType<typeof startFamily>>, atWork: boolean) {
  const isAtWork = async () => {
    const { agents } = await handlers['agent.local.list']({ cwd });
    return agents.some(({ id, activeTasks }) => id === child.role.agentId && activeTasks.length > 0);
  };
  return expect.poll(isAtWork, WAIT).toBe(atWork);
}

test('a child whose permission ends is stopped, and the parent’s answer says that it was not completed', async () => {
  const family = await startFamily();
  const { stage, grant } = await startGranted(family.parent, ['delegate: developer = wait: 600']);
  await childIs(family, true);
  // The expiry moves to the present, so the next observation finds the grant run out with no
  // result taken, and ends the child as expired.
  await family.standIn.update('childGrants', grant.id, { expires_at: new Date().toISOString() });
  const { text } = await stage.result(WAIT.timeout);
  const [child] = await family.standIn.read('grantedChildren');
  expect(text).toContain('developer (expired_unconsumed)');
  expect(text).toContain(
    `1 delegated child task did not return a result: the permission ended before the result was accepted. Not completed: ${child!.id}.`,
  );
  await childIs(family, false);
});

test('a stage that waits for its permission does not start on one that was withdrawn', async () => {
  const { standIn, parent, roleStatusWhen } = await startFamily();
  // So the computer sees the permission only once it is withdrawn.
  await standIn.fault({ path: GRANTED_CHILDREN, status: 429 });
  // The order matters: while the fault lasts the computer cannot list the grant, so the withdrawal
  // is in place before the first successful listing.
  const { grant } = await startGranted(parent, ['say: Started.']);
  await standIn.update('childGrants', grant.id, { revoked_at: new Date().toISOString() });
  await standIn.clearFaults();
  // Completion also ends the wait, so a stage that wrongly started fails at the assertion below
  // instead of running into the timeout.
  const { activity } = await roleStatusWhen(parent.role.approvalId, (status) =>
    ['needs_attention', 'completed'].includes(status.activity?.[0]?.phase ?? ''),
  );
  expect(activity).toMatchObject([{ phase: 'needs_attention' }]);
});

test('withdrawing the policy stops the child at work, and the parent goes on', async () => {
  const family = await startFamily();
  const { child, policyId } = family;
  const { stage } = await startGranted(family.parent, ['delegate: developer = wait: 600']);
  await childIs(family, true);
  // The recipient withdraws the policy here, while the parent's grant stays. The child therefore
  // ends as cancelled and not as expired.
  const state = await askRecipient(child, { action: 'revoke', approvalId: child.role.approvalId, id: policyId });
  expect(state).toMatchObject({ withdrawnIds: [policyId], policies: [{ enabled: false, available: false }] });
  expect((await stage.result(WAIT.timeout)).text).toContain(
    'developer (cancelled): The original child task was stopped.',
  );
  await childIs(family, false);
});

test('disabling the parent stops its children, here and at the service', async () => {
  const family = await startFamily();
  const { standIn, devices, cwd, parent } = family;
  await startGranted(parent, ['delegate: developer = wait: 600']);
  await childIs(family, true);
  await devices.workflowDisable({ cwd, approvalId: parent.role.approvalId });
  // The cancellation may reach the service after the call to disable has returned, so it is polled
  // for.
  await expect.poll(() => standIn.read('grantedChildren'), WAIT).toMatchObject([{ ended: 'cancelled' }]);
  await childIs(family, false);
});

test('a parent that waits for its child outlives lost replies and a busy service', async () => {
  const family = await startFamily();
  const { stage } = await startGranted(family.parent, ['delegate: developer = wait: 8'], {
    delegation_budget: { turns: { ceiling: 9, per_child: 5 } },
  });
  await childIs(family, true);
  // Set once the child is at work, so that the faults meet the parent's waiting and not the start.
  // Observing takes its steps again after such failures.
  await family.standIn.fault({ path: GRANTED_CHILDREN, status: 429, times: 1 });
  await family.standIn.fault({ path: GRANTED_CHILDREN, loseReply: true, times: 2 });
  expect((await stage.result(WAIT.timeout)).text).toContain('developer (consumed): Done.');
  // One child with one turn: the repeated calls neither started a second child nor counted its
  // usage twice.
  expect(await family.standIn.read('grantedChildren')).toMatchObject([{ usage: { turns: 1 } }]);
});
