/*
 * Interrupts the stages of a role in many ways and checks what becomes of the result, the agent's
 * process and the role. Every test starts its own workflows, approves a role, starts a stage from
 * the phone and then breaks something: the service, the app, the lease or the workflow itself.
 * Most wait until the agent or model is at work first, since an earlier interruption would test
 * something else. Faults have to be in place before the request they are meant for. The outcome is
 * read from the role's status, the requests that the service saw and the number of agent
 * processes.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { expectGone } from '../../agent/cli/sessions/testing/drive-session.ts';
import { SavedStages } from '../../agent/service/workflow/saved-stages.ts';
import { spawnEngine } from '../../agent/testing/spawn-engine.ts';
import type { FolderStatus } from '../../devices/device-service/workflow-roles.ts';
import { type StartedWorkflows, startWorkflows, WAIT } from '../testing/start-workflows.ts';

/**
 * Long enough that a stage with this task ends by being cancelled or cut off, not by finishing.
 */
const LONG_TASK = { task: 'wait: 600' };

/** A role whose CLI is in the middle of a long stage. */
async function atWork(computer: StartedWorkflows) {
  const role = await computer.approveRole({ agent: 'codex' });
  const stage = await computer.phone.startStage(role, LONG_TASK);
  // Ended tasks stay in this list, so the wait means something only for the first codex stage of a
  // computer. After an earlier one it would pass at once.
  await vi.waitUntil(() => computer.taskPids('codex').length, WAIT);
  return { role, stage };
}

test('lost replies, an outage of three minutes and a corrected clock cost neither the result nor the role', async () => {
  const { approveRole, phone, standIn, roleStatusWhen, taskPids, someTicks } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  // The service takes the claim, but the computer does not hear so and has to ask again. The count
  // of processes at the end shows that this starts no second agent.
  await standIn.fault({ path: '/workflow-handoffs/*/claim', loseReply: true, times: 1 });
  // Without a limit on times, every delivery loses its reply until the faults are cleared.
  await standIn.fault({ path: '/workflow-handoffs/*/result', loseReply: true });
  const stage = await phone.startStage(role, { task: 'wait: 3\nsay: Once.' });
  await vi.waitUntil(() => taskPids('codex').length, WAIT);
  await standIn.stop();
  // The clock was ahead and is set right, so nothing that the service said before counts as recent.
  const { now } = Date;
  // The original function was taken out beforehand, as the spy would otherwise call itself. Date
  // goes back ten minutes while performance.now is untouched.
  vi.spyOn(Date, 'now').mockImplementation(() => now() - 600_000);
  await standIn.signIn({ expired: true });
  await someTicks();
  // With the sign-in expired, a new token is needed before anything else, and the first two
  // requests for one fail as well.
  await standIn.fault({ path: '/oauth/token', status: 503, times: 2 });
  await standIn.start();
  // The output at the service shows that the result has arrived, though the computer has had no
  // reply that says so.
  await vi.waitUntil(async () => (await stage.state()).handoff.output, WAIT);
  const elapsed = performance.now.bind(performance);
  // Puts three minutes between the first deliveries and the next one.
  vi.spyOn(performance, 'now').mockImplementation(() => elapsed() + 180_000);
  const deliveries = () => standIn.requests({ path: '/workflow-handoffs/*/result' });
  const before = (await deliveries()).length;
  // One more delivery after the jump proves that the computer has not given up.
  await vi.waitUntil(async () => (await deliveries()).length > before, WAIT);

  await standIn.stop();
  await standIn.clearFaults();
  await someTicks();
  await standIn.start();

  const { activity } = await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  expect(activity).toMatchObject([{ phase: 'completed' }]);
  // However often the result was sent, each request had the same body, so the set shrinks to one.
  expect(new Set((await deliveries()).map(({ body }) => JSON.stringify(body))).size).toBe(1);
  expect(taskPids('codex')).toHaveLength(1);
});

