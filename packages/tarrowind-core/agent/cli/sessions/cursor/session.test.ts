/*
 * Drives whole Cursor sessions, and one bare connection, against a program that plays the agent
 * and follows instructions in the message text. A test sends lines such as `run: true` or a ready
 * protocol message, then checks the events, the status or the replies that the program recorded.
 * Those replies cross between processes, so several tests poll for them instead of looking once.
 */
import { getEventListeners } from 'node:events';
import { expect, test } from 'vitest';
import type { Message } from '../lines.ts';
import { driveSession, expectGone, print, standIn, startSearchTool } from '../testing/drive-session.ts';
import { DEVICE } from '../wording.ts';
import { connectCursorAcp } from './acp-connection.ts';

const option = (optionId: string, kind: string) => ({ optionId, name: optionId, kind });
/**
 * The lasting option stands first, so a choice by position instead of by kind would show up as
 * "always" in the answers.
 */
const YES_OR_NO = [option('always', 'allow_always'), option('yes', 'allow_once'), option('no', 'reject_once')];

const update = (fields: object) =>
  print({ method: 'session/update', params: { sessionId: '$thread', update: fields } });
const ask = (id: string, toolCall: object, options = YES_OR_NO) =>
  print({ id, method: 'session/request_permission', params: { sessionId: '$thread', toolCall, options } });
/**
 * A recorded message without a method is a reply of ours. Each becomes "id: result", taking the
 * error code first, then the chosen option, then the bare outcome: "plain: yes", "0: cancelled" or
 * "0: -32601".
 */
const answers = () =>
  standIn('Cursor')
    .received()
    .filter(({ method }) => !method)
    .map(({ id, result, error }) => `${id}: ${error?.code ?? result.outcome.optionId ?? result.outcome.outcome}`);
const prompts = () =>
  standIn('Cursor')
    .received()
    .flatMap(({ params }) => params?.prompt?.[0].text ?? []);

test('says why it cannot start', async () => {
  const start = (options: object) => driveSession('Cursor', options).session.initialize();
  await expect(start({ ownedThreadId: '../x' })).rejects.toThrow('its chat is not recognized.');
  // Twelve permitted characters pass the pattern for chat ids, so this failure has to come from
  // the agent and not from the check of the id.
  await expect(start({ ownedThreadId: 'unknown-chat' })).rejects.toThrow(`could not open this task on this ${DEVICE}.`);
  standIn('Cursor').set({ session: 'broken-tools' });
  await expect(start({ memoryServer: await startSearchTool() })).rejects.toThrow('Update Cursor CLI');
  standIn('Cursor').set({ signedIn: false });
  await expect(start({ selection: { model: 'm' } })).rejects.toMatchObject({ code: 'NATIVE_CLI_SIGN_IN' });
  // The model option has to stand before the `acp` command.
  expect(standIn('Cursor').calls().at(-1)).toBe('--model m acp');
});

test('knows a refused sign-in by its code, whatever the words', async () => {
  const { events, turn } = driveSession('Cursor');
  // The connection numbers its requests from 1: initialize, authenticate, session/new, then the
  // prompt as 4. The printed error therefore answers the running prompt. Its message "No." matches
  // none of the sign-in words, which leaves the code -32000 as the sole sign.
  await turn(print({ id: 4, error: { code: -32000, message: 'No.' } }), 'end: silence');
  expect(events.at(-1)).toMatchObject({ cause: 'sign-in', status: 'needs_attention' });
});

