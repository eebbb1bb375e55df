import { readdirSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { AGENTS, driveSession, expectGone, standIn, startSearchTool } from '../testing/drive-session.ts';

const NO_LONGER_WAITING = 'This approval is no longer waiting. Refresh the task.';

describe.each(AGENTS)('a session with %s', (name) => {
  test('does what the owner allows and nothing else, in one process that ends with it', async () => {
    const { session, cwd, events, pids, texts, asked, answer, turnEnd } = driveSession(name);
    const task = 'write: notes.md = text\nrun: echo a > allowed\nrun: echo b > declined';
    const { turn_id } = await session.send(task);
    const first = await asked();

    expect(session.snapshot()).toEqual({ status: 'needs_attention', turn_id });
    expect(first).toMatchObject({ action: expect.stringContaining('echo a > allowed') });
    expect(readdirSync(cwd)).toEqual(['notes.md']);
    await expect(session.approve('another', 'allow', turn_id!)).rejects.toThrow(NO_LONGER_WAITING);
    await expect(session.approve(first.id, 'allow', 'another')).rejects.toThrow('Refresh');
    await answer('allow');
    await expect(session.approve(first.id, 'allow', turn_id!)).rejects.toThrow(NO_LONGER_WAITING);
    await answer('deny');

    expect(await turnEnd()).toBe('idle');
    expect(session.completionOutcome()).toBe('completed');
    expect(readdirSync(cwd)).toEqual(['allowed', 'notes.md']);
    expect(texts('assistant')).toEqual(['That was not allowed, so I left it.']);
    expect(events[0]).toMatchObject({ text: `${name} is working.`, status: 'running', turn_id });
    expect(events.at(-1)).toMatchObject({ text: `${name} finished this turn.`, status: 'idle', turn_id: null });
    expect(session.close()).toBe(session.close());
    await session.close();
    expect([pids.length, session.usable(), session.pid?.()]).toEqual([1, false, undefined]);
    await expectGone(pids);
    await expect(session.send('say: again')).rejects.toThrow('unavailable');
  });

  test('goes on with a conversation in a new process, and tells neither its past nor its past usage', async () => {
    const first = driveSession(name);
    await first.turn('say: one');
    await first.session.close();
    const second = driveSession(name, { ownedThreadId: first.threads[0] });

    expect(await second.turn('say: two')).toBe('idle');
    expect(second.threads).toEqual(first.threads);
    expect(second.texts('assistant')).toEqual(['two']);
    expect(second.session.usage()).toEqual(first.session.usage());
    expect(second.session.usage()).toMatchObject(
      name === 'Cursor' ? { source: 'unavailable' } : { inputTokens: 2, reportedModels: ['stand-in-small'] },
    );
  });

  test('shows a command in the order in which it runs', async () => {
    const { session, asked } = driveSession(name);
    await session.send('run: node -e 0 # \b\u202eexe.txt\u2066');
    const view = await asked();
    expect(JSON.stringify(view)).not.toMatch(/[\u202e\u2066]/);
    expect(view.summary).not.toMatch(/\p{Cc}/u);
    expect(JSON.stringify(JSON.parse(view.action!))).toContain('\u202eexe.txt\u2066');
  });

  test('declines what its owner would see only in part, and goes on', async () => {
    const onPhone = name !== 'Codex';
    const most = onPhone ? 2000 - 'Run: '.length : 64_000;
    const { session, cwd, turn, texts, answer } = driveSession(name, { maxInputChars: 128_000 }, { onPhone });
    const runs = (length: number) => `run: ${'touch hidden #'.padEnd(length, '😀')}`;
    expect(await turn(runs(most + 1), 'say: on')).toBe('idle');
    expect([readdirSync(cwd), texts('error'), texts('assistant').at(-1)]).toEqual([
      [],
      [],
      expect.stringMatching(/on$/),
    ]);
    const reason = 'The proposed action is too large to review in Tarrowind. Split it into smaller actions.';
    expect(texts()).toContain(reason);
    // The others take no words with a "no".
    if (name === 'Claude') expect(JSON.stringify(standIn(name).received())).toContain(reason);
    if (!onPhone) return;
    await session.send(runs(most));
    expect((await answer('deny')).summary).toHaveLength(2000);
  });

  test('takes a message during a turn', async () => {
    const { session, asked, answer, texts } = driveSession(name);
    const { turn_id } = await session.send('run: true');
    await asked();
    await expect(session.send('say: no', 'id', 'another')).rejects.toThrow('The active turn changed.');
    expect(await session.send('say: heard', 'id', turn_id!)).toEqual({ status: 'needs_attention', turn_id });
    await answer('allow');
    await expect.poll(() => texts('assistant')).toEqual(['heard']);
  });

  test('stops a turn that waits for the owner, and then takes another', async () => {
    const { session, cwd, asked, turnEnd, reported, texts } = driveSession(name);
    await expect(session.interrupt()).rejects.toThrow('This task has no active turn to stop.');
    const { turn_id } = await session.send('run: echo a > never\nwait: 600');
    await asked();
    await expect(session.interrupt('another')).rejects.toThrow('The active turn changed. Refresh before stopping.');
    await session.interrupt(turn_id!);

    expect(await turnEnd()).toBe('interrupted');
    expect([texts().at(-1), session.completionOutcome()]).toEqual([`${name} stopped.`, 'unknown']);
    expect([session.pendingApproval(), readdirSync(cwd), texts('error')]).toEqual([null, [], []]);
    await session.send('say: more');
    await reported(`${name} finished this turn.`);
    expect(session.completionOutcome()).toBe('completed');
  });

  test('says no for an owner who does not answer in time', async () => {
    const { cwd, turn, texts } = driveSession(name, { approvalTimeoutMs: 20 });
    expect(await turn('run: echo a > never')).toBe('idle');
    expect(readdirSync(cwd)).toEqual([]);
    expect(texts()).toContain(
      name === 'Codex' ? 'Action declined.' : `No answer from Tarrowind, so ${name} was told no.`,
    );
  });

  test('declines when there is nobody to ask, and says so', async () => {
    const { session, cwd, turn, texts } = driveSession(name, { approvals: false }, { onPhone: true });
    expect(await turn('run: echo a > never')).toBe('idle');
    // Claude Code tells of it when the turn has ended, and also of what its user's own rules refuse.
    const [kind, outcome] = name === 'Claude' ? (['status', 'completed'] as const) : (['error', 'unknown'] as const);
    expect([readdirSync(cwd), session.completionOutcome()]).toEqual([[], outcome]);
    expect(texts(kind)).toContainEqual(expect.stringContaining('The request was declined.'));
    await turn('say: harmless');
    expect(session.completionOutcome()).toBe('completed');
  });

  test("calls the run's tools unasked, and has their token in no argument", async () => {
    const memoryServer = await startSearchTool();
    const { turn, texts } = driveSession(name, { memoryServer });
    expect(await turn('tool: vextal_search {"query":"login"}')).toBe('idle');
    expect(texts('assistant')).toEqual(['{"found":{"query":"login"}}']);
    expect(standIn(name).calls().join()).not.toContain(memoryServer.token);
  });

  test('tells a refused sign-in from another failure', async () => {
    const { session, events, turn, reported } = driveSession(name);
    expect(await turn('end: failed')).toBe('error');
    expect(events.at(-1)).toMatchObject({ kind: 'error', text: `${name} could not finish this turn.` });
    expect([events.at(-1)!.cause, session.usable()]).toEqual([undefined, true]);

    await session.send('end: signed-out');
    await expect.poll(() => events.at(-1)).toMatchObject({ cause: 'sign-in', turn_id: null });
    expect(events.at(-1)!.text).toMatch(`Sign in to ${name}`);
    expect(session.usable()).toBe(false);
    if (name === 'Codex') return reported('Codex is retrying a temporary problem.');
    expect(session.snapshot().status).toBe('needs_attention');
    await expect.poll(() => session.pid?.()).toBeUndefined();
    await expect(session.send('say: again')).rejects.toThrow('connection stopped. Send a new message to reconnect.');
  });

  test('starts no process for a bad message, a signed-out agent or a session that was closed meanwhile', async () => {
    const signedOut = driveSession(name, { signedIn: async () => false });
    for (const text of [' \n', 'x'.repeat(10_001)]) {
      await expect(signedOut.session.send(text)).rejects.toThrow('Enter a message of at most 10,000 characters.');
    }
    await expect(signedOut.session.send('x'.repeat(10_000))).rejects.toThrow(`Sign in to ${name}`);
    expect([signedOut.session.snapshot().status, signedOut.session.usable()]).toEqual(['error', false]);

    const check = Promise.withResolvers<boolean>();
    const closed = driveSession(name, { signedIn: () => check.promise });
    const starting = closed.session.initialize();
    await closed.session.close();
    check.resolve(true);
    await expect(starting).rejects.toThrow(/closed|unavailable/);
    expect([...signedOut.pids, ...closed.pids]).toEqual([]);
  });

  test('shares one start, and undoes it when the conversation cannot be noted', async () => {
    const shared = driveSession(name);
    await Promise.all([shared.session.initialize(), shared.session.initialize()]);
    expect([shared.pids.length, shared.threads.length]).toEqual([1, 1]);

    const failure = new Error('The disk is full.');
    const { session, pids } = driveSession(name, { onThread: () => Promise.reject(failure) });
    await expect(session.send('say: never')).rejects.toBe(failure);
    expect(session.snapshot()).toEqual({ status: 'error', turn_id: null });
    await (name === 'Claude' ? expect(pids).toEqual([]) : expectGone(pids));
  });
});
