/*
 * Tests how the phone continues a chat that the owner began at the computer, with simulated agents
 * and a simulated service. The shared setup creates the chat in a subfolder, allows the parent
 * folder and waits until the phone lists the chat under a local reference. Tests then start tasks
 * with that reference and look at the texts that come back, the calls that reached the agent and
 * the journal. They cover refusals, when an agent is started anew, restarts of the app, folders
 * that change and Private mode.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, mkdirSync, readFileSync, renameSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import type { OwnChat } from '@tarrowind/stand-ins/agents/homes/own-chats.ts';
import { expect, onTestFinished, test } from 'vitest';
import { startPhoneAccess } from '../testing/start-phone-access.ts';
import { TEXTS } from './texts.ts';

/** The owner has held a chat in a subfolder, and the phone shows it. */
async function withOwnChat(provider: CodingCliId, given: Partial<OwnChat> = {}) {
  const scene = await startPhoneAccess({ allow: false });
  const { agents, phone, clock, until, ended } = scene;
  const agent = { codex: agents.codex, 'claude-code': agents.claude, cursor: agents.cursorAgent }[provider];
  const folder = join(scene.cwd, 'src');
  mkdirSync(folder);
  const chat = agent.ownChat({ cwd: folder, ...given });
  // The folder is allowed only once the chat exists, so the listing that follows can already
  // contain it.
  await scene.allow(scene.cwd, true);
  const { local_ref } = await until(async () => (await phone.ownChats())[0]);
  // Moves the clock 30 seconds ahead instead of waiting for the next snapshot.
  const nextSnapshotIsDue = () => {
    clock.aheadMs += 30_000;
  };
  // The given fields come last, so a test can replace the reference, the folder or the provider.
  const goOn = (fields = {}) =>
    phone.start(provider, 'say: From the phone.', { existing_task_ref: local_ref, ...fields });
  // Starts a task of its own and returns the texts of all its events, so comparing with a single
  // text also shows that the agent said nothing.
  const refusal = async (fields = {}) => (await ended(await goOn(fields))).events.map(({ text }) => text);
  return { ...scene, ...chat, agent, folder, local_ref, nextSnapshotIsDue, goOn, refusal };
}

test.each(codingCliIds)(
  '%s: the phone reads a chat and goes on with it in its own folder, and the service never learns its id',
  async (provider) => {
    const { phone, standIn, agent, id, folder, transcript, local_ref, ...scene } = await withOwnChat(provider);
    await phone.askForDetail(local_ref);
    scene.nextSnapshotIsDue();
    expect(await scene.until(() => phone.detail(local_ref))).toMatchObject({ rollup: { turns: 1, commands: 1 } });

    agent.clearCalls();
    const task = await scene.goOn();
    await scene.ended(task);
    expect(await phone.texts(task, 'assistant')).toEqual(['From the phone.']);
    // Claude Code's conversation is read from the chat's transcript, the others' from the file
    // under the chat's id. Finding the old words before the new ones in one file shows that the
    // same conversation went on.
    const kept = provider === 'claude-code' ? transcript : agent.home.path('stand-in-conversations', `${id}.json`);
    expect(readFileSync(kept, 'utf8')).toMatch(/The table is mended.*From the phone/s);
    expect(agent.log().map(({ detail }) => detail.cwd)).toContain(folder);
    // Whole tables are searched as text, so the id would be found in whichever field it had
    // slipped into.
    const tables = ['hosts', 'phoneCommands', 'phoneTasks', 'chatDetails'] as const;
    expect(JSON.stringify(await Promise.all(tables.map((table) => standIn.read(table))))).not.toContain(id);

    scene.nextSnapshotIsDue();
    // Once continued, the chat leaves the list of own chats, and its old reference leads nowhere.
    await scene.until(async () => (await phone.ownChats()).length === 0);
    expect(await scene.refusal()).toEqual([TEXTS.gone]);
  },
);

test.each([
  ['claude-code', 'claude'],
  ['cursor', 'cursor-agent'],
] as const)('%s: a chat that a terminal has open is refused until that is closed', async (provider, program) => {
  const { id, refusal, goOn, answered } = await withOwnChat(provider);
  // A real process that idles on its open stdin. Only its arguments, the program's name and
  // "--resume" with the chat's id, make it look like a terminal session.
  const terminal = spawn(process.execPath, ['-e', 'process.stdin.resume()', program, '--resume', id]);
  onTestFinished(() => void terminal.kill());
  expect(await refusal()).toEqual([TEXTS.openElsewhere(provider)]);
  terminal.kill();
  // Sending the signal does not end the process at once, so the next attempt waits for its exit.
  await once(terminal, 'exit');
  expect(await answered(await goOn())).toBe('succeeded');
  // A second start with the same reference is refused either way; the test leaves open which of
  // the two texts comes.
  expect([[TEXTS.connectedBefore], [TEXTS.gone]]).toContainEqual(await refusal());
});

