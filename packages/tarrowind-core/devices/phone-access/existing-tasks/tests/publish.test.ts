import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { expect, test } from 'vitest';
import { expectGone } from '../../../../agent/cli/sessions/testing/drive-session.ts';
import { RemoteControlHttpError } from '../../service-requests.ts';
import { ownChats } from '../testing/own-chats.ts';

function withAllAgents() {
  const scene = ownChats();
  for (const [age, provider] of codingCliIds.entries()) {
    scene.agents[provider].ownChat({ cwd: scene.cwd, minutesAgo: 5 + age });
  }
  const providers = async (afterMs?: number) => (await scene.pass(afterMs))?.map(({ provider }) => provider);
  return { ...scene, providers };
}

const answering = (status: number) => () => {
  throw new RemoteControlHttpError(status);
};

test('a snapshot goes out every half minute, with Cursor only if it is offered, and leaves no process', async () => {
  const { providers, world, agents, tasks } = withAllAgents();
  expect(tasks.accepted).toBe(false);
  expect(await providers()).toEqual(codingCliIds);
  expect(tasks.accepted).toBe(true);
  world.cursorOffered = false;
  expect(await providers(29_999)).toBeUndefined();
  expect(await providers(1)).toEqual(['codex', 'claude-code']);
  expect(agents.cursor.calls()).toEqual(['acp']);
  await expectGone([...agents.codex.log(), ...agents.cursor.log()].map(({ pid }) => pid));
});

test('in Private mode, or when the mode is not known, nothing is read or sent', async () => {
  const { providers, world, agents } = withAllAgents();
  world.isPrivate = async () => true;
  expect(await providers()).toBeUndefined();
  world.isPrivate = () => Promise.reject(new Error('unreadable'));
  expect(await providers()).toBeUndefined();
  expect(agents.codex.calls()).toEqual([]);

  // It is switched on while the agents are being asked.
  world.isPrivate = async () => agents.codex.calls().length > 0;
  expect(await providers(0)).toBeUndefined();
  world.isPrivate = async () => false;
  expect(await providers()).toEqual(codingCliIds);
});

test('a folder that is switched off during the listing is left out', async () => {
  const { world, agents, schedule, tasks, snapshots } = withAllAgents();
  schedule();
  // By now the pass has taken its folders, and no agent has answered yet.
  await new Promise(setImmediate);
  world.workspaces = [];
  schedule();
  await tasks.settled();
  expect(agents.codex.calls()).toHaveLength(1);
  expect(snapshots).toEqual([[]]);
});

test("a failing Codex holds the snapshot back for two minutes; another agent's failure never does", async () => {
  const { providers, agents, log } = withAllAgents();
  await providers();
  agents.codex.fault('app-server', { exitCode: 1 });
  agents.cursor.fault('acp', { exitCode: 1 });
  expect(await providers()).toBeUndefined();
  expect(await providers(90_000)).toBeUndefined();
  expect(await providers()).toEqual(['claude-code']);
  expect(log.lines).toEqual([
    'warn remote control: existing local tasks were not shared: local task listing unavailable',
  ]);
});

test('a snapshot that is not taken unlocks nothing, and is warned of every five minutes', async () => {
  const { pass, world, tasks, log } = ownChats();
  world.answer = answering(500);
  await pass();
  world.answer = () => ({ ok: 'yes' });
  await pass();
  await pass(300_000);
  expect(tasks.accepted).toBe(false);
  expect(log.lines.map((line) => line.split(': ').at(-1))).toEqual([
    'Remote-control service returned 500.',
    'local task listing unavailable',
  ]);
});

test('a chat with words that a firewall blocks takes no other from the phone', async () => {
  const { pass, world, agents, cwd, snapshots } = ownChats();
  world.answer = () => {
    if (!JSON.stringify(snapshots.at(-1)).includes('OR 1=1')) return { ok: true };
    throw Object.assign(new TypeError('fetch failed'), { pageStatus: 403 });
  };
  const onPhone = async () => {
    await pass();
    return snapshots.at(-1)?.map(({ title, latest_message }) => [title, latest_message]);
  };
  const chat = (provider: CodingCliId, minutesAgo: number, title: string, reply: string) => {
    const messages = [
      { from: 'owner' as const, text: title },
      { from: 'agent' as const, text: reply },
    ];
    agents[provider].ownChat({ cwd, minutesAgo, messages });
  };
  chat('codex', 9, 'Mend the query', 'It had OR 1=1.');
  chat('cursor', 8, 'Sort the list', 'Sorted.');
  expect(await onPhone()).toEqual([
    ['Sort the list', null],
    ['Mend the query', null],
  ]);
  chat('claude-code', 7, 'Why does OR 1=1 match all?', 'It is always true.');
  expect(await onPhone()).toEqual([
    ['Claude Code task', null],
    ['Cursor chat', null],
    ['Codex task', null],
  ]);
});

test('where a firewall blocks any list of chats, the phone can still start tasks', async () => {
  const { pass, world, tasks, snapshots } = withAllAgents();
  world.answer = () => {
    if (snapshots.at(-1)?.length === 0) return { ok: true };
    throw Object.assign(new TypeError('fetch failed'), { pageStatus: 403 });
  };
  await pass();
  expect(tasks.accepted).toBe(true);
});

test.each([404, 405])('a service that answers %i is not asked again, whoever signs in', async (status) => {
  const { pass, world, tasks, log, agents } = ownChats();
  world.answer = answering(status);
  await pass();
  tasks.reset();
  expect(await pass()).toBeUndefined();
  expect(agents.codex.calls()).toHaveLength(1);
  expect(log.lines).toEqual([expect.stringMatching(/^info .* does not accept existing-task updates/)]);
});

test.each(['codex', 'cursor'] as const)('a reset ends a listing that waits for %s, in silence', async (provider) => {
  const { pass, schedule, tasks, agents, snapshots, log } = withAllAgents();
  await pass();
  agents[provider].set({ session: 'deaf' });
  agents[provider].clearCalls();
  tasks.reset();
  schedule();
  await expect.poll(() => agents[provider].received()).not.toEqual([]);
  tasks.reset();
  await tasks.settled();
  await expectGone(agents[provider].log().map(({ pid }) => pid));
  expect([snapshots.length, tasks.accepted, log.lines]).toEqual([1, false, []]);
});

test('a reference outlives a reset and is looked for anew, but not a change of key', async () => {
  const { pass, tasks, world, agents, secrets, snapshots } = withAllAgents();
  const reference = (await pass())?.[0]?.local_ref ?? '';
  const find = () => {
    tasks.reset();
    return tasks.find(reference, world.workspaces, agents.codex.program);
  };
  expect(await find()).toMatchObject({ provider: 'codex' });
  secrets.secrets.set('host:existing-task-key', 'damaged');
  expect(await find()).toBeUndefined();
  expect(secrets.secrets.get('host:existing-task-key')).toHaveLength(43);
  expect(snapshots).toHaveLength(1);
});
