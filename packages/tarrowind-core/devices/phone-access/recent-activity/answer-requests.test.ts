import { randomUUID } from 'node:crypto';
import { appendFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { TIDE_CHAT } from '@tarrowind/stand-ins/agents/homes/own-chats.ts';
import { expect, test } from 'vitest';
import { expectGone } from '../../../agent/cli/sessions/testing/drive-session.ts';
import { ownChats } from '../existing-tasks/testing/own-chats.ts';
import { RemoteControlHttpError } from '../service-requests.ts';
import { TaskDetailCache } from './detail-cache.ts';

const SUMMARY = '-p --output-format json';

/** The service asks for every task of each snapshot. */
function asking(level = 'full') {
  const scene = ownChats();
  const requests = () => scene.snapshots.at(-1)?.map(({ local_ref }) => ({ local_ref, level })) ?? [];
  scene.world.answer = () => ({ ok: true, detail_requests: requests() });
  return { ...scene, requests, claude: scene.agents['claude-code'] };
}

test.each(codingCliIds)("%s: a chat's steps and summary reach the service, and its id does not", async (provider) => {
  const { agents, claude, cwd, pass, details } = asking();
  const id = randomUUID();
  agents[provider].ownChat({ id, cwd, messages: [...TIDE_CHAT, { from: 'owner', text: `Is this ${id}?` }] });
  const [task] = (await pass()) ?? [];
  const at = provider === 'cursor' ? null : expect.stringMatching(/Z$/);
  expect(details).toEqual([
    [
      {
        local_ref: task?.local_ref,
        level: 'full',
        entries: [
          { at, kind: 'you', text: 'Mend the tide table' },
          { at, kind: 'tool', text: 'Ran npm test' },
          { at, kind: 'tool', text: 'Edited tides.ts' },
          { at, kind: 'agent', text: 'The table is mended.' },
          { at, kind: 'you', text: 'Is this [id]?' },
        ],
        rollup: { turns: 2, files: 1, commands: 1, last_step: provider === 'cursor' ? 'Edited tides.ts' : null },
        summary: 'I read: Owner: Is this [id]?',
        generated_at: expect.any(String),
      },
    ],
  ]);
  expect(claude.received()[0].question).toContain('instruction.\n\nOwner: Mend the tide table\nStep: Ran npm test\n');
  expect(claude.calls()).toEqual([expect.stringContaining('--model haiku')]);
});

test.each(codingCliIds)('%s: the last step is told only while the chat works', async (provider) => {
  const { agents, cwd, pass, details, world } = asking();
  world.claudeSignedIn = false;
  agents[provider].ownChat({ cwd, minutesAgo: 0, messages: TIDE_CHAT.slice(0, 2), openTurn: 'interrupted' });
  agents[provider].ownChat({ cwd, minutesAgo: 0.1 });
  await pass(0);
  expect(details[0]?.map(({ rollup, summary }) => [rollup.last_step, summary])).toEqual([
    ['Ran npm test', null],
    [null, null],
  ]);
  expect(agents['claude-code'].calls()).toEqual([]);
});

test('only the first five requests count; strange, repeated and unreadable ones are passed over', async () => {
  const { claude, cwd, pass, details, world, requests } = asking('everything');
  const chats = [1, 2, 3].map((minutesAgo) => claude.ownChat({ cwd, minutesAgo }));
  world.answer = () => {
    const [gone, good, sixth] = requests();
    rmSync(chats[0]?.transcript ?? '', { force: true });
    return { ok: true, detail_requests: [null, { local_ref: 'x'.repeat(43) }, gone, good, good, sixth] };
  };
  await pass();
  expect(details).toMatchObject([[{ local_ref: requests()[1]?.local_ref, level: 'compact' }]]);
});

test('a summary is asked for again only when the chat has changed', async () => {
  const { claude, cwd, pass, details } = asking();
  const { transcript } = claude.ownChat({ cwd });
  await pass();
  await pass();
  expect([details.length, claude.calls().length]).toEqual([2, 1]);
  appendFileSync(transcript, '{"type":"user","message":{"content":"More"}}\n');
  await pass();
  expect(details[2]).toMatchObject([{ summary: 'I read: Owner: More' }]);
});

test('a summary is not paid with a key that the owner has refused in Claude Code', async () => {
  const { claude, cwd, pass } = asking();
  claude.ownChat({ cwd });
  process.env.ANTHROPIC_API_KEY = 'refused';
  writeFiles(homedir(), { '.claude.json': '{"customApiKeyResponses":{"rejected":["refused"]}}' });
  await pass();
  expect(claude.log()[0]?.detail.variables).not.toContain('ANTHROPIC_API_KEY');
});

test('while an answer is under way, no second summary is begun, though the chat goes on', async () => {
  const { claude, cwd, pass, details, snapshots, world } = asking();
  const { transcript } = claude.ownChat({ cwd });
  const { answer } = world;
  const taken = Promise.withResolvers<Record<string, unknown>>();
  world.answer = (to) => (to === 'detail' ? taken.promise : answer(to));
  const first = pass();
  await expect.poll(() => details).toHaveLength(1);

  appendFileSync(transcript, '{"type":"user","message":{"content":"More"}}\n');
  const second = pass();
  await expect.poll(() => snapshots).toHaveLength(2);
  taken.resolve({});
  await Promise.all([first, second]);
  expect(claude.calls()).toHaveLength(1);
  await pass();
  expect(details.slice(1)).toMatchObject([[{ summary: 'I read: Owner: More' }]]);
});

test('an answer is fresh for 15 seconds and its summary good for 180, for the newest 50', () => {
  let now = 0;
  const cache = new TaskDetailCache(() => now);
  const record = (reference: string) => cache.record(reference, { fingerprint: 'f', summary: 's', level: 'full' });
  for (const reference of ['a', 'b', ...Array(48).keys(), 'a', 'c']) record(`${reference}`);
  expect([cache.fresh('a', 'full'), cache.fresh('a', 'compact'), cache.fresh('b', 'full')]).toEqual([
    true,
    false,
    false,
  ]);
  now = 15_000;
  expect([cache.fresh('a', 'full'), cache.reusableSummary('a', 'f')]).toEqual([false, 's']);
  now = 180_000;
  expect(cache.reusableSummary('a', 'f')).toBeNull();
});

test.each([
  ['an error', '{"is_error":true,"result":"Not logged in"}', null],
  ['no JSON', 'Hello', null],
  ['a blank', '{"result":" "}', null],
  ['too much', JSON.stringify({ result: 'x'.repeat(300_000) }), null],
  ['many lines', JSON.stringify({ result: 'ab\n'.repeat(300) }, null, 2), 'ab '.repeat(200)],
])('a summary of %s costs no detail', async (_, stdout, summary) => {
  const { claude, cwd, pass, details } = asking();
  claude.ownChat({ cwd });
  claude.fault(SUMMARY, { stdout });
  await pass();
  expect(details).toMatchObject([[{ summary }]]);
});

test('Private mode that begins during the reading keeps the detail here', async () => {
  const { claude, cwd, pass, details, world } = asking();
  claude.ownChat({ cwd });
  world.isPrivate = async () => claude.calls().length > 0;
  await pass();
  expect([claude.calls().length, details]).toEqual([1, []]);
});

test('stopping ends a summary that hangs', async () => {
  const { claude, cwd, schedule, details, tasks } = asking();
  claude.ownChat({ cwd });
  claude.fault(SUMMARY, { delayBeforeMs: 120_000 });
  schedule();
  await expect.poll(() => claude.calls()).toHaveLength(1);
  await tasks.stop();
  await expectGone(claude.log().map(({ pid }) => pid));
  expect(details).toEqual([]);
});

test.each([
  [404, 1, /^info .* does not accept task catch-up detail/],
  [500, 2, /^warn .* recent activity was not shared: Remote-control service returned 500\.$/],
])('after a %i, details have been sent %i times in two passes', async (status, sent, line) => {
  const { claude, cwd, pass, details, world, log } = asking();
  claude.ownChat({ cwd });
  const { answer } = world;
  world.answer = (to) => {
    if (to === 'detail') throw new RemoteControlHttpError(status);
    return answer(to);
  };
  await pass();
  expect(await pass()).toHaveLength(1);
  expect(details).toHaveLength(sent);
  expect(log.lines).toEqual([expect.stringMatching(line)]);
});

test('a chat with words that a firewall blocks holds back no other', async () => {
  const { claude, cwd, pass, details, world } = asking();
  world.claudeSignedIn = false;
  for (const text of ['Mend the query', 'Why does OR 1=1 match all?', 'Sort the list']) {
    claude.ownChat({ cwd, messages: [{ from: 'owner', text }] });
  }
  const { answer } = world;
  const taken: unknown[] = [];
  world.answer = (to) => {
    if (to !== 'detail') return answer(to);
    if (JSON.stringify(details.at(-1)).includes('OR 1=1')) {
      throw Object.assign(new TypeError('fetch failed'), { pageStatus: 403 });
    }
    taken.push(...(details.at(-1) ?? []).flatMap(({ entries }) => entries.map(({ text }) => text)));
    return {};
  };
  await pass();
  expect(taken.toSorted()).toEqual(['Mend the query', 'Sort the list']);
});
