/** What a CLI task does when something happens to the app, the user or the service while it works. */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import type { SignedIn } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { StandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeTokenFile } from '../../../../engine/account/token-file.ts';
import { AgentCliLocator } from '../../../cli/locator/locator.ts';
import { AgentProcess } from '../../../cli/sessions/agent-process.ts';
import { expectGone } from '../../../cli/sessions/testing/drive-session.ts';
import { spawnEngine } from '../../../testing/spawn-engine.ts';
import { runKey, type SavedRun } from '../../run/run.ts';
import { startCliAgent } from './testing/cli-agent.ts';

/**
 * Stores the same token again with an expiry one hour ahead (3,600,000 ms). After `expireToken`,
 * the app's own file then calls the token valid although the sign-in was made with an expired one.
 */
async function postponeEnd({ token }: SignedIn): Promise<void> {
  await writeTokenFile({ ...token, expires_at: Date.now() + 3_600_000 });
}

/** A command that notes its start, and lasts until the test lets it go. */
const HELD = 'run: echo once >> begun; until [ -e go ] || [ ! -e begun ]; do sleep 0.05; done';

/**
 * Leaves a background process behind and notes its pid in `server`. Its output goes to /dev/null
 * so that it does not hold the command's own output open, and the command can finish while the
 * process lives on.
 */
const SERVER = 'run: sleep 600 > /dev/null 2>&1 & echo $! > server';

/** Kills an app when its task, whose command is allowed, has got so far, and starts the next one. */
async function restartAfterKill(
  { restart, vault }: Awaited<ReturnType<typeof startCliAgent>>,
  request: { cwd: string; agentId: string; task: string; clientRequestId: string },
  isSoFar: () => boolean,
) {
  // The run takes its id from the client's request id, so the callers know which run to look up
  // after the app that started it has died.
  const { cwd, clientRequestId: runId } = request;
  // For what a killed app cannot tidy.
  process.env.TMPDIR = homedir();
  return restart(async () => {
    // The spawned app gets a copy of the vault's entries. A secret that it adds itself is not in
    // the first app's vault.
    const doomed = await spawnEngine({ secrets: [...vault.secrets] });
    // Registered before anything can fail, so that a failed expectation below does not leave the
    // spawned app running.
    onTestFinished(doomed.kill);
    await doomed.request('agent.local.start', request);
    const asked = async () => (await doomed.request<RunStatus>('agent.status', { cwd, runId })).approval;
    await expect.poll(asked).toBeDefined();
    // The approval stays pending until it is answered, so this second read still finds what the
    // poll saw. The answer has to name both the approval and its turn.
    const { id: approvalId, turnId } = (await asked())!;
    await doomed.request('agent.approval.answer', { cwd, runId, approvalId, turnId, decision: 'allow' });
    // The kill waits for evidence from outside the app, such as a file or a log entry. Otherwise
    // it could come before the command has run, and the test would prove nothing.
    await expect.poll(isSoFar).toBe(true);
    await doomed.kill();
  });
}

test.each(codingCliIds)('a killed app repeats nothing, and its next start ends %s', async (provider) => {
  const first = await startCliAgent(provider);
  const { cwd, agent, cli, taskPids, standIn } = first;
  const pidIn = (name: string) => Number(readFileSync(join(cwd, name), 'utf8'));
  // The killed app's vault dies with it, so all keys are made beforehand.
  const finished = await first.start(SERVER);
  await first.answer(finished, 'allow');
  await first.ended(finished);
  // This process belongs to a task that ended normally, so the recovery after the kill must spare
  // it, and the test has to end it itself.
  onTestFinished(() => void process.kill(pidIn('server')));
  cli.set({ session: 'lives-on' });
  // `exec` makes the sleep take over the shell's pid, so the number in `begun` is that of the
  // process still running. The `write` step after it is never reached, and `more` would appear
  // only if something carried the task on.
  const task = 'run: echo $$ >> begun; exec sleep 600\nwrite: more = work';
  const request = { cwd, agentId: agent.id, task, clientRequestId: randomUUID() };
  const runId = request.clientRequestId;
  const hasBegun = () => existsSync(join(cwd, 'begun'));
  const { status, handlers, startTask, ended } = await restartAfterKill(first, request, hasBegun);
  // The last agent process and the command it started are the two that the next start has to end.
  // Their pids are read now, so that the later comparison can show that `begun` has not changed.
  const left = [taskPids().at(-1)!, pidIn('begun')];
  onTestFinished(() => {
    for (const pid of left) signalGroup(pid, 'SIGKILL');
  });

  await expectGone(left);
  expect(await processStart(pidIn('server'))).toBeDefined();
  expect(await status(runId)).toMatchObject({ state: 'needs_attention', recovery: { reason: 'uncertain_operation' } });
  // Sending the same request again, with the same client id, gives back the known run and does not
  // start the task a second time.
  expect(await handlers['agent.local.start'](request)).toEqual({ runId });
  await expect(handlers['agent.resume']({ cwd, runId })).rejects.toMatchObject({ code: 'NATIVE_CLI_REVIEW' });
  // One turn is from the finished task and one from the killed one. A third would mean that the
  // resent or the resumed request had reached the service.
  expect(await standIn.read('turns')).toHaveLength(2);

  cli.set({ session: undefined });
  const followUp = await startTask(agent, 'say: Free.', { continueFromRunId: runId });
  expect(await ended(followUp)).toMatchObject({ state: 'completed' });
  // The command appends to `begun`, so a repeat would leave two lines: "812\n" reads as 812, but
  // "812\n930\n" reads as NaN and fails the comparison.
  expect([pidIn('begun'), existsSync(join(cwd, 'more'))]).toEqual([left[1], false]);
});

