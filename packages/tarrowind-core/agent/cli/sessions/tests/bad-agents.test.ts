import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { AGENTS, driveSession, expectGone, print, standIn } from '../testing/drive-session.ts';
import { DEVICE } from '../wording.ts';

const SENTENCES = {
  Codex: {
    command: 'app-server',
    missing: 'The Codex connection stopped. Command outcome may be unknown.',
    endedEarly: 'The Codex connection stopped. Command outcome may be unknown.',
    deaf: 'Codex did not acknowledge the request. Its outcome is unknown; the command will not be retried automatically.',
    died: 'The local Codex connection stopped. Send a new message to reconnect.',
  },
  Claude: {
    command: '-p',
    missing: `Claude Code could not start on this ${DEVICE}.`,
    endedEarly: `Claude Code could not start this task on this ${DEVICE}.`,
    deaf: 'Claude Code did not acknowledge the message. Its outcome is unknown; the command will not be retried automatically.',
    died: 'The local Claude Code connection stopped. Send a new message to reconnect.',
  },
  Cursor: {
    command: 'acp',
    missing: `Cursor could not start this task on this ${DEVICE}.`,
    endedEarly: `Cursor could not start this task on this ${DEVICE}.`,
    deaf: `Cursor could not start this task on this ${DEVICE}.`,
    died: 'The local Cursor connection stopped. Send a new message to reconnect.',
  },
};

/** The step starts a program that would outlive the agent, and notes its id. */
const LEAVES_A_CHILD = 'run: sleep 600 >/dev/null 2>&1 & echo $! > child';
const childOf = (cwd: string) => Number(readFileSync(join(cwd, 'child'), 'utf8'));

describe.each(AGENTS)('%s', (name) => {
  const sentences = SENTENCES[name];

  test.each(['/no/such/program', '/no\0program'])('cannot be started as %j', async (executable) => {
    const { session } = driveSession(name, { executable });
    await expect(session.send('say: hello')).rejects.toThrow(sentences.missing);
    expect([session.snapshot().status, session.usable()]).toEqual(['error', false]);
  });

  test('prints garbage in place of its protocol, and ends', async () => {
    standIn(name).fault(sentences.command, { stdout: 'Segmentation fault\n{"id":\n[1]', exitCode: 139 });
    const { session, pids } = driveSession(name, { sessionGraceMs: 60_000 });
    await expect(session.send('say: hello')).rejects.toThrow(sentences.endedEarly);
    await expectGone(pids);
  });

  test('answers nothing', async () => {
    standIn(name).set({ session: 'deaf' });
    const { session, pids } = driveSession(name, { requestTimeoutMs: 200, sessionGraceMs: 60_000 });
    await expect(session.send('say: hello')).rejects.toThrow(sentences.deaf);
    await session.close();
    await expectGone(pids);
  });

  test('is closed while it answers nothing', async () => {
    const agent = standIn(name);
    agent.set({ session: 'deaf' });
    const { session, pids } = driveSession(name, { requestTimeoutMs: 600_000, sessionGraceMs: 60_000 });
    const refused = expect(session.send('say: hello')).rejects.toThrow(/connection (closed|stopped)/);
    await expect.poll(() => agent.received()).toHaveLength(1);
    await session.close();
    await refused;
    await expectGone(pids);
  });

  test('prints garbage, misshapen messages and a line of 50 MB in the middle of a turn', async () => {
    const { turn, texts } = driveSession(name);
    const misshapen = [
      { id: 2, result: null },
      { method: 'item/completed', params: { item: { type: 'fileChange', id: 7, changes: [null, { path: {} }] } } },
      {
        method: 'session/update',
        params: { sessionId: '$thread', update: { sessionUpdate: 'tool_call', locations: 3 } },
      },
      { type: 'assistant', message: { model: 7, content: [null, { type: 'text', text: {} }] } },
      { type: 'control_response', response: [] },
    ];
    const garbage = ['print: }{', 'print: null', 'print: ["x"]', ...misshapen.map(print), 'flood: 50'];
    expect(await turn(...garbage, 'say: still here')).toBe('idle');
    expect([texts('assistant'), texts('error')]).toEqual([['still here'], []]);
  });

  test('dies in the middle of a turn, and what it started goes with it', async () => {
    const { session, cwd, pids, answer, turnEnd, texts } = driveSession(name);
    await session.send(`${LEAVES_A_CHILD}\nsay: last words\nend: crash`);
    await answer('allow');

    expect(await turnEnd()).toBe('error');
    expect([texts('assistant'), texts('error')]).toEqual([['last words'], [sentences.died]]);
    expect([session.usable(), session.completionOutcome()]).toEqual([false, 'unknown']);
    await expectGone([...pids, childOf(cwd)]);
    await expect(session.send('say: again')).rejects.toThrow(name === 'Codex' ? 'unavailable' : sentences.died);
  });

  test('is killed while an approval waits, which nobody can answer after that', async () => {
    const { session, cwd, pids, asked, turnEnd } = driveSession(name);
    const { turn_id } = await session.send('run: echo a > never');
    const { id } = await asked();
    process.kill(pids[0]!, 'SIGKILL');
    expect(await turnEnd()).toBe('error');
    await expect(session.approve(id, 'allow', turn_id!)).rejects.toThrow('no longer waiting');
    expect(existsSync(join(cwd, 'never'))).toBe(false);
  });

  test('hangs in a turn, and ignores both the end of its input and SIGTERM', async () => {
    standIn(name).set({ session: 'stubborn' });
    const { session, cwd, pids, answer } = driveSession(name, { closeGraceMs: name === 'Codex' ? 2000 : 10 });
    await session.send(`${LEAVES_A_CHILD}\nwrite: hanging = now\nend: silence`);
    await answer('allow');
    await expect.poll(() => existsSync(join(cwd, 'hanging'))).toBe(true);
    await session.close();
    expect(standIn(name).log()).toContainEqual(expect.objectContaining({ event: 'ignored', detail: 'SIGTERM' }));
    await expectGone([...pids, childOf(cwd)]);
  });
});

test('a program that left the group and holds the output open does not hide that the agent died', async () => {
  const leave = `require('child_process').spawn('sleep', ['600'], { detached: true, stdio: 'inherit' })`;
  const script = `require('fs').writeFileSync('child', String(${leave}.pid)); process.exit(1)`;
  const { session, cwd } = driveSession('Codex', {
    spawnProcess: (_program, _args, options) => spawn(process.execPath, ['-e', script], options),
  });
  await expect(session.initialize()).rejects.toThrow(SENTENCES.Codex.endedEarly);
  process.kill(childOf(cwd), 'SIGKILL');
});
