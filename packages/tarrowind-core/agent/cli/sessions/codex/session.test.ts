/*
 * Drives whole Codex sessions against a program that plays Codex, and checks both what the session
 * sends and what it tells its owner. Each line of a sent message is a step for that program: it
 * runs a command, writes a file, waits, or prints a raw protocol message. `tell` and `ask` build
 * such printed messages, while `answers` and `sent` read back what the program received. Since
 * replies and notifications arrive on their own time, many checks poll or wait for the turn's end
 * first.
 */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { driveSession, expectGone, print, standIn, startSearchTool } from '../testing/drive-session.ts';

/**
 * Placeholders for the ids of the running thread and turn. The session compares both ids, so the
 * printed messages must carry the real ones to count as its own.
 */
const OWN = { threadId: '$thread', turnId: '$turn' };
const COMMAND = 'item/commandExecution/requestApproval';
const EDIT = 'item/fileChange/requestApproval';

/**
 * The given params come last, so a test can put another `threadId` or `turnId` in place of the own
 * ones.
 */
const tell = (method: string, params: object) => print({ method, params: { ...OWN, ...params } });
/**
 * The id makes it a request, which the session has to answer, where `tell` makes a notification.
 * Unless a test says otherwise, it concerns the item `i`.
 */
const ask = (id: unknown, method: string, params = {}) =>
  print({ id, method, params: { ...OWN, itemId: 'i', ...params } });
const edit = (id: string) => ({ type: 'fileChange', id, changes: [{ path: `${id}.md` }] });
/**
 * Requests and notifications of the session carry a method, its replies do not.
 */
const answers = () =>
  standIn('Codex')
    .received()
    .filter(({ method }) => !method);
/**
 * Finds the first message with this method, and throws if there was none.
 */
const sent = (method: string) =>
  standIn('Codex')
    .received()
    .find((message) => message.method === method).params;

test('keeps the thread in its sandbox, and resumes it without its history', async () => {
  const memoryServer = await startSearchTool();
  const first = driveSession('Codex', { selection: { model: 'stand-in-large', effort: 'low' }, memoryServer });
  await first.session.send('say: one', 'message-1');
  await first.turnEnd();
  const { cwd } = first;
  // The folder gets a Codex configuration between the two sessions, so it is there when the second
  // one looks up the folder's trust.
  writeFiles(cwd, { '.codex/config.toml': '' });
  await driveSession('Codex', { cwd, ownedThreadId: first.threads[0], continuingExisting: true }).session.initialize();

  expect(standIn('Codex').calls()[0]).toBe(
    'app-server --listen stdio:// -c sandbox_workspace_write.writable_roots=[] -c sandbox_workspace_write.network_access=false ' +
      `-c projects={"${cwd}"={trust_level="trusted"}}`,
  );
  const sandbox = { sandbox: 'workspace-write', approvalPolicy: 'on-request', approvalsReviewer: 'user' };
  const config = { 'mcp_servers.vextal_task': { required: true, enabled_tools: ['vextal_search'] } };
  expect(sent('thread/start')).toMatchObject({ ...sandbox, cwd, model: 'stand-in-large', config });
  expect(sent('turn/start')).toMatchObject({
    model: 'stand-in-large',
    effort: 'low',
    clientUserMessageId: 'message-1',
  });
  expect(sent('thread/resume')).toMatchObject({ ...sandbox, threadId: first.threads[0], excludeTurns: true });
  // A dot matches no line break, so both sentences must stand in one line of the instructions.
  expect(sent('thread/resume').developerInstructions).toMatch(
    /^Its owner is now continuing .* Where you work, read the AGENTS\.md/,
  );
});

// A missing account is refused unless Codex answers that it requires no OpenAI sign-in, as it does
// with a provider of its own.
test('needs an account only for the usual provider', async () => {
  standIn('Codex').set({ signedIn: false });
  await expect(driveSession('Codex').session.initialize()).rejects.toThrow('Sign in to Codex on this computer first.');
  standIn('Codex').set({ ownProvider: true });
  await expect(driveSession('Codex').session.initialize()).resolves.toBeUndefined();
});