test('holds five messages back and sends them as one, even after a refusal, but not after a stop', async () => {
  const { session, answer, asked, reported, turnEnd } = driveSession('Cursor');
  // The unanswered permission request keeps this turn open, so the five letters that follow have
  // to wait and the sixth is refused.
  await session.send('run: true\nend: refusal');
  for (const text of 'abcde') await session.send(text);
  await expect(session.send('f')).rejects.toThrow('Several messages are already waiting for Cursor.');
  await answer('allow');
  await reported('Cursor finished this turn.');

  await session.send('run: true');
  await asked();
  await session.send('dropped');
  await session.interrupt();
  expect(await turnEnd()).toBe('interrupted');
  // `slice(1)` leaves out the prompt that opened the test. The five letters arrive as one prompt
  // joined by blank lines, and "dropped" is absent because the interrupt discarded it.
  expect(prompts().slice(1)).toEqual(['a\n\nb\n\nc\n\nd\n\ne', 'run: true']);
  await expect.poll(answers).toEqual(['0: allow-once', '1: cancelled']);
});

test('answers "cancelled" to the requests that wait when it is closed, and to one that crosses a stop', async () => {
  // The long grace period keeps `close` waiting, so the cancellation can be seen while the agent
  // still lives; the test then ends the process itself to let `close` complete.
  const { session, pids, asked } = driveSession('Cursor', { closeGraceMs: 60_000 });
  await session.send('run: true');
  await asked();
  const closing = session.close();
  await expect.poll(answers).toEqual(['0: cancelled']);
  process.kill(pids[0]!, 'SIGTERM');
  await closing;

  standIn('Cursor').clearCalls();
  const crossed = driveSession('Cursor');
  await crossed.session.initialize();
  // Freezing the agent lets the message and the stop both be sent before it can act. Once it
  // resumes, its request reaches a session that is already stopping, which is the crossing to be
  // tested.
  process.kill(crossed.pids[0]!, 'SIGSTOP');
  await crossed.session.send(ask('late', { title: 'x' }));
  await crossed.session.interrupt();
  process.kill(crossed.pids[0]!, 'SIGCONT');
  await expect.poll(answers).toEqual(['late: cancelled']);
});

test('tells a limit from a finished turn', async () => {
  const { session, turn } = driveSession('Cursor');
  // The status is "idle" after a limit too, so a caller has to ask `completionOutcome` to tell the
  // two apart.
  expect([await turn('end: limit'), session.completionOutcome()]).toEqual(['idle', 'limited']);
});

test('reports the reply in paragraphs between the calls, and an edit again once it has a file', async () => {
  const { turn, texts } = driveSession('Cursor');
  await turn(
    'say: First.',
    'write: src/a.md = text',
    update({ sessionUpdate: 'tool_call', toolCallId: 's', kind: 'execute', title: '`ls`' }),
    update({ sessionUpdate: 'tool_call_update', toolCallId: 'unknown', title: 'nothing' }),
    'question: Which?',
    'say: Last.',
  );
  // The first and last texts are left out. The edit appears twice, at first without a file and
  // then with its path, while the update for an unannounced call adds nothing.
  expect(texts().slice(1, -1)).toEqual(['First.', 'Edit File', 'Edit src/a.md', 'Running: ls', 'Last.']);
  // The question is a request with a method this client does not support, hence "method not found"
  // instead of an option.
  expect(answers()).toEqual(['0: -32601']);
});

test('keeps the first 200,000 characters of a reply', async () => {
  const { session, events, answer, turnEnd } = driveSession('Cursor', {
    maxInputChars: 128_000,
    maxEventChars: 512_000,
  });
  // The text is 7 × 7,000 = 49,000 characters when sent, within the input limit. It passes 200,000
  // once the agent puts the chat's id in place of each `$thread`, which takes an id of at least 29
  // characters.
  const line = {
    method: 'session/update',
    params: {
      sessionId: '$thread',
      update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '$thread'.repeat(7000) } },
    },
  };
  await session.send(`${print(line)}\nrun: true`);
  await answer('deny');
  await turnEnd();
  const reply = events.find(({ kind }) => kind === 'assistant')!;
  expect([reply.text.length, reply.truncated]).toEqual([200_000, true]);
});