test('a result that a quit cut off arrives through an outage at the next start, unless the service has it already', async () => {
  const first = await startWorkflows();
  const { phone, standIn } = first;
  const [known, missing] = [await first.approveRole({ agent: 'codex' }), await first.approveRole({ agent: 'codex' })];
  const stage = await phone.startStage(known, { task: 'say: Once.' });
  // This fault names one handoff: its result reaches the service, but the computer never learns of
  // it.
  await standIn.fault({ path: `/workflow-handoffs/${stage.handoffId}/result`, loseReply: true });
  await vi.waitUntil(async () => (await stage.state()).handoff.output, WAIT);
  // Set only once the first result has arrived, or that one would be turned down too and both
  // roles would be in the same position.
  await standIn.fault({ path: '/workflow-handoffs/*/result', status: 503 });
  const late = await phone.startStage(missing, { task: 'say: Late.' });
  const deliveries = { path: `/workflow-handoffs/${late.handoffId}/result` };
  // A first attempt shows that the result exists before the app quits.
  await vi.waitUntil(async () => (await standIn.requests(deliveries)).length, WAIT);

  const elapsed = performance.now.bind(performance);
  const { roleStatusWhen, someTicks } = await first.restart(async () => {
    await standIn.clearFaults();
    // The look for work fails from the first moment of the new start, so the saved result has to
    // wait out an outage.
    await standIn.fault({ method: 'GET', path: '/workflow-executors', status: 503 });
    // At a hundred times the pace, the 180 seconds awaited below take 1.8 real seconds.
    vi.spyOn(performance, 'now').mockImplementation(() => elapsed() * 100);
  });
  const begun = performance.now();
  await someTicks();
  await vi.waitUntil(() => performance.now() - begun > 180_000, WAIT);
  // Now at its own pace again, or the phone would give up on the result after a second.
  const aheadMs = performance.now() - elapsed();
  // The lead is kept, so the clock slows down without jumping back.
  vi.spyOn(performance, 'now').mockImplementation(() => elapsed() + aheadMs);
  await someTicks();
  await standIn.clearFaults();
  expect((await late.result()).text).toBe('Late.');
  const { activity } = await roleStatusWhen(known.approvalId, ({ state }) => state === 'ready');
  // No reply ever confirmed this delivery, so its phase stays as it was, and yet the role is
  // ready.
  expect(activity).toMatchObject([{ phase: 'delivery_pending' }]);
});

test('a stage that a kill cut off is not run again, and stops troubling its role once it is cancelled', async () => {
  const first = await startWorkflows();
  const { phone, vault, taskPids } = first;
  const role = await first.approveRole({ agent: 'codex' });
  // The killed app's vault dies with it, so all keys are made beforehand.
  await (await phone.startStage(role, { task: 'say: Hello.' })).result();
  await first.roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  // For what a killed app cannot tidy.
  process.env.TMPDIR = homedir();
  // Carries the stage out of the callback, which runs before restart has returned.
  const stage = Promise.withResolvers<Awaited<ReturnType<typeof phone.startStage>>>();
  const { roleStatusWhen } = await first.restart(async () => {
    stage.resolve(await phone.startStage(role, LONG_TASK));
    // A separate process can be killed outright, which the test's own engine could not be without
    // ending the test. It gets the secrets as they are now.
    const doomed = await spawnEngine(
      { secrets: [...vault.secrets] },
      join(import.meta.dirname, '../testing/roles-program.ts'),
    );
    // The first process belonged to the greeting, so the second is the long task. The kill follows
    // even if the wait fails, or the engine would be left running.
    await vi.waitUntil(() => taskPids('codex').length === 2, WAIT).finally(doomed.kill);
  });
  const survivor = taskPids('codex').at(-1)!;
  // Should an expectation fail before the agent is gone, this still ends its whole process group.
  onTestFinished(() => signalGroup(survivor, 'SIGKILL'));

  expect(await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince)).toMatchObject({
    roles: [{ attentionReason: 'task_needs_review' }],
    activity: [
      { phase: 'interrupted', runId: (await stage.promise).runId, task: { agentId: role.agentId } },
      { phase: 'completed' },
    ],
    configurations: [],
  });
  // Still the greeting and the long task: the new start has not run the stage a third time.
  expect(taskPids('codex')).toHaveLength(2);

  await expectGone([survivor]);
  await (await stage.promise).cancel();
  await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  expect((await (await phone.startStage(role, { task: 'say: Next.' })).result()).text).toBe('Next.');
});

test('a quit ends the agent, and the next start does not begin again, but waits until the workflow is stopped', async () => {
  const first = await startWorkflows();
  const { role, stage } = await atWork(first);
  // Checked before the next start, so it is the quit that ended the agent and not some later
  // tidying.
  const { roleStatus, roleStatusWhen, someTicks, taskPids } = await first.restart(() =>
    expectGone(first.taskPids('codex')),
  );

  const held = await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  expect(held.activity).toMatchObject([{ phase: 'interrupted' }]);
  expect(taskPids('codex')).toHaveLength(1);
  await someTicks();
  // The comparison includes attentionSince, so further looks neither release the role nor hold it
  // afresh.
  expect((await roleStatus()).roles).toEqual(held.roles);
  await stage.cancel();
  await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  expect((await (await first.phone.startStage(role, { task: 'say: Next.' })).result()).text).toBe('Next.');
});