test('a killed app that was still closing the agent of a finished task leaves alone what that has started', async () => {
  const first = await startCliAgent('claude-code');
  const { cwd, agent, cli, taskPids } = first;
  // As in the test above, a task runs first so that the keys exist before the app that will be
  // killed takes its copy of the vault.
  await first.perform('say: Hello.');
  cli.set({ session: 'stubborn' });
  const request = { cwd, agentId: agent.id, task: SERVER, clientRequestId: randomUUID() };
  // The 'ignored' entry in the log is the moment to kill: by then the command has finished and the
  // agent is still holding out against being closed.
  await restartAfterKill(first, request, () => cli.log().some(({ event }) => event === 'ignored'));
  const server = Number(readFileSync(join(cwd, 'server'), 'utf8'));
  onTestFinished(() => void process.kill(server));
  // Only the agent has to go. The server that its finished task left behind must survive the same
  // clean-up.
  await expectGone([taskPids().at(-1)!]);
  expect(await processStart(server)).toBeDefined();
});

test('Stop ends the process, and its usage arrives once', async () => {
  const { atWork, handlers, ended, status, taskPids, standIn } = await startCliAgent('codex');
  const runId = await atWork('wait: 600');
  await handlers['agent.cancel']({ runId });
  expect(await ended(runId)).toMatchObject({ state: 'aborted', text: 'Begun.', cliUsage: { reporting: 'confirmed' } });
  await expectGone(taskPids());
  // Reading the status once more gives a second report the chance to be sent. The match below also
  // compares the array's length, so two reports would fail it.
  await status(runId);
  const reports = (await standIn.requests({ method: 'POST' })).filter(({ path }) => path.endsWith('/usage'));
  expect(reports).toMatchObject([{ body: { response_status: 'aborted' } }]);
});

test('a task that is stopped while its agent is being checked shows no usage, also if an earlier version stored it', async () => {
  const { start, handlers, ended, store, restart } = await startCliAgent('codex');
  // A promise that never settles holds the run in the check of its agent, so the cancel is certain
  // to arrive before any process has started.
  const checking = vi.spyOn(AgentCliLocator.prototype, 'create').mockReturnValue(new Promise(() => {}));
  const runId = await start('say: Done.');
  await vi.waitFor(() => expect(checking).toHaveBeenCalled());
  await handlers['agent.cancel']({ runId });
  const { state, cliUsage } = await ended(runId);
  expect([state, cliUsage]).toEqual(['aborted', undefined]);

  const records = await store();
  const { status } = await restart(async () => {
    const run = (await records.read<SavedRun>(runKey(runId)))!;
    // Without `leftAs`, the stored run looks like one saved before that field existed. The missing
    // usage must then follow from the rest of the record.
    delete run.cli!.leftAs;
    await records.write(runKey(runId), run);
  });
  expect((await status(runId)).cliUsage).toBeUndefined();
});

test('a task that is stopped while its agent starts shows no usage', async () => {
  const { start, handlers, ended, cli } = await startCliAgent('cursor');
  cli.set({ session: 'deaf' });
  const runId = await start('say: Done.');
  // Input that has arrived proves that the process is up, while the 'deaf' session has not taken
  // the task. This is later than the check in the test above, and still counts as no usage.
  await expect.poll(() => cli.received()).not.toEqual([]);
  await handlers['agent.cancel']({ runId });
  const { state, cliUsage } = await ended(runId);
  expect([state, cliUsage]).toEqual(['aborted', undefined]);
});