// Both refusals come as errors to `thread/resume`; the connection picks the text by words in
// Codex's message. The first one speaks of an active writer.
test('tells a thread that is open elsewhere from one that Codex does not know', async () => {
  const { turn, threads } = driveSession('Codex');
  await turn('say: one');
  standIn('Codex').set({ session: 'open-elsewhere' });
  const resume = (ownedThreadId?: string) => driveSession('Codex', { ownedThreadId }).session.initialize();
  await expect(resume(threads[0])).rejects.toThrow('Close it there, wait a minute, then try again.');
  await expect(resume('unknown')).rejects.toThrow('Codex rejected the request.');
});

test('reports each item once, and nothing of other threads and turns', async () => {
  const { session, cwd, turn, texts } = driveSession('Codex');
  // Printed twice below with the same id, yet 'Finished webSearch' is expected once.
  const search = tell('item/completed', { item: { type: 'webSearch', id: 's' } });
  await turn(
    'run: echo hello',
    'write: a.md = text',
    search,
    search,
    tell('item/completed', { threadId: 'other', item: { type: 'agentMessage', id: 'm', text: 'foreign' } }),
    tell('turn/completed', { turn: { id: 'other', status: 'failed' } }),
    tell('model/rerouted', { toModel: 'fallback' }),
    tell('model/rerouted', { turnId: 'other', toModel: 'foreign' }),
    print({ method: 'error', params: { willRetry: true } }),
    ask('e', 'mcpServer/elicitation/request'),
  );
  // The first and last texts, which tell of the turn's start and end, are cut off.
  expect(texts().slice(1, -1)).toEqual([
    "Running: /bin/bash -lc 'echo hello'",
    "/bin/bash -lc 'echo hello'\nhello\n\nExit: 0",
    `Editing files: ${cwd}/a.md`,
    `Updated files: ${cwd}/a.md`,
    'Finished webSearch',
    'Codex is retrying a temporary problem.',
    expect.stringContaining('unsupported confirmation'),
  ]);
  // The failed end printed above names another turn, so it must not become this turn's outcome.
  expect(session.completionOutcome()).toBe('completed');
  // The reroute to 'foreign' carries the right thread but another turn, and so is missing here.
  expect(session.usage().reportedModels).toEqual(['stand-in-small', 'fallback']);
});

// Each request lacks something: 'unseen' names an item that was not told of, 'root' wants a whole
// root besides its edit, 'empty' has no command, 'large' has a very long one, and 'old' and
// 'foreign' belong to another turn or thread. The message itself contains those 64,000 characters,
// hence the raised input limit.
test('declines all that the owner could not judge', async () => {
  const { session, turn, texts } = driveSession('Codex', { maxInputChars: 128_000 });
  await turn(
    tell('item/started', { item: edit('seen') }),
    ask('unseen', EDIT),
    ask('root', EDIT, { itemId: 'seen', grantRoot: '/' }),
    ask('empty', COMMAND),
    ask('large', COMMAND, { command: 'x'.repeat(64_000) }),
    ask('old', COMMAND, { command: 'ls', turnId: 'other' }),
    ask('foreign', COMMAND, { command: 'ls', threadId: 'other' }),
    ask('input', 'item/tool/requestUserInput'),
    ask('more', 'item/permissions/requestApproval'),
  );
  // The last two requests are of other kinds and get replies of their own form: empty answers for
  // the input, an error for the permissions.
  const declined = ['unseen', 'root', 'empty', 'large', 'old', 'foreign'];
  await expect
    .poll(answers)
    .toEqual([
      ...declined.map((id) => ({ id, result: { decision: 'decline' } })),
      { id: 'input', result: { answers: {} } },
      { id: 'more', error: { code: -32601, message: 'This remote client does not grant additional permissions.' } },
    ]);
  expect([texts('error').length, session.completionOutcome()]).toEqual([7, 'unknown']);
});

test('shows the changes of an edit outside the folder, even after a hundred others', async () => {
  const { session, answer, turnEnd } = driveSession('Codex');
  const outside = join(temporaryFolder(), 'outside.md');
  // The 101 edits inside the folder ask for nothing, so the first approval to answer is that of
  // the edit outside.
  await session.send(`${'write: a.md = text\n'.repeat(101)}write: ${outside} = far away`);
  const view = await answer('allow');
  expect(view).toMatchObject({ tool: 'File changes', summary: 'Apply the requested file changes', detail: null });
  expect(JSON.parse(view.action!)).toMatchObject([{ path: outside, diff: 'far away\n' }]);
  await turnEnd();
  expect(session.completionOutcome()).toBe('completed');
});