test('a thread that another Codex holds is said to be open elsewhere, and takes a message once it is free', async () => {
  const { agent, goOn, ended, phone } = await withOwnChat('codex');
  agent.set({ session: 'open-elsewhere' });
  const task = await goOn();
  await ended(task);
  expect(await phone.texts(task, 'error')).toEqual([expect.stringContaining('open in Codex elsewhere')]);
  agent.set({ session: undefined });
  // This goes to the same task, not to a new one: the failed first message has not used it up.
  await ended(await phone.send(task, 'say: Now.'));
  expect(await phone.texts(task, 'assistant')).toEqual(['Now.']);
});

test('a chat is refused while it works, under another folder or agent, and when it cannot be checked', async () => {
  const { refusal, addFolder, agent, phone } = await withOwnChat('codex', { openTurn: 'interrupted' });
  // Read before the second folder is added, while the first entry can only be the chat's own
  // folder.
  const [{ workspace_id } = {}] = (await phone.host()).projects;
  const other = await addFolder('other');
  expect(await refusal({ workspace_id })).toEqual([TEXTS.working]);
  expect(await refusal({ workspace_id: other.workspace_id })).toEqual([TEXTS.gone]);
  // 43 characters fit the pattern for references, which allows 16 to 128, so the command itself is
  // valid and the refusal comes from looking the chat up.
  expect(await refusal({ workspace_id, existing_task_ref: 'x'.repeat(43) })).toEqual([TEXTS.gone]);
  expect(await refusal({ workspace_id, provider: 'claude-code' })).toEqual([TEXTS.otherKind]);
  agent.fault('app-server', { exitCode: 1 });
  expect(await refusal({ workspace_id })).toEqual([TEXTS.notChecked('codex')]);
  // Holds for all attempts above: each was refused before Codex was asked to resume the thread.
  expect(agent.received().map(({ method }) => method)).not.toContain('thread/resume');
});

test('Claude Code is started anew only when the owner has added to the chat meanwhile', async () => {
  const { agent, goOn, ended, phone, transcript } = await withOwnChat('claude-code');
  // Counts the processes started to resume a chat. The second message adds none, because the
  // running one takes it.
  const resumed = () => agent.calls().filter((call) => call.startsWith('-p --resume')).length;
  const task = await goOn();
  await ended(task);
  await ended(await phone.send(task, 'say: Again.'));
  expect(resumed()).toBe(1);
  // Writes to the transcript as the owner's own session would. The running process has not seen
  // this line, so the next message needs a new one, and the count goes from 1 to 2.
  appendFileSync(transcript, '{"type":"assistant","message":{"content":"At the desk.","stop_reason":"end_turn"}}\n');
  await ended(await phone.send(task, 'say: Once more.'));
  expect(resumed()).toBe(2);
  expect(await phone.texts(task, 'assistant')).toEqual(['From the phone.', 'Again.', 'Once more.']);
});

test('Cursor is started anew only when the chat has moved on, and not while the owner works in it', async () => {
  const { agent, id, folder, goOn, ended, phone, until, journal } = await withOwnChat('cursor');
  const loads = () => agent.received().filter(({ method }) => method === 'session/load').length;
  const task = await goOn();
  await ended(task);
  const seenAt = async () => (await journal()).sessions[task.session_id]!.chat_updated_at;
  const first = await until(seenAt);
  await ended(await phone.send(task, 'say: Again.'));
  // The noted time must have moved on with the phone's own turn before the chat is changed below.
  // Otherwise that turn could pass for the owner's.
  await until(async () => (await seenAt()) !== first);
  expect(loads()).toBe(1);
  // A negative age dates the chat one minute ahead, later than what the journal has noted. The
  // message is refused and the count of loads stays at 1.
  agent.ownChat({ id, cwd: folder, minutesAgo: -1 });
  await ended(await phone.send(task, 'say: No.'));
  expect([await phone.texts(task, 'error'), loads()]).toEqual([[TEXTS.working], 1]);
});

