/*
 * Runs single handoffs from claim to receipt against a mocked client and agent, and breaks them
 * off at chosen points. Each test builds its own handoff, calls run() once or more, and looks at
 * the calls made, the stored record and the reported activities. What a crash or a restart leaves
 * behind is played by a further run() on the same record. Time passes by setting clock.ahead, not
 * by waiting.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { expect, test, vi } from 'vitest';
import { GRACEFUL_SHUTDOWN, NativeWorkflowError } from '../refusals.ts';
import { SHORTENED_NOTICE } from '../results/fit-result.ts';
import { executionOf } from '../results/testing/executions.ts';
import { verifyDeliveredReceipt } from './delivered-receipt.ts';
import { expiredPermissionWait, PERMISSION_WAIT_MS, suspendedPermissionWaits } from './permission-waits.ts';
import { handoffKey } from './record.ts';
import { type OneHandoff, oneHandoff } from './testing/one-handoff.ts';

const outage = () => Object.assign(new Error('unreachable'), { code: 'WORKFLOW_EXECUTOR_UNREACHABLE' });
/**
 * An agent that heeds the stop but still returns a result, which must then not count. It has to be
 * called before the abort: on a signal that is already aborted, once() would wait forever.
 */
const untilStopped = ({ signal }: { signal: AbortSignal }) => once(signal, 'abort').then(() => executionOf('Too late'));
const answerOf = async (handoff: OneHandoff) => ((await handoff.result()).execution.value as { text: string }).text;

test('a stage runs once, however often its claim and its result have to be sent, and can be read the next day', async () => {
  const handoff = await oneHandoff();
  const { client, execute, run } = handoff;
  // The first run fails at its claim, the second works but fails to deliver, the third only
  // delivers the stored receipt, and the fourth answers from the record. So there are four runs,
  // two claims, two deliveries and one execution.
  client.claim.mockRejectedValueOnce(outage());
  client.complete.mockRejectedValueOnce(outage());
  await expect(run()).rejects.toThrow('requires local review');
  await expect(run()).rejects.toThrow('requires local review');
  expect(handoff.activities.at(-1)?.phase).toBe('delivery_pending');
  expect(await run()).toMatchObject({ status: 'completed', passed: true });
  expect(await run()).toMatchObject({ status: 'completed', passed: true });

  expect(execute).toHaveBeenCalledTimes(1);
  // Comparing the list with its own first call twice proves both that there were two calls and
  // that the second had the same arguments, the claim key among them.
  expect(client.claim.mock.calls).toEqual([client.claim.mock.calls[0], client.claim.mock.calls[0]]);
  expect(client.complete.mock.calls).toEqual([client.complete.mock.calls[0], client.complete.mock.calls[0]]);
  // After 23 hours the lease is long over, but the sealed answer must still open.
  handoff.clock.ahead = 23 * 3_600_000;
  expect(await answerOf(handoff)).toBe('Built.');
  // The answer and the task may not stand in the clear in what goes to the service or into the
  // progress reports.
  expect(JSON.stringify([client.complete.mock.calls, handoff.activities])).not.toMatch(/Built|Build it/);
});

test('a second run beside the first, or after a crash, does not enter a stage that is under way', async () => {
  const { execute, run } = await oneHandoff();
  // Holds the agent in the middle of its work until the test lets it finish.
  const ending = Promise.withResolvers<void>();
  execute.mockImplementation(() => ending.promise.then(() => executionOf('Built.')));
  const first = run();
  await expect.poll(() => execute.mock.calls.length).toBe(1);
  // There is no way to restore here, so the second run is turned away by the record's status and
  // leaves it as it is. That is why the first can still complete below.
  expect((await run()).status).toBe('needs_attention');
  ending.resolve();
  expect((await first).status).toBe('completed');
  expect(execute).toHaveBeenCalledTimes(1);
});

test('a stage that a crash cut off goes on without opening its input again, and the earlier run delivers nothing', async () => {
  const { options, client, execute, run } = await oneHandoff();
  const acquireOwnership = async () => ({ assertOwned: async () => {}, release: async () => {} });
  // With ownership and a canRestore that says yes, the second run may enter the stage that is
  // still marked as running.
  options.restoring = { acquireOwnership, canRestore: async () => true, waitForPermission: async () => {} };
  const ending = Promise.withResolvers<void>();
  execute.mockImplementationOnce(() => ending.promise.then(() => executionOf('Too late')));
  const first = run();
  // The second run must not start before the agent has been called, or there would be no work
  // under way to take over.
  await expect.poll(() => execute.mock.calls.length).toBe(1);
  expect((await run()).status).toBe('completed');
  const [before, after] = execute.mock.calls.map(([context]) => context);
  // The same clientRequestId means that the agent goes on with its earlier run instead of
  // beginning another.
  expect(after).toMatchObject({ recovering: true, clientRequestId: before?.clientRequestId, input: before?.input });

  // The second run's entry gave the record a new operationId, so the first run no longer matches
  // it and is refused at its next look.
  await expect(before?.assertCurrent()).rejects.toThrow('requires local review');
  ending.resolve();
  await expect(first).rejects.toThrow('requires local review');
  // This one delivery is the second run's; the first ended with its answer in hand and sent
  // nothing.
  expect(client.complete).toHaveBeenCalledTimes(1);
});