test("lets only a plain call of the run's own tools pass without the owner", async () => {
  // With approvals off, whatever is not recognized as the run's own tool is denied at once, so no
  // request waits for an owner.
  const { turn } = driveSession('Cursor', { memoryServer: await startSearchTool(), approvals: false });
  const own = { providerIdentifier: 'vextal_task', toolName: 'vextal_search' };
  const call = (id: string, rawInput: object, asked: object = {}) => [
    update({ sessionUpdate: 'tool_call', toolCallId: id, rawInput }),
    ask(id, { toolCallId: id, ...asked }),
  ];
  // Each call after "plain" breaks one condition: an extra path, a tool not offered, another
  // server in the announcement, a request whose input no longer names the tool, another kind, and
  // no announcement.
  await turn(
    ...call('plain', own),
    ...call('path', { ...own, path: '/etc/passwd' }),
    ...call('not offered', { ...own, toolName: 'write_memory' }),
    ...call('other server', { ...own, providerIdentifier: 'other' }, { rawInput: own }),
    ...call('other input', own, { rawInput: {} }),
    ...call('other kind', own, { kind: 'execute' }),
    ask('unannounced', { toolCallId: 'new', rawInput: own }),
  );
  // Waiting for all seven replies matters, because the filter below would also pass if later
  // requests were still unanswered.
  await expect.poll(answers).toHaveLength(7);
  expect(answers().filter((answer) => !answer.endsWith(': no'))).toEqual(['plain: yes']);
});

test('shows what allowing would mean, and rejects what cannot be allowed once', async () => {
  const { session, answer } = driveSession('Cursor');
  const content = [{ type: 'diff' }, { type: 'content', content: { type: 'text', text: ' Which colour? ' } }];
  // The first request has no once-only way to allow and is rejected without being shown. The
  // second has no way to reject, so the owner's "deny" goes out as "cancelled". The third offers
  // two answers, of which "allow" picks "Red".
  const steps = [
    ask('only always', { title: 'x' }, [option('always', 'allow_always'), option('no', 'reject_once')]),
    ask('fetch', { toolCallId: 'other', kind: 'fetch', title: 'Fetch https://example.test' }, [
      option('yes', 'allow_once'),
    ]),
    ask('question', { title: 'Ask', content }, [option('Red', 'allow_once'), option('Blue', 'allow_once')]),
  ];
  await session.send([...steps, 'wait: 600'].join('\n'));
  expect(await answer('deny')).toMatchObject({ tool: 'Fetch', summary: 'Fetch https://example.test', detail: null });
  // The diff part is skipped and the text is trimmed before it follows the note about the chosen
  // answer.
  expect(await answer('allow')).toMatchObject({ tool: 'Tool', detail: 'Allowing answers “Red”. Which colour?' });
  await expect.poll(answers).toEqual(['only always: no', 'fetch: cancelled', 'question: Red']);
});

test("a connection by itself reads a chat's history", async () => {
  const { turn, threads, cwd } = driveSession('Cursor');
  await turn('say: one');
  const updates: Message[] = [];
  // No `request` handler is given, so the connection itself would refuse anything the agent asks.
  const handlers = { notification: (_method: string, params: Message) => updates.push(params) };
  const { signal } = new AbortController();
  const connection = await connectCursorAcp({ executable: standIn('Cursor').program, cwd, handlers }, signal);
  const { pid } = connection;
  await connection.request('session/load', { sessionId: threads[0], cwd, mcpServers: [] });
  await expect(connection.request('no/such', {})).rejects.toMatchObject({ name: 'AcpError', code: -32601 });
  await connection.close(500);

  // Loading the chat replays the prompt "say: one" and then the reply "one", both as update
  // notifications.
  expect(updates).toMatchObject(['say: one', 'one'].map((text) => ({ update: { content: { text } } })));
  await expectGone([pid!]);
  // A signal can outlive many connections, so an ended one must have taken its abort listener
  // away.
  expect(getEventListeners(signal, 'abort')).toEqual([]);
  await expect(connection.request('session/list', {})).rejects.toThrow('The agent connection is closed.');
});