test.each(['claude-code', 'cursor'] as const)(
  '%s: a turn that the phone has stopped is not taken for work at the computer',
  async (provider) => {
    const { agent, id, folder, goOn, ended, phone, taskWhen, until, journal } = await withOwnChat(provider);
    const task = await goOn();
    await ended(task);
    if (provider === 'cursor') await until(async () => (await journal()).sessions[task.session_id]!.chat_updated_at);
    await phone.send(task, 'wait: 60');
    await taskWhen(task, ({ status }) => status === 'running');
    // A running status alone does not show that the message has reached the conversation, so the
    // file is read until it has.
    await until(() =>
      readFileSync(agent.home.path('stand-in-conversations', `${id}.json`), 'utf8').includes('wait: 60'),
    );
    // As if the turn had taken a minute.
    if (provider === 'cursor') agent.ownChat({ id, cwd: folder, minutesAgo: -1 });
    await ended(await phone.stop(task));
    await ended(await phone.send(task, 'say: Rather this.'));
    expect(await phone.texts(task, 'error')).toEqual([]);
    // Asks only that the answer is among the texts, since the stopped turn may have left words of
    // its own.
    expect(await phone.texts(task, 'assistant')).toContain('Rather this.');
  },
);

test.each(codingCliIds)(
  '%s: a continued chat goes on with what was sent while the app was off, but not once its folder leads out of the allowed one',
  async (provider) => {
    const { goOn, ended, phone, folder, restart } = await withOwnChat(provider);
    const task = await goOn();
    await ended(task);
    // The message is sent inside the restart's callback, while the app is off. The promise carries
    // its task out, so that the restarted app can be waited on for its end.
    const sent = Promise.withResolvers<Parameters<typeof ended>[0]>();
    const second = await restart(async () => sent.resolve(await phone.send(task, 'say: Again.')));
    await second.ended(await sent.promise);
    // The old path still works, but now as a link to a place outside the allowed folder. Only
    // resolving it reveals that.
    const third = await second.restart(async () => {
      renameSync(folder, join(homedir(), 'outside'));
      symlinkSync(join(homedir(), 'outside'), folder);
    });
    await third.ended(await phone.send(task, 'say: No.'));
    expect(await phone.texts(task, 'assistant')).toEqual(['From the phone.', 'Again.']);
    expect(await phone.texts(task, 'error')).toEqual([TEXTS.gone]);
  },
);

test('a chat is not continued when its folder is switched off while it is checked', async () => {
  const { engine, agent, cwd, phone, addFolder, goOn, ended, tick, journal } = await withOwnChat('codex');
  const [{ workspace_id } = {}] = (await phone.host()).projects;
  await addFolder('other');
  // Holds the check open for five seconds, long enough to switch the folder off in the middle of
  // it.
  agent.fault('app-server', { delayBeforeMs: 5000 });
  const task = await goOn({ workspace_id });
  // Not awaited yet, because the test has to act while this pass is under way. The command's entry
  // in the journal shows that the pass has taken it up.
  const ticked = tick();
  await expect.poll(async () => (await journal()).commands).toHaveProperty(task.commandId);
  await engine.remoteControl.setRemoteControlWorkspace(cwd, false);
  await ticked;
  expect((await ended(task)).events).toMatchObject([{ text: TEXTS.folderOff }]);
  expect(agent.received().map(({ method }) => method)).not.toContain('thread/resume');
});

test('an app that was started in Private mode offers all agents and chats once that ends', async () => {
  const { engine, agents, cwd, phone, standIn, allow, until } = await startPhoneAccess({ allow: false });
  agents.claude.ownChat({ cwd });
  await engine.privateMode.setPrivateMode('forever');
  await allow(cwd, true);
  // While Private mode lasts, the service has not even a record of this computer, although a
  // folder is allowed.
  expect(await standIn.read('hosts')).toEqual([]);
  await engine.privateMode.setPrivateMode('off');
  await until(async () => (await standIn.read('hosts'))[0]?.capabilities.includes('codex.adopt'));
  expect(await phone.host()).toMatchObject({
    capabilities: expect.arrayContaining(['claude.start', 'claude.adopt', 'cursor.start', 'cursor.adopt']),
    own_chats: [{ provider: 'claude-code' }],
  });
});

test("the engine's Private mode holds new replies back until it ends", async () => {
  const { engine, agent, folder, phone, tick, until, nextSnapshotIsDue } = await withOwnChat('codex');
  await engine.privateMode.setPrivateMode('1h');
  // A second chat and a snapshot that is due: without Private mode, this pass would have something
  // new to report. The phone keeps showing one chat until the mode ends, and then two.
  agent.ownChat({ cwd: folder });
  agent.clearCalls();
  nextSnapshotIsDue();
  await tick();
  // A Codex that the pass had started would have been heard of before this one has ended.
  await agent.run(['--version']);
  expect(agent.calls()).toEqual(['--version']);
  expect(await phone.ownChats()).toHaveLength(1);
  await engine.privateMode.setPrivateMode('off');
  await until(async () => (await phone.ownChats()).length === 2);
});
