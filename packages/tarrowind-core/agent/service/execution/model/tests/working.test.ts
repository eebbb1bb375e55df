import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { FILES_TO_FIX } from '@tarrowind/stand-ins/models/plays/fixes-a-file.ts';
import { describe, expect, test, vi } from 'vitest';
import { runtimeIn } from '../../../../coding/testing/repository.ts';
import { spawnEngine } from '../../../../testing/spawn-engine.ts';
import { AMPLE_BUDGET, startModelAgent } from '../../../testing/start-model-agent.ts';

// `toolsOf` offers no coding tool on Windows, so there would be nothing to answer there.
describe.skipIf(process.platform === 'win32')('a model that codes', () => {
  test('asks before each step, and the service hears of each call once', async () => {
    const runtime = runtimeIn(temporaryFolder());
    const agent = await startModelAgent({ server: { key: 'k' }, settings: { commandRuntime: async () => runtime } });
    const { standIn, models, cwd, answer } = agent;
    agent.commit(FILES_TO_FIX);
    await standIn.seed('documents', {
      project_id: agent.projectId,
      kind: 'decision',
      title: 'Rule',
      body: 'Keep it.',
      required: true,
    });
    const runId = await agent.startTask(await agent.agentPlaying('fixes-a-file'), 'Mend the sum.');
    // The elements are awaited from left to right, so each answer goes to the next question: the
    // folder, the edit, the test run.
    const asked = [await answer(runId, 'allow'), await answer(runId, 'allow'), await answer(runId, 'allow')];
    const status = await agent.ended(runId);

    expect(asked.map(({ summary }) => summary.split(' ')[0])).toEqual(['Create', 'Edit', 'Run']);
    expect(status).toMatchObject({
      state: 'completed',
      text: 'Fixed; the test passes.',
      savedFiles: [{ path: 'sum.js', operation: 'edit' }],
      codingCommands: [{ args: ['--test', 'sum.test.js'], exitCode: 0 }],
      budgetProgress: { recordedTurns: 5, costUsd: status.results[0]!.costUsd },
    });
    expect(readFileSync(join(status.codingWorkspace!.root, 'sum.js'), 'utf8')).toContain('a + b');
    // The project's own copy keeps the faulty sum; the mended one exists only in the task's
    // folder.
    expect(readFileSync(join(cwd, 'sum.js'), 'utf8')).toBe(FILES_TO_FIX['sum.js']);
    expect(models.requests[0]!.text).toMatch(/Memory saving is off.*obey these.*Keep it\./);

    const [turns, usage] = [await standIn.read('turns'), await standIn.read('usage')];
    expect(turns).toMatchObject(Array(5).fill({ funding_mode: 'byok', model: 'fixes-a-file' }));
    // A usage record bears the id of its turn. Mapping the turns to the expected records checks
    // that none lacks its usage or has that of another.
    expect(usage).toMatchObject(turns.map(({ id }) => ({ id, response_status: 'ok' })));
    // A report sent twice might leave just one record, so the requests themselves are counted too.
    expect((await standIn.requests({ method: 'POST' })).filter(({ path }) => path.endsWith('/usage'))).toHaveLength(5);
  });

  test('goes on after a "no" and after a stop, and a follow-up knows the conversation and its folder', async () => {
    const runtime = runtimeIn(temporaryFolder());
    const agent = await startModelAgent({ settings: { commandRuntime: async () => runtime } });
    agent.commit(FILES_TO_FIX);
    const helper = await agent.agentPlaying();
    const first = await agent.startTask(helper, 'write: no.md = no\nwrite: yes.md = yes');
    // The answers are for the folder, no.md and yes.md. The task has to go on to the third
    // question after the refusal.
    for (const decision of ['allow', 'deny', 'allow'] as const) await agent.answer(first, decision);
    const { state, codingWorkspace, text } = await agent.ended(first);
    expect([state, existsSync(join(codingWorkspace!.root, 'no.md'))]).toEqual(['completed', false]);

    const stopped = await agent.startTask(helper, 'write: more.md = more\nwait: 600', { continueFromRunId: first });
    for (const _ of ['prepare', 'edit']) await agent.answer(stopped, 'allow');
    // The file must have been saved before the stop, because the next task copies it.
    await agent.statusWhen(stopped, ({ savedFiles }) => savedFiles);
    await agent.handlers['agent.cancel']({ runId: stopped });
    expect(await agent.ended(stopped)).toMatchObject({ state: 'aborted', localTask: { canContinue: true } });

    // The copy can succeed only where more.md exists, which shows that the stopped task's folder
    // is used again.
    const last = await agent.startTask(helper, 'run: cp more.md copy.md', { continueFromRunId: stopped });
    for (const _ of ['prepare', 'command']) await agent.answer(last, 'allow');
    expect(await agent.ended(last)).toMatchObject({
      state: 'completed',
      codingWorkspace,
      savedFiles: [{ path: 'copy.md', operation: 'command' }],
    });
    // The last request carries the whole conversation. Its first two answers are those of the
    // earlier tasks, the second one with a remark that it was stopped.
    const answers = agent.models.asked.at(-1)!.messages.filter(({ role }) => role === 'assistant');
    expect(answers.slice(0, 2)).toMatchObject([{ text }, { text: expect.stringContaining('was stopped here') }]);
  });

  test('goes on in its own folder when it is resumed, and repeats nothing there', async () => {
    const runtime = runtimeIn(temporaryFolder());
    const agent = await startModelAgent({ settings: { commandRuntime: async () => runtime } });
    const { standIn, answer } = agent;
    agent.commit(FILES_TO_FIX);
    const helper = await agent.agentPlaying();
    const runId = await agent.startTask(helper, 'write: one.md = one\nwrite: two.md = two\nrun: cp one.md copy.md');
    await answer(runId, 'allow');
    // Waits for the second question, so that the reports of the turns up to here have passed
    // before the fault is set.
    await agent.statusWhen(runId, ({ approval }) => approval?.summary.startsWith('Edit one.md'));
    const [session] = await standIn.read('sessions');
    // The path names the usage of this session alone; a pattern for everything under the session
    // could strike another request first.
    await standIn.fault({ path: `/agent/native/sessions/${session!.id}/usage`, status: 422, times: 1 });
    // The edit is made, and the next usage report stops the task.
    await answer(runId, 'allow');
    const { state, codingWorkspace } = await agent.ended(runId);
    expect(state).toBe('needs_attention');

    await agent.request('agent.local.resume', { agentId: helper.id, runId });
    // Two questions are left. Asking for the folder or for one.md again would put other words in
    // this list.
    const asked = [await answer(runId, 'allow'), await answer(runId, 'allow')];
    expect(asked.map(({ summary }) => summary.split(' ', 2).join(' '))).toEqual(['Edit two.md', 'Run this']);
    expect(await agent.ended(runId)).toMatchObject({
      state: 'completed',
      codingWorkspace,
      savedFiles: [{ path: 'one.md' }, { path: 'two.md' }, { path: 'copy.md' }],
    });
    expect(readFileSync(join(codingWorkspace!.root, 'copy.md'), 'utf8')).toContain('one');
  });

  test('asks again after a kill while it asked; what was allowed by then stays in doubt', async () => {
    const agent = await startModelAgent();
    const { standIn, cwd } = agent;
    agent.commit(FILES_TO_FIX);
    // Both tasks are open at once in the engine that is killed, so the agent must be allowed two
    // runs.
    const { id: agentId } = await agent.agentPlaying('follows-the-task', { agent: { maxConcurrentRuns: 2 } });
    // One task is killed with its question still open, the other after the answer was given but
    // before the step is confirmed.
    const [asking, allowed] = [randomUUID(), randomUUID()];
    const again = await agent.restart(async () => {
      const doomed = await spawnEngine({ secrets: [...agent.vault.secrets] });
      const start = (clientRequestId: string, task: string) =>
        doomed.request('agent.local.start', { cwd, agentId, clientRequestId, task });
      // Throwing makes `waitFor` look again, for up to 30 seconds. The approval is returned
      // because its id and turn are needed for the answer.
      const question = (runId: string, beginning: string) =>
        vi.waitFor(async () => {
          const { approval } = await doomed.request<RunStatus>('agent.status', { cwd, runId });
          if (!approval?.summary.startsWith(beginning)) throw new Error(`It does not ask to ${beginning}`);
          return approval;
        }, 30_000);
      const allow = async (runId: string) => {
        const { id: approvalId, turnId } = await question(runId, 'Create');
        await doomed.request('agent.approval.answer', { cwd, runId, approvalId, turnId, decision: 'allow' });
      };
      try {
        await start(asking, 'write: one.md = one');
        await allow(asking);
        await question(asking, 'Edit one.md');
        await start(allowed, 'write: two.md = two');
        await question(allowed, 'Create');
        await standIn.clearRequests();
        // Set only now that the question is open, so that the delay of ten minutes falls on the
        // first matching request after the answer.
        await standIn.fault({ path: '/agent/native/sessions/*', delayMs: 600_000, times: 1 });
        await allow(allowed);
        // The kill has to wait until this request has arrived; earlier, the answer might not have
        // had any effect yet.
        await expect.poll(async () => (await standIn.requests()).at(-1)?.path).toMatch(/\/turns$/);
      } finally {
        await doomed.kill();
      }
    });

    expect((await again.status(allowed)).recovery).toEqual({ state: 'review_required', reason: 'uncertain_operation' });
    expect((await again.status(asking)).recovery).toEqual({ state: 'available', reason: 'interrupted' });
    await again.handlers['agent.local.resume']({ cwd, agentId, runId: asking });
    // The same question is put again, and it is the edit and not the folder, which was already
    // there before the kill.
    expect((await again.answer(asking, 'allow')).summary).toMatch(/^Edit one\.md/);
    const { state, savedFiles, codingWorkspace } = await again.ended(asking);
    expect([state, savedFiles]).toEqual(['completed', [expect.objectContaining({ path: 'one.md' })]]);
    expect(readFileSync(join(codingWorkspace!.root, 'one.md'), 'utf8')).toBe('one\n');
  });

  test('changes nothing once the project’s rules are no longer those that it was told', async () => {
    const agent = await startModelAgent();
    agent.commit(FILES_TO_FIX);
    const rule = await agent.standIn.seed('documents', {
      project_id: agent.projectId,
      kind: 'decision',
      title: 'Rule',
      body: 'Go on.',
      required: true,
    });
    const runId = await agent.startTask(await agent.agentPlaying(), 'write: new.md = new');
    await agent.answer(runId, 'allow');
    await agent.statusWhen(runId, ({ approval }) => approval?.summary.startsWith('Edit'));
    // The rule changes between the question and its answer. The permission is thus given under a
    // rule that the model was never told, and the file must not be written despite it.
    await agent.standIn.update('documents', rule.id, { body: 'Write nothing.' });
    await agent.answer(runId, 'allow');

    const status = await agent.ended(runId);
    expect(status).toMatchObject({ state: 'needs_attention', stopCause: { reason: 'context_changed' } });
    expect(existsSync(join(status.codingWorkspace!.root, 'new.md'))).toBe(false);
  });
});