test('a delegating model’s stage that can’t go on holds its role only once, though this computer still offers it', async () => {
  const first = await startWorkflows();
  const { phone, models } = first;
  const role = await first.approveRole({ persona: { capabilities: ['reasoning', 'agent_delegation'] } });
  const stage = await phone.startStage(role, LONG_TASK);
  await vi.waitUntil(() => models.asked.length, WAIT);
  // As after a kill while it waited for its children, with its lease over by now.
  const parked = { id: stage.handoffId, run_id: stage.runId, created_at: new Date().toISOString() };
  // Set on the prototype because restart makes new objects. Every call gives the same stage, so it
  // is still offered after the workflow was cancelled.
  vi.spyOn(SavedStages.prototype, 'recoverWorkflowAssignments').mockResolvedValue([parked]);
  const { roleStatusWhen, someTicks, log } = await first.restart();

  await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  await stage.cancel();
  await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  await someTicks();
  // A second line would mean that the offer repeated after the cancel had held the role again.
  expect(log.lines.filter((line) => line.includes('waits for the user'))).toHaveLength(1);
});

test('a stage whose workflow was stopped is never claimed again, though the service still offers it', async () => {
  const { approveRole, phone, standIn, roleStatusWhen, someTicks } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  // The claim is refused, so the role is held by a stage that never got to run.
  await standIn.fault({ path: '/workflow-handoffs/*/claim', status: 409 });
  const stage = await phone.startStage(role, LONG_TASK);
  await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  const { personaId: persona_id, personaRevision: persona_revision } = role;
  const created_at = new Date().toISOString();
  const offer = { id: stage.handoffId, run_id: stage.runId, persona_id, persona_revision, created_at };
  // A fault with status 200 stands in for the real answer, so each look finds the stage on offer
  // even after it was cancelled.
  await standIn.fault({ method: 'GET', path: '/workflow-executors', status: 200, body: { handoffs: [offer] } });
  await stage.cancel();
  await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  // The refused claims from before the cancel must not count below.
  await standIn.clearRequests();
  await someTicks();
  await someTicks();
  expect(await standIn.requests({ path: '/workflow-handoffs/*' })).toEqual([]);
});

test('a stage that failed holds its role until a Retry, and then never again', async () => {
  const first = await startWorkflows();
  const { phone, phoneClock, standIn, devices, cwd } = first;
  const { role, stage: stopped } = await atWork(first);
  // The newest activity tells which stage is behind the hold. An attentionSince alone could still
  // belong to the one before.
  const isHeldBy = (id: string) => (status: FolderStatus) =>
    status.roles?.[0]?.attentionSince && status.activity[0]?.handoffId === id;
  const retryAfter = async ({ handoffId }: { handoffId: string }) => {
    // The retry names only the folder, so it has to wait until the hold is that of the stage
    // meant.
    await first.roleStatusWhen(role.approvalId, isHeldBy(handoffId));
    await devices.workflowRetry({ cwd });
  };

  // Cancels the agent's run on the computer and leaves the workflow open, so the stage counts as
  // failed and not as stopped.
  await first.handlers['agent.cancel']({ runId: (await first.roleStatus()).activity[0]!.task!.runId });
  await first.roleStatusWhen(role.approvalId, isHeldBy(stopped.handoffId));
  // The phone's clock is 61 minutes behind for this one stage, which is thus more than an hour old
  // from the beginning.
  phoneClock.aheadMs = -61 * 60_000;
  const tooOld = await phone.startStage(role, { task: 'say: Old.' });
  phoneClock.aheadMs = 0;
  const tooLong = await phone.startStage(role, { task: 'say: Long.'.padEnd(29_900) });
  const unclaimable = await phone.startStage(role, { task: 'say: At last.' });
  await standIn.fault({ path: `/workflow-handoffs/${unclaimable.handoffId}/claim`, status: 422 });
  const sound = await phone.startStage(role, { task: 'say: Next.' });

  await first.someTicks();
  // The role is held by the first stage, so those behind it have not been claimed.
  expect((await tooOld.state()).handoff.lease_id).toBeNull();
  // The stages come up in the order in which they were started, and each needs a Retry of its own
  // before the next can hold the role.
  for (const stage of [stopped, tooOld, tooLong, unclaimable]) await retryAfter(stage);
  expect((await sound.result()).text).toBe('Next.');
  // Its Retry met the same fault, so it holds the role again, but the sound stage was let through
  // first.
  await first.roleStatusWhen(role.approvalId, isHeldBy(unclaimable.handoffId));
  await standIn.clearFaults();
  await retryAfter(unclaimable);
  expect((await unclaimable.result()).text).toBe('At last.');

  const again = await first.restart();
  // The phone is offered the role, though the failed stages' runs are still open.
  expect((await (await phone.startStage(role.approvalId, { task: 'say: Again.' })).result()).text).toBe('Again.');
  // The stopped stage, Next, At last and Again make four. The stage that was too old and the one
  // that was too long never started an agent.
  expect(again.taskPids('codex')).toHaveLength(4);
});