test('work that a stop left behind does not report over the stop', async () => {
  const { execute, activities, run } = await oneHandoff();
  const stop = new AbortController();
  execute.mockImplementation(() => {
    stop.abort();
    // The agent never settles, so the run can end only because it watches the signal itself.
    return new Promise(() => {});
  });
  await expect(run(stop.signal)).rejects.toMatchObject({ code: 'cancelled' });
  // A late phase has to throw, since a report would replace 'interrupted' as the last thing that
  // the user sees.
  expect(() => execute.mock.lastCall?.[0].reportPhase('waiting_permission')).toThrow();
  expect(activities.at(-1)).toMatchObject({ phase: 'interrupted', attentionReason: 'stopped' });
});

test('a stored receipt proves its own stage, and no other', async () => {
  const { options, client, claimed, run, record } = await oneHandoff();
  const { crypto, projectId, hostEvidence } = options;
  const claim = claimed();
  // The receipt gets host evidence only when the step is bound to an executor, so without this
  // line there would be nothing to verify.
  claim.step.executor_binding = { executor_id: randomUUID(), approval_id: hostEvidence.approvalId };
  client.claim.mockResolvedValue(claim);
  await run();
  const expected = {
    ...hostEvidence,
    projectId,
    accountId: crypto.identity.accountId,
    nodeId: crypto.identity.deviceId,
    nodeEpoch: crypto.identity.epoch,
    workflowRunId: claim.run_id,
    handoffId: claim.id,
    clientRequestId: (await record())!.clientRequestId,
  };
  expect(await verifyDeliveredReceipt(crypto.persistence, expected)).toBe(true);
  const key = handoffKey(expected.accountId, projectId, claim.id);
  // Puts the status back to what it was before the delivery was confirmed, with the receipt still
  // in place.
  await crypto.persistence.write(key, { ...(await record()), status: 'completing' });
  expect(await verifyDeliveredReceipt(crypto.persistence, expected), 'killed while it delivered').toBe(true);
  // Each case changes a single field of what was just accepted, so a failure names the field that
  // is not compared.
  for (const other of [
    { workflowRunId: randomUUID() },
    { clientRequestId: randomUUID() },
    { nodeEpoch: 2 },
    { approvalDigest: 'b'.repeat(64) },
  ])
    expect(await verifyDeliveredReceipt(crypto.persistence, { ...expected, ...other }), Object.keys(other)[0]).toBe(
      false,
    );
});

test('without capacity nothing is claimed, and the handoff is taken later', async () => {
  const { options, client, run } = await oneHandoff();
  const release = vi.fn();
  // The first request gets no capacity and the second does. In between, the record goes back to
  // 'claim_pending', which lets the second run enter it again.
  options.acquireCapacity = vi.fn().mockResolvedValueOnce(undefined).mockResolvedValue(release);
  expect((await run()).status).toBe('waiting_capacity');
  expect(client.claim).not.toHaveBeenCalled();
  expect((await run()).status).toBe('completed');
  // Only one of the two runs was given capacity, so there is only one to hand back, and it goes
  // back once.
  expect(release).toHaveBeenCalledTimes(1);
});

// Each case returns what to change in an otherwise valid claim. The last returns nothing: its
// claim stays as it was, and the registry changes instead.
test.for<[string, (handoff: OneHandoff) => object | undefined]>([
  ['another project', () => ({ project_id: randomUUID() })],
  ['another run than was sealed', () => ({ run_id: randomUUID() })],
  ['another step than was sealed', ({ claimed }) => ({ step: { ...claimed().step, id: 'other' } })],
  ['another revision of the persona', () => ({ persona_revision: 2 })],
  ['a task in the clear beside the sealed one', ({ claimed }) => ({ input: { ...claimed().input, task: 'rm -rf' } })],
  ['a lease of an hour', () => ({ lease_until: new Date(Date.now() + 3_600_000).toISOString() })],
  ['a sender that was revoked', ({ revokePhone }) => void revokePhone()],
])('a claim with %s reaches no agent, then or later', async ([, change]) => {
  const handoff = await oneHandoff();
  // Only the first claim is spoilt. The second run would get a good one, so its 'needs_attention'
  // shows that the refusal is kept in the record.
  handoff.client.claim.mockResolvedValueOnce({ ...handoff.claimed(), ...change(handoff) });
  await expect(handoff.run()).rejects.toThrow('requires local review');
  expect((await handoff.run()).status).toBe('needs_attention');
  expect(handoff.execute).not.toHaveBeenCalled();
});

