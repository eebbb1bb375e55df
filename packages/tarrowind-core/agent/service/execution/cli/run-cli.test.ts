import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import { describe, expect, test, vi } from 'vitest';
import { cliEnvironment } from '../../../cli/environment.ts';
import { expectGone } from '../../../cli/sessions/testing/drive-session.ts';
import { expectTrustToDecide } from '../../../cli/sessions/testing/untrusted-clone.ts';
import { startCliAgent } from './testing/cli-agent.ts';

/** What a shell adds by itself, on the way from a script's first line to Node. */
const OF_THE_SHELL = ['PWD', 'SHLVL', '_', '__CF_USER_TEXT_ENCODING'];

describe.each(codingCliIds)('a task of %s', (provider) => {
  test('has exactly the allowed effects, in one process that sees nothing of the app, and is accounted once', async () => {
    const { start, answer, ended, cwd, cli, taskPids, standIn, log } = await startCliAgent(provider);
    // Put into the app's environment so that it would show up among the variables the CLI saw if
    // the environment were passed on whole.
    process.env.VEXTAL_SECRET = 'secret';
    const runId = await start(
      'write: notes.md = text',
      'run: echo a >> allowed',
      'run: echo b >> declined',
      'say: Done.',
    );
    const task = `info agent: task ${runId.slice(0, 8)}`;
    expect(log.lines).toContain(`${task} starts with ${provider} in ${redactForLog(cwd)}`);
    // The approvals come in the order of the script, and the text of each is checked so that the
    // allow and the deny cannot be swapped unnoticed.
    expect((await answer(runId, 'allow')).action).toContain('allowed');
    expect((await answer(runId, 'deny')).action).toContain('declined');

    const status = await ended(runId);
    expect(status).toMatchObject({ state: 'completed', cliUsage: { reporting: 'confirmed' } });
    expect(status.text).toMatch(/Done\.$/);
    // The full listing proves the absence as well: the declined command would have left a file
    // named `declined`.
    expect(readdirSync(cwd).sort()).toEqual(['.vextal', 'allowed', 'notes.md']);
    expect(readFileSync(join(cwd, 'allowed'), 'utf8')).toBe('a\n');
    expect(taskPids()).toHaveLength(1);
    await expectGone(cli.log().map(({ pid }) => pid));
    // Collects the variable names reported by every process in the CLI's log. Without those the
    // shell adds, they must equal the permitted set exactly, so a missing one fails as much as an
    // extra one.
    const seen = new Set(cli.log().flatMap(({ detail }) => detail.variables ?? []));
    expect(seen.difference(new Set(OF_THE_SHELL))).toEqual(
      new Set([...Object.keys(cliEnvironment()), FAMILY_VARIABLE]),
    );
    expect(await standIn.read('turns')).toHaveLength(1);
    // The match includes the array's length, so a second usage report for the session would fail
    // here.
    expect(
      (await standIn.requests({ path: '/agent/native/sessions/*' })).filter(({ path }) => path.endsWith('/usage')),
    ).toMatchObject([
      { status: 200, body: { response_status: 'ok', input_tokens: status.cliUsage?.inputTokens, cost_usd: null } },
    ]);
  });

  test('whose sign-in is refused makes the CLI count as signed out, until the user signs in or has it checked again', async () => {
    const { perform, start, handlers, service, intent, cwd } = await startCliAgent(provider);
    const availability = async () => (await handlers['agent.local.list']({ cwd })).agents[0]?.availability;
    const state = async () =>
      (await handlers['agent.local.runtimes']({ cwd })).runtimes.find((one) => one.provider === provider)?.state;
    expect(await availability()).toBe('ready');
    // One refused task is enough to change what is offered: the agent goes from `ready` to
    // `needs_setup`, and starting another is rejected before any run exists.
    const refused = await perform('end: signed-out');
    expect(refused).toMatchObject({
      state: 'needs_attention',
      error: expect.stringMatching(/^(Codex|Claude Code|Cursor)’s provider refused its saved sign-in/),
    });
    expect(refused.recovery).toBeUndefined();
    expect([await availability(), await state()]).toEqual(['needs_setup', 'sign-in-required']);
    await expect(start('say: Again.')).rejects.toMatchObject({ code: 'NATIVE_CLI_UNAVAILABLE' });
    // The first way back: preparing a new sign-in clears the refusal at once.
    await service.catalogues.prepareCliLogin(cwd, provider, await intent());
    expect([await availability(), await state()]).toEqual(['ready', 'ready']);

    // The refusal is brought about again, because the second way back, a recheck of the same
    // provider, needs a state to clear.
    await perform('end: signed-out');
    await handlers['agent.local.runtimes']({ cwd, recheck: provider });
    expect(await availability()).toBe('ready');
    expect(await perform('say: Again.')).toMatchObject({ state: 'completed', text: 'Again.' });
  });

  test('that dies keeps what it said, and frees its folder', async () => {
    const { perform } = await startCliAgent(provider);
    // The unreadable line comes first and must not cost the text after it. The crash then leaves
    // `Half.` as the answer, with an uncertain outcome.
    const status = await perform('print: garbage', 'say: Half.', 'end: crash');
    expect(status).toMatchObject({
      state: 'needs_attention',
      error: nativeCodeMessages.NATIVE_CLI_FAILED,
      text: 'Half.',
      recovery: { reason: 'uncertain_operation' },
    });
    expect(await perform('say: Next.')).toMatchObject({ state: 'completed', text: 'Next.' });
  });
});

