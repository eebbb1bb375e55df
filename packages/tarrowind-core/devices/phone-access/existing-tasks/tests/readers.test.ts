import { createHmac, randomUUID } from 'node:crypto';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { describe, expect, test } from 'vitest';
import { verifyClaudeTranscript } from '../claude-transcripts.ts';
import { verifyCodexThread } from '../codex.ts';
import { verifyCursorChat } from '../cursor.ts';
import { folderInHome, ownChats } from '../testing/own-chats.ts';

const titled = (text: string) => [{ from: 'owner' as const, text }];
const [open, notOpen] = [async () => true, async () => false];

describe.each(codingCliIds)('%s', (provider) => {
  test('a chat is listed under a keyed hash, and its id is in no text', async () => {
    const { agents, cwd, pass, secrets, tasks, world } = ownChats();
    const id = randomUUID();
    const updatedAt = Math.floor(Date.now() / 1000 - 300) * 1000;
    const messages = [...titled(`\n  Resume   ${id}\nsecond line`), { from: 'agent' as const, text: `In ${id}.` }];
    const inside = folderInHome('shop/src');
    agents[provider].ownChat({ id, cwd: inside, messages, updatedAt });

    const snapshot = await pass();
    const key = Buffer.from(secrets.secrets.get('host:existing-task-key') ?? '', 'base64url');
    const local_ref = createHmac('sha256', key)
      .update(`${provider.split('-')[0]}:${id}`)
      .digest('base64url');
    expect(snapshot).toEqual([
      {
        workspace_id: 'shop',
        project_id: 'project of shop',
        provider,
        local_ref,
        title: 'Resume [id]',
        status: 'idle',
        latest_message: provider === 'cursor' ? null : 'In [id].',
        activity_at: new Date(updatedAt).toISOString(),
      },
    ]);
    const target = { provider, id, cwd: join(cwd, 'src'), workspaceId: 'shop' };
    expect(await tasks.find(local_ref, world.workspaces, null)).toEqual(target);
  });

  test('only recent chats in allowed folders that the phone does not drive are listed', async () => {
    const { agents, cwd, pass, allow, world } = ownChats();
    const chat = (title: string, where: string, minutesAgo = 5) =>
      agents[provider].ownChat({ cwd: where, messages: titled(title), minutesAgo });
    symlinkSync(folderInHome('private'), join(cwd, 'way-out'));
    symlinkSync(cwd, join(cwd, '..', 'way-in'));
    chat('deepest folder wins', allow('shop/inner'), 3);
    chat('through a link inwards', join(cwd, '..', 'way-in'), 335 * 60);
    chat('through a link outwards', join(cwd, 'way-out'));
    chat('a neighbour with a longer name', folderInHome('shop-2'));
    chat('a folder that is gone', join(cwd, 'gone'));
    chat('a relative folder', 'shop');
    chat('too old', cwd, 337 * 60);
    world.owned.add(chat('driven already', cwd).id);

    expect((await pass())?.map((task) => [task.title, task.workspace_id])).toEqual([
      ['deepest folder wins', 'shop/inner'],
      ['through a link inwards', 'shop'],
    ]);
  });

  test('a folder gives its newest 25', async () => {
    const { agents, cwd, pass, allow } = ownChats();
    for (let age = 0; age < 60; age++) agents[provider].ownChat({ cwd, messages: titled(`${age}`), minutesAgo: age });
    agents[provider].ownChat({ cwd: allow('other'), messages: titled('other'), minutesAgo: 90 });
    const newest = Array.from({ length: 25 }, (_, age) => `${age}`);
    expect((await pass())?.map(({ title }) => title)).toEqual([...newest, 'other']);
  });

  test('a chat may be continued only inside its folder and while it rests', async () => {
    const { agents, cwd } = ownChats();
    const agent = agents[provider];
    const verify = (id: string, root = cwd, elsewhere = notOpen) => {
      if (provider === 'codex') return verifyCodexThread(agent.program, id, root);
      if (provider === 'cursor') return verifyCursorChat(agent.program, id, root, elsewhere);
      return verifyClaudeTranscript(id, root, elsewhere);
    };
    const { id } = agent.ownChat({ cwd: folderInHome('shop/src') });
    const busy = agent.ownChat({ cwd, messages: titled('Go'), minutesAgo: 0, openTurn: 'interrupted' });
    const absent = { ok: false, reason: provider === 'cursor' ? 'gone' : 'missing' };

    expect(await verify(busy.id)).toEqual({ ok: false, reason: 'working' });
    expect(await verify(id)).toEqual({ ok: true, cwd: join(cwd, 'src') });
    expect(await verify(id, folderInHome('other'))).toEqual(absent);
    expect(await verify(randomUUID())).toEqual(absent);
    if (provider !== 'codex') expect(await verify(id, cwd, open)).toEqual({ ok: false, reason: 'open' });
  });
});