test('a first task that is stopped before its agent takes it leaves no conversation that could go on', async () => {
  const { start, handlers, ended, cli, store, restart } = await startCliAgent('claude-code');
  cli.set({ session: 'deaf' });
  const runId = await start('say: Done.');
  await expect.poll(() => cli.received()).not.toEqual([]);
  await handlers['agent.cancel']({ runId });
  expect(await ended(runId)).toMatchObject({ state: 'aborted', localTask: { canContinue: false } });

  const records = await store();
  // The saved run is given a session id, which alone could pass for a conversation to continue.
  // `leftAs: 'unasked'` has to outweigh it when the run is read again.
  const { status } = await restart(async () => {
    const run = (await records.read<SavedRun>(runKey(runId)))!;
    // As an earlier version saved it.
    Object.assign(run.cli!, { sessionId: randomUUID(), leftAs: 'unasked' });
    await records.write(runKey(runId), run);
  });
  expect((await status(runId)).localTask?.canContinue).toBe(false);
});

test.each(codingCliIds)(
  'a conversation that %s no longer has is said to be over, and not offered again',
  async (provider) => {
    const { start, startTask, agent, ended, cli } = await startCliAgent(provider);
    const runId = await start('say: Done.');
    await ended(runId);
    // Deletes the conversations behind the app's back. The app still has its own record of the
    // first task, so it offers to continue and learns of the loss only from the CLI.
    rmSync(cli.home.path('stand-in-conversations'), { recursive: true });
    const followUp = await ended(await startTask(agent, 'say: More.', { continueFromRunId: runId }));
    expect(followUp).toMatchObject({
      state: 'needs_attention',
      error: expect.stringMatching(/^The previous task is unavailable/),
      localTask: { canContinue: false },
    });
    // The error already says that the conversation is over, so no recovery is offered beside it.
    expect(followUp.recovery).toBeUndefined();
  },
);

test('a conversation that Claude Code keeps from another account goes on once its own is signed in again', async () => {
  const { start, startTask, agent, ended, cli } = await startCliAgent('claude-code');
  const runId = await start('say: Done.');
  await ended(runId);
  cli.set({ session: 'another-account' });
  const refused = await ended(await startTask(agent, 'say: More.', { continueFromRunId: runId }));
  expect(refused).toMatchObject({ state: 'needs_attention', localTask: { canContinue: true } });
  cli.set({ session: undefined });
  // Continues from the refused task and not from the first one, which shows that a refusal passes
  // the conversation on unbroken.
  const last = await ended(await startTask(agent, 'say: More.', { continueFromRunId: refused.id }));
  expect(last).toMatchObject({ state: 'completed', text: 'More.' });
});

test('an agent that outlives Stop keeps its folder until it is gone', async () => {
  const { atWork, handlers, ended, start, perform, taskPids } = await startCliAgent('codex');
  const runId = await atWork('wait: 600');
  // With `stop` answering false, the agent counts as not confirmed dead and is in fact still
  // running. The run therefore ends in `needs_attention`, not `aborted`.
  const outlives = vi.spyOn(AgentProcess.prototype, 'stop').mockResolvedValue(false);
  onTestFinished(() => outlives.mockRestore());
  await handlers['agent.cancel']({ runId });
  expect(await ended(runId)).toMatchObject({ state: 'needs_attention' });
  await expect(start('say: Too early.')).rejects.toMatchObject({ code: 'NATIVE_CLI_WORKSPACE_BUSY' });

  // Restored before the next task, whose own agent has to be stopped for real. The kill below
  // stands in for the agent finally ending by itself.
  outlives.mockRestore();
  signalGroup(taskPids()[0], 'SIGKILL');
  await expectGone(taskPids());
  expect(await perform('say: Free.')).toMatchObject({ state: 'completed' });
});

test('a sign-out ends the process, and no usage arrives', async () => {
  const { atWork, engine, restart, taskPids, standIn } = await startCliAgent('claude-code');
  const runId = await atWork('wait: 600');
  await engine.account.signOut();
  await expectGone(taskPids());
  // The user signs in again as part of the restart, and the status is read only after that. It has
  // to come from what was saved about the sign-out.
  const { status } = await restart(() => standIn.signIn());
  expect(await status(runId)).toMatchObject({ state: 'aborted', stopCause: { detail: 'signed_out' } });
  expect(await standIn.read('usage')).toEqual([]);
});