test.each(['claude-code', 'codex'] as const)(
  'a task of %s starts what a cloned repository brings only where its person has trusted that',
  async (provider) => {
    const { cwd, perform } = await startCliAgent(provider);
    await expectTrustToDecide(provider, cwd, () => perform('say: Done.'));
  },
);

test('a note is saved only when its task completes', async () => {
  const { perform, standIn, projectId } = await startCliAgent('claude-code', { memoryMode: 'read-write' });
  const note = 'tool: write_memory {"title":"Tides","content":"They turn twice a day."}';
  const saved = () => standIn.read('documents', { project_id: projectId, title: 'Tides' });
  // Both runs make the same tool call and differ only in how they end, so the missing document is
  // due to the failure and not to the note.
  expect(await perform(note, 'end: failed')).toMatchObject({
    state: 'needs_attention',
    memory: { state: 'not-saved' },
  });
  expect(await saved()).toEqual([]);
  expect(await perform(note)).toMatchObject({ state: 'completed', memory: { state: 'saved' } });
  expect(await saved()).toHaveLength(1);
});

test('the tools close to a task whose agent was given another CLI', async () => {
  const { start, statusWhen, saveCliAgent, agent, answer, ended } = await startCliAgent('codex');
  const search = 'tool: vextal_search {"query":"tide"}';
  // The command between the two searches needs an approval, and that pause is where the agent is
  // switched to another CLI while the task is still running.
  const runId = await start(search, 'run: true; true', search);
  await statusWhen(runId, ({ approval }) => approval);
  await saveCliAgent('cursor', { id: agent.id });
  await answer(runId, 'allow');
  const { memory, text } = await ended(runId);
  // Only the search before the switch is counted. The one after it gets the refusal that appears
  // in the text.
  expect(memory?.searches).toBe(1);
  expect(text).toContain('Task memory request unavailable or invalid.');
});

test('the chosen model reaches the CLI and the service, and one that is gone starts nothing', async () => {
  const execution = { kind: 'cli', provider: 'claude-code', model: 'stand-in-large', effort: 'high' } as const;
  const { perform, startTask, agent, ended, cli, standIn, taskPids } = await startCliAgent('claude-code', {
    execution,
  });
  expect((await perform('say: Done.')).cliUsage).toMatchObject({
    requestedModel: 'stand-in-large',
    requestedEffort: 'high',
  });
  // The options are read from the command line the CLI was really called with, in addition to the
  // status, which only says what was requested.
  expect(cli.calls().at(-1)).toMatch(/--model stand-in-large .*--effort high/);
  expect(await standIn.read('turns')).toMatchObject([{ provider: 'anthropic', model: 'stand-in-large' }]);
  const gone = await ended(await startTask(agent, 'say: No.', { cliOverride: { model: 'gone' } }));
  expect(gone).toMatchObject({
    state: 'needs_attention',
    error: nativeCodeMessages.NATIVE_CLI_MODEL,
    recovery: { reason: 'cli_not_started' },
  });
  // The single pid belongs to the first task, so the unknown model was rejected before a process
  // was started.
  expect(taskPids()).toHaveLength(1);
});