// Eleven requests, `r0` to `r10`, come in one turn. The first ten fill the queue, and `r10` is
// declined at once without the owner seeing it.
test('lets ten requests wait, and takes an answer only with the id of the turn', async () => {
  const { session, asked, answer, texts } = driveSession('Codex');
  const requests = Array.from({ length: 11 }, (_, n) => ask(`r${n}`, COMMAND, { command: `command ${n}` }));
  await session.send([...requests, 'wait: 600'].join('\n'));
  await expect.poll(answers).toEqual([{ id: 'r10', result: { decision: 'decline' } }]);
  // This call leaves out the turn's id and is refused, but the request stays in the queue: the
  // loop below still finds `command 0` first.
  await expect(session.approve((await asked()).id, 'allow')).rejects.toThrow('no longer waiting');
  for (let n = 0; n < 10; n++) expect((await answer('allow')).action).toContain(`command ${n}`);
  expect(texts().slice(-2)).toEqual(['Waiting for your next approval.', 'Action approved once.']);
  // The step `wait: 600` keeps the turn open, so after the last answer the status goes back to
  // running.
  expect(session.snapshot().status).toBe('running');
});

test("puts a sub-agent's requests to the owner, and takes neither its words nor its end for the task's", async () => {
  const { session, asked, answer, turnEnd, texts } = driveSession('Codex');
  const sub = { threadId: 'sub', turnId: 'sub-turn' };
  // The thread `sub` becomes known by its activity item and `older` by the list of receivers;
  // without these two steps their requests would be declined. The end of the sub-agent's turn
  // bears the main turn's id on purpose, so that only its thread tells them apart.
  const steps = [
    tell('item/completed', { item: { type: 'subAgentActivity', id: 'a', agentThreadId: 'sub' } }),
    tell('item/completed', { item: { type: 'collabAgentToolCall', id: 'b', receiverThreadIds: ['older'] } }),
    tell('item/completed', { ...sub, item: { type: 'agentMessage', id: 'm', text: 'for the main agent' } }),
    tell('turn/completed', { ...sub, turn: { id: '$turn', status: 'completed' } }),
    tell('item/started', { ...sub, item: edit('sub-edit') }),
    ask('command', COMMAND, { ...sub, command: 'ls' }),
    ask('older', COMMAND, { threadId: 'older', turnId: 'older-turn', command: 'ls' }),
    ask('edit', EDIT, { ...sub, itemId: 'sub-edit' }),
    ask('left', COMMAND, { ...sub, command: 'ls' }),
  ];
  await session.send([...steps, 'wait: 600'].join('\n'));
  await answer('allow');
  await answer('allow');
  expect((await answer('allow')).action).toContain('sub-edit.md');
  // The request `left` must be waiting before the interrupt, since the test is about what becomes
  // of it: the turn's end declines it.
  await asked();
  await session.interrupt();
  await turnEnd();
  const decisions = () => answers().map(({ id, result }) => `${id} ${result.decision}`);
  await expect.poll(decisions).toEqual(['command accept', 'older accept', 'edit accept', 'left decline']);
  expect([texts('assistant'), texts('error')]).toEqual([[], []]);
});

test('has Codex end the commands of a turn itself, since not every system shows us all of them', async () => {
  standIn('Codex').set({ session: 'stubborn' });
  const { session, cwd, answer } = driveSession('Codex', {
    closeGraceMs: 10,
    // The variable is taken out of the environment, so the command's end has to come from Codex
    // and not from a search for the process family.
    spawnProcess: (program, args, options) =>
      spawn(program, args, { ...options, env: { ...options.env, [FAMILY_VARIABLE]: undefined } }),
  });
  // `exec` replaces the shell without changing its process id, so the file holds the id of `sleep`
  // itself.
  await session.send('run: echo $$ > pid && exec sleep 600');
  await answer('allow');
  // Gives false until the file exists, and 0 while it is still empty; the poll goes on in both
  // cases.
  const pid = () => existsSync(join(cwd, 'pid')) && Number(readFileSync(join(cwd, 'pid'), 'utf8'));
  await expect.poll(pid).toBeGreaterThan(0);
  // The turn is still running, so closing first asks Codex to interrupt it and to clean up the
  // thread's terminals.
  await session.close();
  await expectGone([Number(pid())]);
});