test('Private mode ends the process and frees the folder, but nothing more is written', async () => {
  const { atWork, perform, ended, store, taskPids, standIn, restart } = await startCliAgent('codex');
  const runId = await atWork('wait: 600');
  await standIn.update('accounts', standIn.demo.accountId, { private_until: 'infinity' });
  await expectGone(taskPids());
  // Private mode is lifted only after the process has gone. The run must still end as aborted by
  // it, so the cause is settled by then and not looked up afterwards.
  await standIn.update('accounts', standIn.demo.accountId, { private_until: null });
  expect(await ended(runId)).toMatchObject({
    state: 'aborted',
    error: expect.stringMatching(/^Private mode is on/),
    localTask: { canContinue: false },
  });
  // The live status says `aborted`, but the stored run still says `running`, because nothing may
  // be written once Private mode is on.
  expect(await (await store()).read(`run:${runId}`)).toMatchObject({ snapshot: { state: 'running' } });
  expect(await standIn.read('usage')).toEqual([]);
  expect(await perform('say: Free.')).toMatchObject({ state: 'completed' });

  // The next start finds only that stored `running` state and cannot know how the task ended, so
  // the same run now needs attention.
  const { status } = await restart();
  expect(await status(runId)).toMatchObject({ state: 'needs_attention', localTask: { canContinue: false } });
});

const expireToken = (standIn: StandIn) => standIn.signIn({ expired: true });

// The second column is the state that must be saved while the disturbance lasts: `running` where
// the result cannot be confirmed yet, `completed` where the service can still be reached. In the
// cases with an expired token the outage is made first, so that the token cannot be renewed in
// between.
test.each<[string, RunStatus['state'], (standIn: StandIn) => Promise<unknown>]>([
  ['the service is away', 'running', (standIn) => standIn.stop()],
  [
    'a proxy answers with its own page',
    'running',
    (standIn) => standIn.fault({ status: 403, headers: { 'content-type': 'text/html' } }),
  ],
  [
    'the service is away, and the token has expired',
    'running',
    (standIn) => standIn.stop().then(() => expireToken(standIn)),
  ],
  [
    'the sign-in host fails, and the token has expired',
    'running',
    (standIn) => standIn.fault({ path: '/oauth/token', status: 503 }).then(() => expireToken(standIn)),
  ],
  [
    'a token ends hours before its time, as a wrong clock had it',
    'completed',
    (standIn) => expireToken(standIn).then(postponeEnd),
  ],
])('a task goes on when %s, and is accounted', async (_, meanwhile, disturb) => {
  // With a freshness of 0 ms, an earlier check is never recent enough to be reused, so the
  // disturbance is noticed.
  const { start, answer, ended, standIn, cwd, store } = await startCliAgent(
    'codex',
    {},
    { settings: { checkFreshMs: 0 } },
  );
  const records = await store();
  const runId = await start(HELD, 'say: Done.');
  await answer(runId, 'allow');
  // The command is allowed but still waiting for `go`, so the disturbance falls in the middle of
  // the work.
  await disturb(standIn);
  // What the service said of the folder is kept for half a minute.
  const { now } = Date;
  // 31 seconds is just past the half minute. The real `now` is taken beforehand, because calling
  // `Date.now` inside the mock would call the mock again without end.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 31_000);
  // Lets the held command finish, so the answer arrives while the disturbance still lasts.
  writeFileSync(join(cwd, 'go'), '');
  // The answer is saved only after a check, which has failed by then.
  const saved = async () => (await records.read<{ snapshot: RunStatus }>(`run:${runId}`))?.snapshot;
  await expect.poll(saved).toMatchObject({ state: meanwhile, text: 'Done.' });
  // Both calls are made in every case, whichever disturbance was used, and only then may the run
  // end as completed and its usage be confirmed.
  await standIn.clearFaults();
  await standIn.start();
  expect(await ended(runId)).toMatchObject({ state: 'completed', cliUsage: { reporting: 'confirmed' } });
});

test('a user who is removed from the account loses the task', async () => {
  const { atWork, store, taskPids, standIn } = await startCliAgent('codex');
  const records = await store();
  const runId = await atWork('wait: 600');
  await standIn.update('accounts', standIn.demo.accountId, { members: {} });
  await expectGone(taskPids());
  // Reads the stored record directly instead of asking through the handlers, since the user no
  // longer has access to the account.
  await expect
    .poll(() => records.read(`run:${runId}`))
    .toMatchObject({
      snapshot: { state: 'needs_attention', stopCause: { reason: 'access_changed', detail: 'access_revoked' } },
    });
  expect(await standIn.read('usage')).toEqual([]);
});