test('the snapshot holds the newest 100 of all agents', async () => {
  const { agents, pass, allow } = ownChats();
  for (let age = 0; age < 150; age++) {
    const agent = agents[codingCliIds[age % 3] ?? 'codex'];
    agent.ownChat({ cwd: allow(`folder-${age % 5}`), messages: titled(`${age}`), minutesAgo: age });
  }
  expect((await pass())?.map(({ title }) => Number(title))).toEqual([...Array(100).keys()]);
});

describe('Codex', () => {
  test('a turn without an end works for a quarter of an hour; passing threads and sub-agents are left out', async () => {
    const { agents, cwd, pass } = ownChats();
    const { codex } = agents;
    codex.ownChat({ cwd, listed: { name: 'running' }, minutesAgo: 10, openTurn: 'interrupted' });
    const stuck = codex.ownChat({ cwd, listed: { name: 'stuck' }, minutesAgo: 20, openTurn: 'inProgress' });
    codex.ownChat({ cwd, listed: { name: ' ', preview: '' }, minutesAgo: 30, openTurn: 'interrupted' });
    const helper = codex.ownChat({ cwd, listed: { source: { subAgent: 'review' } } });
    const odd = [{ ephemeral: true }, { parentThreadId: 'a' }, { updatedAt: Date.now() }, { id: 7 }, { id: 'unread' }];
    for (const listed of odd) codex.ownChat({ cwd, listed });

    expect((await pass())?.map(({ title, status }) => `${title}: ${status}`)).toEqual([
      'running: working',
      'stuck: unknown',
      'Codex task: idle',
    ]);
    expect(await verifyCodexThread(codex.program, stuck.id, cwd)).toEqual({ ok: false, reason: 'working' });
    expect(await verifyCodexThread(codex.program, helper.id, cwd)).toEqual({ ok: false, reason: 'missing' });
  });

  test.each([
    ['100 threads', 0, 4],
    ['the first thread that is too old', 335 * 60 + 30, 2],
  ])('paging ends at %s', async (_, minutesAgo, pages) => {
    const { agents, pass } = ownChats();
    for (let age = 0; age < 130; age++) agents.codex.ownChat({ cwd: '/', minutesAgo: minutesAgo + age });
    await pass();
    const asked = agents.codex.received().filter(({ method }) => method.startsWith('thread/'));
    expect(asked.map(({ method }) => method)).toEqual(Array(pages).fill('thread/list'));
  });
});

test("Cursor: the phone's own last turn is no sign of other work", async () => {
  const { agents, cwd } = ownChats();
  const updatedAt = Date.now();
  const { id } = agents.cursor.ownChat({ cwd, updatedAt });
  const verify = (earlierMs: number) =>
    verifyCursorChat(agents.cursor.program, id, cwd, notOpen, new Date(updatedAt - earlierMs).toISOString());
  expect(await verify(10_001)).toEqual({ ok: false, reason: 'working' });
  expect(await verify(10_000)).toEqual({ ok: true, cwd });
});