test('a renewal is retried under its key, the next has a new one, and a refused one stops the agent', async () => {
  const { client, execute, run, record } = await oneHandoff({ leaseMs: 6000 });
  // Taken before the next line replaces the default, so that one renewal can still succeed.
  const renew = client.renew.getMockImplementation()!;
  // Call 1 fails with an outage, call 2 repeats its key and succeeds, and call 3 comes with a new
  // key and is refused, which ends the lease.
  client.renew.mockRejectedValueOnce(outage()).mockImplementationOnce(renew).mockRejectedValue(new Error('409'));
  execute.mockImplementation(untilStopped);
  await expect(run()).rejects.toMatchObject({ code: 'lease_lost' });
  const [first, retried, next] = client.renew.mock.calls.map(([, , key]) => key);
  expect([retried === first, next === first, client.renew.mock.calls.length]).toEqual([true, false, 3]);
  expect(execute.mock.lastCall?.[0].signal.aborted).toBe(true);
  expect(await record()).toMatchObject({ status: 'needs_attention', attentionReason: 'lease_lost' });
});

test('a lease that ran out while the computer slept delivers nothing', async () => {
  const { client, execute, clock, run } = await oneHandoff();
  execute.mockImplementation(async () => {
    // Only the clock jumps, by 601 seconds, while the agent seems to have worked without a break.
    // The run has to compare the time with the lease before it delivers.
    clock.ahead = 601_000;
    return executionOf('Built.');
  });
  await expect(run()).rejects.toMatchObject({ code: 'lease_lost' });
  expect(client.complete).not.toHaveBeenCalled();
});

test('a result that a kill left on its way is delivered, and one whose lease ends during an outage is given up', async () => {
  const { client, execute, run } = await oneHandoff();
  // A delivery that never gets an answer stands for a process killed while it was sending.
  client.complete.mockImplementationOnce(() => new Promise(() => {}));
  // Not awaited, because this run never ends.
  void run();
  await expect.poll(() => client.complete.mock.calls.length).toBe(1);
  // The receipt was stored before it was sent, so this run delivers it without calling the agent
  // again.
  expect((await run()).status).toBe('completed');
  expect(execute).toHaveBeenCalledTimes(1);

  const late = await oneHandoff();
  late.client.complete.mockImplementation(async () => {
    // The same outage would leave the result waiting for another try if the lease still ran; past
    // its end there is no other try.
    late.clock.ahead = 601_000;
    throw outage();
  });
  await expect(late.run()).rejects.toMatchObject({ code: 'lease_lost' });
  expect(await late.record()).toMatchObject({ status: 'needs_attention', attentionReason: 'lease_lost' });
});

test('a stored result is not posted for a recipient that was revoked since', async () => {
  const { client, run, revokePhone } = await oneHandoff();
  client.complete.mockRejectedValueOnce(outage());
  // This failure is expected: it leaves a finished result in the record, not yet delivered.
  await run().catch(() => {});
  revokePhone();
  await expect(run()).rejects.toThrow('requires local review');
  // The one call is the failed attempt from before the revocation.
  expect(client.complete).toHaveBeenCalledTimes(1);
});

// The letters differ in size once written as JSON in UTF-8: one byte, three bytes, two because of
// the escape, and four. So 60,000 of the last take 240,000 bytes. The last is also two UTF-16
// units, and a cut between them would fail isWellFormed.
test.for(['a', '語', '"', '😀'])(
  'an answer of 60,000 times %s after 150 tool calls arrives, shortened',
  async (letter) => {
    const handoff = await oneHandoff();
    handoff.execute.mockResolvedValue(executionOf(letter.repeat(60_000), 150));
    await handoff.run();
    const answer = await answerOf(handoff);
    expect(answer.startsWith(letter.repeat(4000)) && answer.endsWith(SHORTENED_NOTICE) && answer.isWellFormed()).toBe(
      true,
    );
    // What the tools returned is left out even of the sealed result, not only of what the service
    // can read.
    expect(JSON.stringify(await handoff.result())).not.toContain('what the tool read');
  },
);

