import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { stillRunning, uniqueSleep } from '@tarrowind/shared/testing/running-sleeps.ts';
import { expect, test } from 'vitest';
import { driveSession, expectGone, print, standIn, startSearchTool } from '../testing/drive-session.ts';
import { DEVICE } from '../wording.ts';
import { claudeToolSummary } from './tool-texts.ts';

const ask = (id: string, tool_name: string, input = {}, subtype = 'can_use_tool') =>
  print({ type: 'control_request', request_id: id, request: { subtype, tool_name, input, tool_use_id: id } });
const answers = () =>
  standIn('Claude')
    .received()
    .flatMap(({ response }) =>
      response ? `${response.request_id}: ${response.error ?? response.response.message}` : [],
    );

test('is started with its arguments, apart from any other Claude Code, and leaves no token on the disk', async () => {
  process.env.CLAUDECODE = '1';
  const memoryServer = await startSearchTool();
  const selection = { model: 'stand-in-large', effort: 'low' };
  const { session, cwd, threads, turn } = driveSession('Claude', { memoryServer, selection });
  await turn('say: hello');
  const { args, variables } = standIn('Claude').log()[0]!.detail;
  const [instructions, settings, config] = [args[13]!, args[23]!, args[25]!];

  expect(args.join(' ').replace(instructions, '…').replace(settings, '{…}')).toBe(
    `-p --session-id ${threads[0]} --input-format stream-json --output-format stream-json --verbose --permission-mode acceptEdits --permission-prompt-tool stdio --append-system-prompt … --model stand-in-large --effort low --setting-sources user --add-dir ${cwd} --settings {…} --mcp-config ${config} --allowedTools mcp__vextal_task__vextal_search`,
  );
  expect(instructions).toMatch(
    /sent to Vextal Tarrowind to allow .* answers from Tarrowind\. Where you work, read CLAUDE\.local\.md/,
  );
  expect(variables).toContain('VEXTAL_REMOTE_CONTROL_MANAGED');
  expect(variables).not.toContain('CLAUDECODE');
  expect(existsSync(config)).toBe(true);
  await turn('end: crash');
  await expect.poll(() => existsSync(dirname(config))).toBe(false);
  expect(session.usable()).toBe(false);
});

test.each([
  ['rejected', 'the very key', false],
  ['rejected', 'another key', true],
  ['approved', 'the very key', true],
])('where its person has %s %s, whether it is given the key is %s', async (answer, noted, isGiven) => {
  const key = (name: string) => `sk-ant-api03-${'a'.repeat(80)}${name.padStart(20, '-')}`;
  process.env.ANTHROPIC_API_KEY = key('the very key');
  writeFiles(homedir(), {
    '.claude.json': JSON.stringify({ customApiKeyResponses: { [answer]: [key(noted).slice(-20)] } }),
  });
  await driveSession('Claude').turn('say: hello');
  expect(standIn('Claude').log()[0]?.detail.variables?.includes('ANTHROPIC_API_KEY')).toBe(isGiven);
});

test.each([1, 60_000])(
  'says that it could not open an unknown session, with a grace of %i ms',
  async (sessionGraceMs) => {
    const { session, pids, texts } = driveSession('Claude', { ownedThreadId: randomUUID(), sessionGraceMs });
    await expect(session.send('say: hello')).rejects.toThrow(`Claude Code could not open this task on this ${DEVICE}.`);
    expect(texts()).not.toContain('Claude could not finish this turn.');
    await expectGone(pids);
  },
);

test('takes no option for the session to continue', async () => {
  const { session, pids } = driveSession('Claude', { ownedThreadId: '--dangerously-skip-permissions' });
  await expect(session.initialize()).rejects.toThrow('its session is not recognized.');
  expect(pids).toEqual([]);
});

test('ends a program that opens another session, at the start or later', async () => {
  const later = driveSession('Claude');
  expect(await later.turn(print({ type: 'system', session_id: randomUUID() }), 'say: foreign', 'wait: 600')).toBe(
    'error',
  );
  await expectGone(later.pids);
  expect(later.texts().slice(1)).toEqual([expect.stringContaining('opened a different session')]);

  standIn('Claude').set({ session: 'another-id' });
  standIn('Claude').clearCalls();
  const { session } = driveSession('Claude', { sessionGraceMs: 60_000 });
  await expect(session.send('say: never')).rejects.toThrow('opened a different session');
  expect(standIn('Claude').received()).toEqual([]);
});

test('starts with a program that is silent until the first message', async () => {
  standIn('Claude').set({ session: 'silent' });
  expect(await driveSession('Claude', { sessionGraceMs: 1 }).turn('say: hello')).toBe('idle');
});

test('follows the turn that Claude begins for a message that the stopped turn had not read', async () => {
  const { session, events, reported } = driveSession('Claude');
  const { turn_id } = await session.send('wait: 600');
  await session.send('say: later');
  await session.interrupt();
  await reported('Claude finished this turn.');
  const later = events.find(({ text }) => text === 'later')!;
  expect([later.status, later.turn_id === turn_id, session.completionOutcome()]).toEqual([
    'running',
    false,
    'completed',
  ]);
});