test('a workflow that is stopped on the phone leaves its role ready, as soon as the service can say that it is over', async () => {
  const { approveRole, phone, models, standIn, roleStatus, roleStatusWhen, someTicks } = await startWorkflows();
  // The next renewal finds that out.
  await standIn.switches({ leaseSeconds: 15 });
  const role = await approveRole({ persona: { capabilities: ['reasoning', 'agent_delegation'] } });
  const stop = async (input: object, phase: string) => {
    // Counted before the stage starts, as a quick first request would otherwise be missed and the
    // wait would never end.
    const asked = models.asked.length;
    const stage = await phone.startStage(role, input);
    await vi.waitUntil(() => models.asked.length > asked, WAIT);
    await stage.cancel();
    // Both the handoff and the phase have to match, since the activity of an earlier stage may
    // still come first.
    const isNoted = ({ activity: [last] }: FolderStatus) => last?.handoffId === stage.handoffId && last.phase === phase;
    await roleStatusWhen(role.approvalId, isNoted);
  };
  const next = async () => (await (await phone.startStage(role, { task: 'say: Next.' })).result()).text;
  await stop(LONG_TASK, 'needs_attention');
  expect(await next()).toBe('Next.');
  // This task is short enough to finish, so here it is a result that meets the stopped workflow,
  // not a stage at work.
  await stop({ task: 'wait: 1\nsay: Too late.' }, 'delivery_pending');
  expect(await next()).toBe('Next.');

  // The service can no longer say whether the run is over, so the role has to stay held until it
  // can.
  await standIn.fault({ path: '/workflow-runs/*', status: 503 });
  await stop(LONG_TASK, 'needs_attention');
  await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  await someTicks();
  expect(await roleStatus()).toMatchObject({ state: 'needs_attention' });
  await standIn.clearFaults();
  await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  expect(await next()).toBe('Next.');
});

test('a lease is renewed under fresh keys, and the agent ends with it', async () => {
  const computer = await startWorkflows();
  const { standIn, roleStatusWhen, taskPids } = computer;
  await standIn.switches({ leaseSeconds: 30 });
  const { role, stage } = await atWork(computer);
  // Renewals are kept by key, so two entries mean two different keys. One key used twice would
  // leave a single entry.
  await vi.waitUntil(async () => Object.keys((await stage.state()).handoff.renewals).length >= 2, WAIT);
  expect(await computer.roleStatus()).toMatchObject({ state: 'working', activity: [{ phase: 'executing' }] });

  // From here on no renewal succeeds, and the agent must not work on without a lease.
  await standIn.fault({ path: '/workflow-handoffs/*/renew', status: 409 });
  const { activity } = await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  expect(activity).toMatchObject([
    { phase: 'needs_attention', attentionReason: 'lease_lost', notices: [{ kind: 'lease_lost' }] },
  ]);
  await expectGone(taskPids('codex'));
});

// Each row ends the work in its own way, given the whole computer, and all share the expectations
// below.
test.each<[string, (computer: StartedWorkflows) => Promise<unknown>]>([
  ['private mode', ({ setPrivateMode }) => setPrivateMode(true)],
  ['disabling the role', ({ devices, cwd }) => devices.workflowDisable({ cwd })],
  ['revoking the phone', ({ devices, cwd, phone }) => devices.revoke({ cwd, deviceId: phone.identity.deviceId })],
  ['a sign-out', ({ engine }) => engine.account.signOut()],
])('%s stops the agent, and the service hears no more of the stage', async (_, end) => {
  const computer = await startWorkflows();
  const { standIn, taskPids, log, someTicks } = computer;
  const { stage } = await atWork(computer);
  await end(computer);

  await expectGone(taskPids('codex'));
  // The end has to be logged before the requests are cleared, or something sent while the stage
  // was closing could be counted as coming after it.
  await vi.waitUntil(
    () => log.lines.some((line) => line.includes(`handoff ${stage.handoffId.slice(0, 8)} ended`)),
    WAIT,
  );
  await standIn.clearRequests();
  await someTicks();
  expect(await standIn.requests({ path: '/workflow-handoffs/*' })).toEqual([]);
  // The service was not given a result either, not even before the requests were cleared.
  expect((await stage.state()).handoff.output).toBeNull();
});