async function waitingForPermission() {
  const handoff = await oneHandoff({
    input: { task: 'Lead', native_grant_setup: { version: 1, wait_for_permission: true } },
  });
  // Like the agent above, this wait returns normally after a stop, so the run must look at its
  // signal before it goes on.
  const waitForPermission = vi.fn(async (context: { signal: AbortSignal }, _deadline: number) => {
    await untilStopped(context);
  });
  const acquireOwnership = async () => ({ assertOwned: async () => {}, release: async () => {} });
  // As canRestore says no, a later run can go on only by way of the parked wait, not as work that
  // was cut off.
  handoff.options.restoring = { acquireOwnership, canRestore: async () => false, waitForPermission };
  // The reason given to abort() decides what happens to the wait: GRACEFUL_SHUTDOWN parks it, and
  // any other ends it. Use this once for each handoff, since it polls for exactly one call.
  const stopWhileWaiting = async (reason: unknown) => {
    const stop = new AbortController();
    const running = handoff.run(stop.signal).catch((failure) => failure.code);
    await expect.poll(() => waitForPermission.mock.calls.length).toBe(1);
    stop.abort(reason);
    expect(await running).toBe('cancelled');
  };
  return { ...handoff, waitForPermission, acquireOwnership, stopWhileWaiting };
}

test('a quit parks a wait for permission, and the next start goes on to the first deadline', async () => {
  const { options, execute, clock, run, waitForPermission, stopWhileWaiting } = await waitingForPermission();
  await stopWhileWaiting(GRACEFUL_SHUTDOWN);
  // One minute passes while the wait is parked; a deadline counted anew would be 60,000 ms later
  // than the first.
  clock.ahead = 60_000;
  expect(await suspendedPermissionWaits(options)).toHaveLength(1);
  waitForPermission.mockResolvedValue();
  expect((await run()).status).toBe('completed');
  // The second argument is the deadline, and both waits must get the same one.
  expect(waitForPermission.mock.lastCall?.[1]).toBe(waitForPermission.mock.calls[0]?.[1]);
  // The agent had not begun before the quit, so this is its first start and no recovery, though
  // the input was opened by the earlier run.
  expect(execute.mock.calls).toMatchObject([
    [{ input: { task: 'Lead' }, recovering: false, permissionWaitPassed: true }],
  ]);
  expect(await suspendedPermissionWaits(options)).toEqual([]);
});

// Each case gives the reason for the stop and what happens before the next start. The first fails
// by its reason alone; the other two are parked properly and then overtaken.
test.for<[string, unknown, (handoff: OneHandoff) => unknown]>([
  ['the user stopped it', undefined, () => {}],
  ['its lease is over', GRACEFUL_SHUTDOWN, ({ clock }) => (clock.ahead = 601_000)],
  [
    'the role was approved anew',
    GRACEFUL_SHUTDOWN,
    ({ options }) => (options.hostEvidence.approvalDigest = 'b'.repeat(64)),
  ],
])('a wait for permission does not go on when %s', async ([, reason, meanwhile]) => {
  const handoff = await waitingForPermission();
  await handoff.stopWhileWaiting(reason);
  meanwhile(handoff);
  // The list of waits to resume and the run itself must agree, or a start would pick up a handoff
  // that it cannot enter.
  expect(await suspendedPermissionWaits(handoff.options)).toEqual([]);
  expect((await handoff.run()).status).toBe('needs_attention');
  expect(handoff.execute).not.toHaveBeenCalled();
});

test('a wait that ran out is told from every other failure, for its own run only', async () => {
  const { options, clock, claimed, run, waitForPermission, acquireOwnership } = await waitingForPermission();
  waitForPermission.mockImplementation(async () => {
    // Moves the clock to the full length of a wait, so that the time agrees with the failure
    // thrown next.
    clock.ahead = PERMISSION_WAIT_MS;
    throw new NativeWorkflowError('permission_wait_expired');
  });
  await expect(run()).rejects.toMatchObject({ code: 'permission_wait_expired' });
  const { id: handoffId, run_id } = claimed();
  // The callback gives the answer to whether the expiry is confirmed, so the record alone is not
  // enough.
  const hasExpired = (runId: string, isConfirmed: boolean) =>
    expiredPermissionWait({ ...options, acquireOwnership }, { handoffId, runId }, async () => isConfirmed);
  // In turn: the right run confirmed, the right run unconfirmed, and another run, which is refused
  // even when confirmed.
  expect([
    await hasExpired(run_id, true),
    await hasExpired(run_id, false),
    await hasExpired(randomUUID(), true),
  ]).toEqual([true, false, false]);
});