test('a note is saved only when its task has completed', async () => {
  const agent = await startModelAgent();
  const helper = await agent.agentPlaying('follows-the-task', { agent: { memoryMode: 'read-write' } });
  const remember = 'tool: write_memory {"title":"Port","content":"It is 8080."}';
  // The model notes something first and then ends as failed, so the note has to be dropped.
  const failed = await agent.ended(await agent.startTask(helper, `${remember}\nend: failed`));
  expect(failed.memory).toMatchObject({ state: 'not-saved', saved: [] });
  const done = await agent.ended(await agent.startTask(helper, remember));
  expect(done).toMatchObject({ state: 'completed', memory: { state: 'saved' } });
  // Both tasks used the same title, so a single document also shows that the failed one left
  // nothing behind.
  expect(await agent.standIn.read('documents', { title: 'Port' })).toHaveLength(1);
});

test('models that are compared share one budget, and are warned of its end', async () => {
  const agent = await startModelAgent();
  const models = [
    await agent.selection('says-hello'),
    await agent.selection('repeats-the-task', { protocol: 'google-gemini' }),
    await agent.selection('refuses'),
  ];
  // The first two models take one turn each, which uses up 2 of 2, or 100 percent. The third is
  // not asked and has no result.
  expect(await agent.ended(await agent.startRun({ models, budget: { ...AMPLE_BUDGET, maxTurns: 2 } }))).toMatchObject({
    state: 'limited',
    text: 'Hello. Nothing was changed.\n\nGo.',
    results: [{ status: 'completed' }, { status: 'completed' }],
    stopCause: { reason: 'guard_limit', limit: 'turns' },
    guardNotices: [
      { kind: 'budget_warning', limit: 'turns', percent: 100 },
      { kind: 'limit_reached', limit: 'turns' },
    ],
  });
});