test('a task whose context fails starts no CLI, and frees its folder', async () => {
  const { perform, standIn, taskPids } = await startCliAgent('codex');
  // The fault applies once, so the second task can only fail if the first one has kept the folder.
  await standIn.fault({ method: 'POST', path: '/agent/sessions', status: 422, times: 1 });
  expect(await perform('say: No.')).toMatchObject({ state: 'error', recovery: { reason: 'cli_not_started' } });
  expect(taskPids()).toEqual([]);
  expect(await perform('say: Yes.')).toMatchObject({ state: 'completed' });
});

describe('a limit', () => {
  // What the limits have in common: the run is `limited`, cause and notice name the same limit,
  // and the usage is still reported as confirmed.
  const limited = (limit: string) => ({
    state: 'limited',
    stopCause: { reason: 'guard_limit', limit },
    guardNotices: [{ kind: 'limit_reached', limit }],
    cliUsage: { reporting: 'confirmed' },
  });

  test("of the CLI's own keeps the partial answer", async () => {
    const { perform } = await startCliAgent('cursor');
    const error = taskFailures.cliOutOfTurns;
    expect(await perform('say: Half.', 'end: limit')).toMatchObject({ ...limited('turns'), text: 'Half.', error });
  });

  test('of output stops the CLI and keeps what fits', async () => {
    const { perform, taskPids } = await startCliAgent('codex');
    // The output is far more than can be shown, and `end: silence` keeps the CLI from finishing by
    // itself, so it has to be the limit that stops it.
    const status = await perform('say: First.', 'ramble: 600000', 'end: silence');
    expect(status).toMatchObject(limited('output'));
    // Anchored at both ends: the earlier text survives, the long part is cut, and the notice is
    // the last thing in the answer.
    expect(status.text).toMatch(/^First\.\n\nx+\n\[Output exceeded the local display limit\.\]$/);
    await expectGone(taskPids());
  });

  test('of time ends a CLI that hangs and ignores SIGTERM', async () => {
    const { atWork, ended, cli, taskPids } = await startCliAgent('codex', { cliTimeLimitMinutes: 7 });
    cli.set({ session: 'stubborn' });
    // The spy is set before the task starts, so that it catches the timer being armed. The timer
    // is then recognised by its delay, 7 × 60,000 = 420,000 ms.
    const timers = vi.spyOn(globalThis, 'setTimeout');
    const runId = await atWork('end: silence');
    const [timeUp] = timers.mock.calls.find(([, ms]) => ms === 7 * 60_000)!;
    // The real `setTimeout` is put back before the time is declared up by calling the captured
    // callback, so the test does not wait seven minutes.
    timers.mockRestore();
    timeUp();
    expect(await ended(runId)).toMatchObject({ ...limited('time'), text: 'Begun.' });
    await expectGone(taskPids());
  });

  test('of time is over with the agent’s work, however long its result waits for the service', async () => {
    const limited = { cliTimeLimitMinutes: 7 };
    const { atWork, ended, standIn } = await startCliAgent('codex', limited, { settings: { checkFreshMs: 0 } });
    // Both timer functions are watched, to follow one timer from being armed to being cleared.
    const armed = vi.spyOn(globalThis, 'setTimeout');
    const disarmed = vi.spyOn(globalThis, 'clearTimeout');
    const runId = await atWork('wait: 0.5', 'say: Done.');
    await standIn.stop();
    // A spy keeps calls and results under the same index, so the position of the call with the
    // seven-minute delay also gives the handle it returned.
    const limit = armed.mock.results[armed.mock.calls.findIndex(([, ms]) => ms === 7 * 60_000)]!.value;
    // The service is still stopped here, so the limit must have been cleared when the agent
    // finished and not when the result was accepted. Otherwise a long outage could turn finished
    // work into a `limited` run.
    await expect.poll(() => disarmed.mock.calls.some(([timer]) => timer === limit)).toBe(true);
    await standIn.start();
    expect(await ended(runId)).toMatchObject({ state: 'completed' });
  });
});