test('a failed turn ends what it has left in the background, and nothing of a finished one', async () => {
  const { turn } = driveSession('Claude');
  const [kept, own] = [uniqueSleep(), uniqueSleep()];
  await turn(`serve: ${kept}`);
  await turn(`serve: ${own}`, 'wait: 1', 'end: failed');
  await expect.poll(() => stillRunning(kept, own)).toEqual([kept]);
});

test('stops the turn when it is closed, and still learns its usage', async () => {
  const { session, reported } = driveSession('Claude', { closeGraceMs: 60_000 });
  await session.send('say: begun\nwait: 600');
  await reported('begun');
  await session.close();
  expect(session.snapshot().status).toBe('interrupted');
  expect(session.usage()).toMatchObject({ source: 'claude-turn-result', outputTokens: 2 });
});

test("tells of retries, keeps Claude's words as they are, and passes on none of a sub-agent's", async () => {
  const { turn, texts } = driveSession('Claude');
  await turn(
    print({ type: 'system', subtype: 'api_retry', error_status: 401 }),
    print({ type: 'assistant', parent_tool_use_id: 't', message: { content: 'for the main agent' } }),
    'run: echo your phone',
    'say: Open it on your phone.',
  );
  expect(texts().slice(1, -1)).toEqual([
    'Claude’s provider refused its sign-in. Claude is retrying.',
    'Running: echo your phone',
    'Open it on your phone.',
  ]);
});

test('answers by itself what the owner cannot be asked', async () => {
  const { session } = driveSession('Claude', { maxInputChars: 128_000 });
  const waiting = Array.from({ length: 11 }, (_, n) => ask(`r${n}`, 'Bash'));
  const large = ask('large', 'Write', { content: 'x'.repeat(64_000) });
  await session.send(
    [ask('q', 'AskUserQuestion'), large, ask('h', '', {}, 'hook'), ...waiting, 'wait: 600'].join('\n'),
  );
  await expect
    .poll(answers)
    .toEqual([
      'q: Ask this in your reply instead. The owner reads it in Tarrowind and answers there.',
      'large: The proposed action is too large to review in Tarrowind. Split it into smaller actions.',
      'h: This remote client does not support that request.',
      'r10: Too many requests are already waiting for the owner. Try again later.',
    ]);
  await session.interrupt();
  expect(answers().slice(4)).toEqual(waiting.slice(1).map((_, n) => `r${n}: The owner stopped this task.`));
});

test('asks on the phone one request after the other, without the action, and allows its whole input', async () => {
  const { session, answer, texts } = driveSession('Claude', {}, { onPhone: true });
  const input = { command: 'ls', description: ` ${'d'.repeat(600)}` };
  const steps = [ask('a', 'Bash', input), ask('b', 'Read')];
  await session.send([...steps, 'say: asked', 'wait: 600'].join('\n'));
  await expect.poll(texts).toContain('asked');
  expect(await answer('allow')).toEqual({
    id: expect.any(String),
    tool: 'Bash',
    summary: 'Run: ls',
    detail: 'd'.repeat(500),
  });
  await answer('deny');
  expect(texts('status').slice(1)).toEqual([
    'Waiting for your approval. Run: ls',
    'Allowed from your phone.',
    'Waiting for your approval. Read a file',
    'Denied from your phone.',
  ]);
  expect(session.snapshot().status).toBe('running');
  await expect.poll(answers).toContain('b: The owner denied this from their phone.');
  const [allowed] = standIn('Claude')
    .received()
    .flatMap(({ response }) => (response?.request_id === 'a' ? response.response : []));
  expect(allowed).toEqual({ behavior: 'allow', updatedInput: input });
});

test('names five of the tools that its user’s own rules refused, and has still completed its turn', async () => {
  const { session, texts } = driveSession('Claude');
  const permission_denials = [...'AABCDEF'].map((tool_name, n) => ({ tool_name, tool_use_id: `t${n}` }));
  await session.send(`${print({ type: 'result', subtype: 'success', permission_denials })}\nend: silence`);
  await expect.poll(() => session.completionOutcome()).toBe('completed');
  expect(texts('status')).toContainEqual(expect.stringMatching(/^Claude needed approval for A, B, C, D, E, which/));
  expect(texts('error')).toEqual([]);
});

test.each([
  ['Write', { file_path: '/work/app/src/a.ts' }, 'Write src/a.ts'],
  ['Bash', { command: ['rm', 'a b'] }, 'Run: ["rm","a b"]'],
  ['Write', { file_path: '/work/app-2/a.ts' }, 'Write /work/app-2/a.ts'],
  ['Read', { file_path: '../secret' }, 'Read ../secret'],
  ['NotebookEdit', { notebook_path: ' n.ipynb ' }, 'Edit n.ipynb'],
  ['Bash', { command: ' ' }, 'Run a shell command'],
  ['WebFetch', {}, 'Fetch a web page'],
  ['WebSearch', { query: 'tides' }, 'Search the web for “tides”'],
  ['mcp__my_server__find__all', {}, 'Use find__all (my_server)'],
])('sums up %s with %j', (tool, input, summary) => {
  expect(claudeToolSummary(tool, input, '/work/app')).toBe(summary);
});
