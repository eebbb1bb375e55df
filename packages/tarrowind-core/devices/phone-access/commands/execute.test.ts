/*
 * Plays the phone and the service against a started phone access, and checks what comes back:
 * results, statuses, error texts, the journal and the requests that the agents received. The
 * prompts are small scripts, such as "say:", "run:" or "end:", which decide what an agent does in
 * its turn. Commands are sent through phone; answered() then waits for the command's result and
 * ended() for the state and events after it, so most tests go on only when the previous step has
 * settled. Processes that must live or die are followed by sleep commands unique to the test.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { stillRunning, uniqueSleep } from '@tarrowind/shared/testing/running-sleeps.ts';
import { tellServiceTime } from '@tarrowind/shared/testing/tell-service-time.ts';
import type { SentCommand } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import { describe, expect, test } from 'vitest';
import { expectTrustToDecide } from '../../../agent/cli/sessions/testing/untrusted-clone.ts';
import { startPhoneAccess } from '../testing/start-phone-access.ts';

describe.each(codingCliIds)('a task of %s', (provider) => {
  test('is started, stopped with its command, and continued in the same conversation after a restart', async () => {
    const app = await startPhoneAccess();
    const { phone, cwd } = app;
    const command = uniqueSleep();
    const task = await phone.start(provider, `write: notes.md = hello\nsay: working\nrun: ${command}`);
    // Cursor asks before it runs the command, so without this answer the wait below would not end.
    if (provider === 'cursor') {
      await app.taskWhen(task, ({ approval }) => approval);
      await phone.answer(task, 'allow');
    }
    // The stop must meet a running command, or the empty list after it would prove nothing.
    await app.until(() => stillRunning(command).length);
    expect(existsSync(join(cwd, 'notes.md'))).toBe(true);
    expect(await app.ended(await phone.stop(task))).toMatchObject({ status: 'interrupted' });
    expect(stillRunning(command)).toEqual([]);
    // A second stop finds the session already stopped and is answered as a success, without
    // reaching an agent.
    expect(await app.answered(await phone.stop(task))).toBe('succeeded');
    expect(await app.ended(await phone.send(task, 'say: again'))).toMatchObject({ status: 'idle' });
    expect(await phone.texts(task, 'error')).toEqual([]);
    const before = (await app.journal()).sessions[task.session_id]!.thread_id!;

    const again = await app.restart();
    // After the restart no agent is open for the task, so the stop fails. The task stays idle all
    // the same, because a failed interrupt leaves the snapshot as it was.
    const lateStop = await phone.stop(task);
    expect([await again.answered(lateStop), await again.ended(lateStop)]).toMatchObject(['failed', { status: 'idle' }]);
    expect(await again.ended(await phone.send(task, `say: this is ${before}`))).toMatchObject({ status: 'idle' });
    expect(await phone.texts(task, 'error')).toEqual([
      'The local task connection is unavailable; no stop was claimed.',
    ]);
    // The prompt contained the real thread id, yet the phone reads "[id]" in its place. The
    // journal keeps the real one, which the next line compares to prove that the conversation is
    // the same.
    expect((await phone.texts(task, 'assistant')).at(-1)).toBe('this is [id]');
    expect((await again.journal()).sessions[task.session_id]!.thread_id).toBe(before);
  });
});

test.each(['claude-code', 'cursor'] as const)(
  '%s waits for an approval, which a refused command does not end',
  async (provider) => {
    const { phone, cwd, taskWhen, answered, ended } = await startPhoneAccess();
    const task = await phone.start(provider, 'run: echo a > a.txt\nsay: done');
    const waiting = await taskWhen(task, ({ approval }) => approval);
    // A random id matches no waiting approval, so the answer fails and the real approval must stay
    // open.
    expect(
      await answered(await phone.command(task, { kind: 'approve', approval_id: randomUUID(), decision: 'allow' })),
    ).toBe('failed');
    // A start for a task that already exists is refused. As a turn is active, the refusal does not
    // turn the status into an error, and the same turn_id is still waiting.
    expect(await answered(await phone.command(task, { kind: 'start', text: 'say: again' }))).toBe('failed');
    expect(await phone.task(task)).toMatchObject({ status: 'needs_attention', turn_id: waiting.turn_id });
    expect(existsSync(join(cwd, 'a.txt'))).toBe(false);

    expect(await ended(await phone.answer(task, 'allow'))).toMatchObject({ status: 'idle', approval: null });
    expect(existsSync(join(cwd, 'a.txt'))).toBe(true);
  },
);

test('a command is run in its time, though this clock is an hour ahead of the service’s', async () => {
  const { phone, standIn, ended } = await startPhoneAccess();
  await standIn.switches({ deviceClockAheadMs: -3_600_000 });
  tellServiceTime(-3_600_000);
  // If this clock says 12:00:00, the service's says 11:00:00. The command expires 3,500 seconds
  // before this clock's time, at 11:01:40, which is past for this computer but still 100 seconds
  // ahead for the service.
  const expires_at = new Date(Date.now() - 3_500_000).toISOString();
  expect(await ended(await phone.start('codex', 'say: done', { expires_at }))).toMatchObject({ status: 'idle' });
});

test.each(['claude-code', 'codex'] as const)(
  '%s starts what a cloned repository brings only where its owner has trusted that',
  async (provider) => {
    const { phone, cwd, ended } = await startPhoneAccess();
    await expectTrustToDecide(provider, cwd, async () => ended(await phone.start(provider, 'say: done')));
  },
);

test('an approval does not name the conversation either', async () => {
  const { phone, ended, taskWhen, journal } = await startPhoneAccess();
  const task = await phone.start('claude-code', 'say: hello');
  await ended(task);
  // The thread id exists only once the first turn has ended, hence the wait above. It is put into
  // the command so that the approval's summary would show it if it were not replaced.
  await phone.send(task, `run: cat ${(await journal()).sessions[task.session_id]!.thread_id}.jsonl`);
  const { approval } = await taskWhen(task, ({ approval }) => approval);
  expect(approval!.summary).toContain('cat [id].jsonl');
});

test('Codex, and any agent where the service takes no approvals, is refused what it asks for', async () => {
  const { phone, standIn, cwd, ended } = await startPhoneAccess();
  await ended(await phone.start('codex', 'run: echo a > a.txt'));
  // From here on the service takes no approvals, so Claude has nobody to ask and must be refused
  // like Codex before it.
  await standIn.switches({ phoneFeatures: [] });
  await ended(await phone.start('claude-code', 'run: echo a > a.txt'));
  // Both turns would write the same file, so its absence covers both refusals.
  expect(existsSync(join(cwd, 'a.txt'))).toBe(false);
  expect((await standIn.requests({ path: '/agent-control/worker/events' })).at(-1)!.body).not.toHaveProperty(
    'approval',
  );
});

test('a disk that fails is told without this computer’s folders', async () => {
  const { phone, answered } = await startPhoneAccess();
  let writes = 0;
  watchEffects(({ kind, path }) => {
    // Only renames in the journal's state are counted, and only the second one fails. The first
    // lets the command be recorded, and the later ones work again, so that the failure itself can
    // be saved and sent.
    if (kind !== 'rename' || !path.includes('remote-control-state') || ++writes !== 2) return;
    // The message holds the path on purpose. The syscall field is what makes the runner replace
    // the message by its fixed sentence.
    throw Object.assign(new Error(`EIO: i/o error, rename '${path}'`), { code: 'EIO', syscall: 'rename' });
  });
  const task = await phone.start('codex', 'say: hello');
  expect(await answered(task)).toBe('failed');
  expect(await phone.texts(task, 'error')).toEqual(['The local command could not be completed.']);
});

// Codex and Claude leave a process behind through "serve"; Cursor does so through a shell command
// put in the background, which needs an approval first.
test.each([
  ['codex', 'serve: $command', 'limit'],
  ['claude-code', 'serve: $command', 'limit'],
  ['cursor', 'run: $command > /dev/null 2>&1 &', 'crash'],
] as const)('%s: what "%s" left running outlives a later message that ends by a %s, but no stop', async (...given) => {
  const [provider, step, end] = given;
  const { phone, ended, taskWhen } = await startPhoneAccess();
  // The first message starts kept, the later one starts own, so the two can be told apart when the
  // later turn fails.
  const [kept, own] = [uniqueSleep(), uniqueSleep()];
  const perform = async (sent: SentCommand) => {
    if (step.startsWith('run')) {
      await taskWhen(sent, ({ approval }) => approval);
      await phone.answer(sent, 'allow');
    }
    return ended(sent);
  };
  const task = await phone.start(provider, step.replace('$command', kept));
  expect(await perform(task)).toMatchObject({ status: 'idle' });
  // For Codex this becomes three steps: serve the second sleep, wait, then end by a limit.
  const failing = await phone.send(task, `${step.replace('$command', own)}\nwait: 1\nend: ${end}`);
  expect(await perform(failing)).toMatchObject({ status: 'error' });
  expect(await ended(await phone.send(task, 'say: back'))).toMatchObject({ status: 'idle' });
  expect(await phone.texts(task, 'assistant')).toEqual(['back']);
  // The failed turn takes its own process with it, but not the one that an earlier, finished turn
  // had left.
  expect(stillRunning(kept, own)).toEqual([kept]);

  // The turn must have its id before the stop is sent, so that the stop meets a running turn.
  // Unlike the failure above, it also ends what older turns had left.
  await taskWhen(await phone.send(task, 'wait: 600'), ({ turn_id }) => turn_id);
  await ended(await phone.stop(task));
  expect(stillRunning(kept, own)).toEqual([]);
});

test('a Codex whose sign-in was refused is started anew, though it has left a server running', async () => {
  const { phone, ended, agents } = await startPhoneAccess();
  const task = await phone.start('codex', 'serve: sleep 600');
  await ended(task);
  await ended(await phone.send(task, 'end: signed-out'));
  expect(await ended(await phone.send(task, 'say: back'))).toMatchObject({ status: 'idle' });
  const turns = agents.codex.log().filter(({ detail }) => JSON.stringify(detail).includes('turn/start'));
  // Three turns were started. The first two share a process; the third, after the refused sign-in,
  // has another pid, which gives true, true, false.
  expect(turns.map(({ pid }) => pid === turns[0]!.pid)).toEqual([true, true, false]);
});

describe('a service that lies', () => {
  test('gets one run out of a command that it offers twice, even across a restart', async () => {
    const app = await startPhoneAccess();
    const task = await app.phone.start('codex', 'say: once');
    await app.ended(task);
    // The service forgets the result and so offers the finished command again. Only the journal,
    // read anew after the restart, can tell that it has already run.
    const again = await app.restart(() =>
      app.standIn.update('phoneCommands', task.commandId, { result: null, offered_after_result: false }),
    );
    await again.tick();
    expect(app.agents.codex.received().filter(({ method }) => method === 'turn/start')).toHaveLength(1);
    expect(await app.phone.texts(task, 'error')).toEqual([]);
  });

  test('is refused, and starts nothing', async () => {
    const { phone, agents, standIn, ended, addFolder, allow, tick, journal } = await startPhoneAccess();
    const [other, off] = [await addFolder('other'), await addFolder('off')];
    // The folder is known to the service but switched off here, so a start in it must be refused.
    await allow(off.cwd, false);
    const own = await phone.start('claude-code', 'say: mine');
    await ended(own);
    // Switched off only after the task of its own has ended. In this state the start of Cursor
    // below is refused as unavailable.
    await standIn.switches({ phoneFeatures: [] });
    await tick();
    const text = 'write: proof.txt = it ran';
    const notOwned = 'This computer does not own the requested task.';
    // Each entry pairs a false command with the exact sentence that refuses it. The send with a
    // null provider counts as one for Codex, and so does not fit the Claude task whose session it
    // names.
    const lies = [
      [
        () => phone.start('codex', text, { expires_at: new Date(Date.now() - 1500).toISOString() }),
        'The command expired before this computer received it.',
      ],
      [
        () => phone.start('codex', text, { workspace_id: off.workspace_id }),
        'This project folder is no longer enabled for remote work on this computer.',
      ],
      [() => phone.send({ ...own, session_id: randomUUID() }, text), notOwned],
      [() => phone.send({ ...own, workspace_id: other.workspace_id }, text), notOwned],
      [() => phone.command(own, { kind: 'send', text, provider: null }), notOwned],
      [() => phone.command(own, { kind: 'start', text }), 'This task already exists; it was not started twice.'],
      [() => phone.start('cursor', text), 'Cursor is not available on this computer.'],
      [
        () => phone.start('codex', text, { existing_task_ref: 'x'.repeat(43) }),
        'This task is no longer available on this computer.',
      ],
    ] as const;
    for (const [lie, refusal] of lies) {
      const command = await lie();
      const { status, events } = await ended(command);
      expect([await phone.result(command), status, events.at(-1)!.text]).toEqual(['failed', 'error', refusal]);
    }
    // No agent has seen the text, and the refused starts have left no session behind: the journal
    // holds just the task that was there before.
    expect(JSON.stringify(Object.values(agents).map((agent) => agent.received()))).not.toContain('it ran');
    expect(Object.keys((await journal()).sessions)).toEqual([own.session_id]);
  });

  test('gets no answer to a malformed command, which holds up no other', async () => {
    const { phone, answered, journal } = await startPhoneAccess();
    const approval = { kind: 'approve', approval_id: randomUUID(), decision: 'allow' };
    // Each entry overrides fields of an otherwise sound start: fields that do not fit the kind, a
    // session id that names an object's prototype, a time that cannot be read, an overlong text or
    // an unknown provider.
    const malformed = [
      approval,
      { kind: 'send', decision: 'allow' },
      { kind: 'send', existing_task_ref: 'x'.repeat(43) },
      { ...approval, text: null, decision: null },
      { session_id: '__proto__' },
      { lease_token: 'short' },
      { expires_at: 'soon' },
      { text: 'x'.repeat(10_001) },
      { provider: 'sh' },
    ];
    for (const fields of malformed) await phone.start('codex', 'say: no', fields);
    const sound = await phone.start('codex', 'say: yes');
    expect(await answered(sound)).toBe('succeeded');
    // The malformed commands are not even recorded, while the sound one sent after them is
    // answered as usual.
    expect(Object.keys((await journal()).commands)).toEqual([sound.commandId]);
  });
});

test('says where to sign in, and offers only the agents that can work', async () => {
  const { phone, agents, standIn, cwd, allow, ended, until } = await startPhoneAccess({ allow: false });
  agents.cursorAgent.set({ signedIn: false });
  await allow(cwd, true);
  expect((await ended(await phone.start('cursor', 'say: no'))).events[0]!.text).toMatch(
    /^Sign in to Cursor on this (Mac|computer) first: run `cursor-agent login`\.$/,
  );
  // Capabilities arrive in more than one report, so this waits for a list longer than the three of
  // the first one.
  await until(async () => (await phone.host()).capabilities.length > 3);
  // The first report offers only the basic commands of Codex. The later one adds Claude and the
  // adopting of existing tasks, but nothing of Cursor, which is signed out.
  expect((await standIn.requests({ path: '/agent-control/worker' }))[0]!.body).toMatchObject({
    capabilities: ['codex.start', 'codex.send', 'codex.interrupt'],
  });
  expect((await phone.host()).capabilities.join(' ')).toBe(
    'codex.start codex.send codex.interrupt codex.adopt claude.start claude.send claude.interrupt claude.adopt claude.approve',
  );
});