describe('a fallback', () => {
  async function routes() {
    const agent = await startModelAgent();
    const good = await agent.selection('says-hello');
    // Keeps the model of `good` and changes just its endpoint, so a route differs only in how it
    // can be reached.
    const at = async (changes: object) => {
      const endpointId = await agent.connect(agent.models.endpoint('openai-chat', changes));
      return { endpointId, model: { ...good.model, endpointId } };
    };
    // The first endpoint points to a local port where no model server is started. The second
    // demands a bearer key, but none is passed to `connect`.
    const [down, keyless] = [await at({ baseUrl: 'http://127.0.0.1:1/v1' }), await at({ auth: 'bearer' })];
    const run = async (...models: (typeof good)[]) =>
      agent.ended(await agent.startRun({ models, routingMode: 'fallback' }));
    return { ...agent, good, down, keyless, run };
  }

  test('takes the first model that can be reached, and only that', async () => {
    const { run, down, keyless, good, selection, models } = await routes();
    const { state, routing } = await run(down, keyless, await selection('unheard-of'), good);
    // The index counts from 0, so 3 is the last of four routes. Just one request was put to a
    // model, although three routes were passed over before it.
    expect([state, routing?.selectedIndex, models.asked.length]).toEqual(['completed', 3, 1]);
    expect(routing?.skipped.map(({ reason }) => reason)).toEqual([
      'unhealthy',
      'credential_missing',
      'model_unavailable',
    ]);
    expect((await run(good, down)).routing).toMatchObject({ reason: 'primary_available', skipped: [] });
  });

  test('without any says so, also when it is resumed', async () => {
    const { run, down, keyless, request, ended, standIn } = await routes();
    const noRoute = { state: 'needs_attention', error: expect.stringMatching(/^No approved route/) };
    const allDown = await run(down);
    expect(allDown).toMatchObject({ ...noRoute, stopCause: { reason: 'endpoint_unavailable' } });
    // Two routes failing for different reasons have no common cause, so none is given. With a
    // single unreachable one, the cause is named.
    expect(await run(down, keyless)).not.toHaveProperty('stopCause');
    await request('agent.resume', { runId: allDown.id });
    // The empty list shows that no session was opened at the service, neither at the start nor
    // when resumed.
    expect([await ended(allDown.id), await standIn.read('sessions')]).toMatchObject([noRoute, []]);
  });
});
