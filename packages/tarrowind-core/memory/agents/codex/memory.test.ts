import { execFileSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { ODD_SECRET } from '@tarrowind/stand-ins/agents/homes/odd-files.ts';
import { lines } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { expect, test } from 'vitest';
import { readHostMemory } from '../read-agents.ts';
import { skipsOf, thisComputer } from '../testing/reading.ts';
import { codexMemoriesSwitch } from './memories-switch.ts';
import { inRootTest } from './memory.ts';
import { parseAppliesTo } from './task-groups.ts';

const ON = { '.codex/config.toml': 'features.memories = true' };
const GROUP = { '.codex/memories/MEMORY.md': '# Task Group: Any\nText' };
const OVERRIDE = { 'harbor-shop/AGENTS.override.md': '' };
const NOTHING_YET = { '.codex/memories_v2/memory_summary.md': "v1\n\n## User Profile\n\n## What's in Memory\n" };

function read(files: Record<string, string>, includeGlobal = false) {
  writeFiles(thisComputer().home, files);
  return readHostMemory('codex', { ...thisComputer(), includeGlobal });
}

test('task groups are taken by the folder that they apply to, without their bookkeeping', async () => {
  const text = lines(
    'Before any group',
    '# Task Group: Deploys',
    'applies_to: cwd=~/harbor-shop/api',
    '## Task 1',
    'Migrate first.',
    '### Keywords',
    '- deploy',
    '### Lessons',
    'Wait for the check.',
    '# Task Group: Deploys',
    'applies_to: cwd=any repository',
    '# Task Group: Next door',
    'applies_to: cwd=~/harbor-shop-2',
  );
  const result = await read({ ...ON, '.codex/memories/MEMORY.md': text.replaceAll('\n', '\r\n') });
  expect(result.items).toMatchObject([
    {
      item_key: 'codex:memory:MEMORY.md#deploys',
      scope: 'in_root',
      body: '# Task Group: Deploys\n## Task 1\nMigrate first.\n### Lessons\nWait for the check.',
    },
    { item_key: 'codex:memory:MEMORY.md#deploys-2', scope: 'unscoped' },
  ]);
  expect(skipsOf(result)).toEqual(['MEMORY.md other_root Next door']);
  expect(result).toMatchObject({ status: 'waiting', flags: [], counts: { historyGroups: 3, otherRoot: 1 } });
});

/** So Codex writes them there: its desktop application in the long form, an editor with a small drive. */
test.each<[string, boolean, string?]>([
  ['\\\\?\\C:\\Users\\Ann\\Shop', true],
  ['c:\\Users\\Ann\\Shop\\web', true],
  ['~/shop', true],
  ['\\\\?\\C:\\Users\\Ann\\Shop-admin', false],
  ['D:\\Users\\Ann\\Shop', false],
  ['~', true, 'C:\\Users\\Ann'],
])('on Windows, %s is of the project: %s', (path, isOurs, root = 'C:\\Users\\Ann\\Shop') => {
  expect(inRootTest('C:\\Users\\Ann', [root])(path)).toBe(isOurs);
});

/** As Codex wrote them for various people, with other names. */
test.each<[appliesTo: string, folder: string, scope: string | undefined]>([
  ['~/shop plus local worktrees under ~/.worktrees/*', 'shop', 'in_root'],
  ['`~/shop` with analysis artifacts under ~/Tools and ~/Documents', 'shop', 'in_root'],
  ['~/shop + ~/hooks', 'hooks', 'in_root'],
  ['global + ~/shop', 'shop', 'unscoped'],
  ['~/Editor(2001776)/Shop and ~/Editor(2001776)/Hooks (main)', 'Editor(2001776)/Hooks', 'in_root'],
  ['~/Research and Development (old)', 'Research and Development (old)', 'in_root'],
  ['~/Fun with Flags, on its main branch', 'Fun with Flags', 'in_root'],
  ['~/Fun with Flags, on its main branch', 'Fun', undefined],
])('what applies to %s is in ~/%s %s', async (appliesTo, folder, scope) => {
  const { home } = thisComputer();
  writeFiles(home, {
    '.codex/memories/MEMORY.md': `# Task Group: A\napplies_to: cwd=${appliesTo}; reuse_rule=safe (for now)\nText`,
    'Fun with Flags/README.md': '',
  });
  const { items } = await readHostMemory('codex', { home, root: join(home, folder) });
  expect(items[0]?.scope).toBe(scope);
});

test('the one file with the work in all repositories is read up to 2 MB', async () => {
  const ours = '# Task Group: Deploys\napplies_to: cwd=~/harbor-shop\nMigrate first.\n';
  const elsewhere = '# Task Group: Next door\napplies_to: cwd=~/other\n';
  const sized = (bytes: number) => ({
    ...ON,
    '.codex/memories/MEMORY.md': (ours + elsewhere).padEnd(bytes, 'Text.\n'),
  });
  const limit = 2 * 1024 * 1024;
  expect((await read(sized(limit))).items).toMatchObject([{ title: 'Deploys' }]);
  expect(skipsOf(await read(sized(limit + 1)))).toEqual([`MEMORY.md too_large ${limit + 1} bytes > ${limit}`]);
});

test("the summary gives this repository's sections, and the general ones when asked", async () => {
  const summary = lines(
    '## Habits',
    'Tests first.',
    "## What's in Memory",
    '### ~/harbor-shop/',
    '#### Today',
    'Now.',
    '### /srv/other',
    'Elsewhere.',
    '### Older Memory Topics',
    '#### ~/harbor-shop',
    'Then.',
    '#### ~/harbor-hooks + ~/harbor-shop',
    'Both.',
    '#### habits',
    'Dropped.',
  );
  const result = await read({ ...ON, '.codex/memories/memory_summary.md': summary }, true);
  expect(result.items.map(({ item_key, title, body, scope }) => [item_key.split('#')[1], title, body, scope])).toEqual([
    ['harbor-shop', 'Codex memory summary — harbor-shop', '## ~/harbor-shop/\n\n#### Today\nNow.', 'in_root'],
    ['older-harbor-shop', 'Codex memory summary — harbor-shop (older topics)', '## ~/harbor-shop\n\nThen.', 'in_root'],
    [
      'older-harbor-hooks-harbor-shop',
      'Codex memory summary — harbor-hooks + harbor-shop (older topics)',
      '## ~/harbor-hooks + ~/harbor-shop\n\nBoth.',
      'in_root',
    ],
    ['global-habits', 'Codex Habits', '## Habits\n\nTests first.', 'suggested'],
  ]);
  expect(result.counts.otherRoot).toBe(1);
  expect((await read({})).items).toHaveLength(3);
});

const ids = [0, 1, 2, 3].map((number) => `01a2cbc3-b978-7b71-b2eb-b656b8c58f1${number}`);
const files = ids.map((_, number) => `rollout_summaries/2026-12-31T11-02-14-k3R${number}-deploys.md`);
const [OURS, IN_WORKTREE, NEXT_DOOR, UNKNOWN] = ids.map((id, at) => `- ${files[at]} — Text; thread_id=${id}\n`);
const IMPORTED = '- extensions/external_agent_import/resources/a.md — Text\n';

test.each<[heading: string, text: string, title?: string]>([
  ['Main / deploys', `#### 2026-12-31\n${OURS}  - docs/deploys.md\n${IN_WORKTREE}`, 'Main / deploys'],
  ['Older Memory Topics\n#### 決済', `- Text (${ids[0]})`, '決済 (older topics)'],
  ['Main', `${OURS}${NEXT_DOOR}`],
  ['Main', `${OURS}${UNKNOWN}`],
  ['Main', `${OURS}${IMPORTED}`],
  ['~/main', `${OURS}`, 'main'],
  ['~/main', 'Text'],
  ['~/next-door', `${OURS}`],
])('in newer memories, the sessions tell whose %s is: %j', async (heading, text, title) => {
  const { home } = thisComputer();
  const { main, worktree } = checkoutWithWorktree(home);
  const folders = [join(main, 'api'), worktree, join(home, 'next-door')];
  const sessions = folders.map((cwd, at) => [files[at], `thread_id: ${ids[at]}\ncwd: ${cwd}\n\nText\ncwd: ${main}\n`]);
  writeFiles(join(home, '.codex/memories_v2'), {
    'memory_summary.md': `v1\n\n## What's in Memory\n\n### ${heading}\n\n${text}`,
    ...Object.fromEntries(sessions),
  });
  const { items, notes } = await readHostMemory('codex', { home, root: main });
  expect(items.map((item) => item.title)).toEqual(title ? [`Codex memory summary — ${title}`] : []);
  expect(notes).toEqual(['Codex memories are off — 1 earlier memory group found.']);
});

/** A person keeps dotfiles in a repository at "~", and has linked ~/blog, which is none. */
test.each([
  ['taxes', 0],
  ['notes', 0],
  ['blog', 1],
  ['blog/drafts', 1],
])('where the home is a repository, older and newer memories of ~/%s give ~/blog %i each', async (folder, count) => {
  const { home } = thisComputer();
  writeFiles(home, {
    'blog/drafts/post.md': '',
    'taxes/paid.md': '',
    'notes/a.md': '',
    '.codex/memories/MEMORY.md': `# Task Group: A\napplies_to: cwd=~/${folder}\nText`,
    '.codex/memories_v2/memory_summary.md': `v1\n\n## What's in Memory\n\n### A\n\n${OURS}`,
    [`.codex/memories_v2/${files[0]}`]: `thread_id: ${ids[0]}\ncwd: ${home}/${folder}\n\nText`,
  });
  for (const repository of [home, join(home, 'taxes')]) execFileSync('git', ['init', '-q', repository]);
  const { items } = await readHostMemory('codex', { home, root: join(home, 'blog') });
  expect(items).toHaveLength(2 * count);
});

test('newer memories and older ones have keys of their own', async () => {
  const summary = '## Habits\nTests first.';
  const names = ['memories/memory_summary.md', 'memories_v2/memory_summary.md'];
  const { items, sources } = await read(Object.fromEntries(names.map((name) => [`.codex/${name}`, summary])), true);
  expect(items.map(({ item_key }) => item_key)).toEqual([
    'codex:memory:memory_summary.md#global-habits',
    'codex:memory:memories_v2/memory_summary.md#global-habits',
  ]);
  expect(sources).toEqual(['~/.codex/memories', '~/.codex/memories_v2']);
});

const FOLDER = 'C:\\Users\\maria.hernandez\\OneDrive - Contoso\\Documents\\Projects\\shop';

/** What their keys have of these titles, as task groups and as general sections of the summary. */
async function slugsOf(titles: string[], elsewhere: string[] = []) {
  const groups = [
    ...titles.map((title) => `# Task Group: ${title}\nText`),
    ...elsewhere.map((title) => `# Task Group: ${title}\napplies_to: cwd=/srv/other\nText`),
  ];
  const files = {
    '.codex/memories/MEMORY.md': lines(...groups),
    '.codex/memories/memory_summary.md': lines(...titles.map((title) => `## ${title}\nText`)),
  };
  const { items } = await read(files, true);
  return items.map(({ title, item_key }) => [title, item_key.split('#')[1]]);
}

test.each([
  [['決済'], '検索'],
  [['Shop'], 'Shop 支払い'],
  [['हिंदी'], 'हिंदू'],
  [['Phase ٣'], 'Phase ٤'],
  [['Deploys', 'deploys'], 'Deploys!'],
  [[`${FOLDER} / payments`, `${FOLDER} / search`], `${FOLDER} / salaries`],
])('%j keep their keys when Codex puts %s on top', async (titles, newest) => {
  const before = Object.fromEntries(await slugsOf(titles));
  expect(Object.fromEntries(await slugsOf([newest, ...titles]))).toMatchObject(before);
});

test('a title has its plain slug unless another one has it too, in whichever project', async () => {
  const titles = ['Café, Größe: 50µs 🚀', `${FOLDER} / payments`];
  const plain = [
    [titles[0], 'cafe-gro-e-50-s'],
    [titles[1], 'c-users-maria-hernandez-onedrive-contoso-documents-projects'],
  ];
  expect((await slugsOf(titles)).slice(0, 2)).toEqual(plain);
  expect((await slugsOf(titles, [`${FOLDER} / search`])).slice(0, 2)).toEqual([
    plain[0],
    [titles[1], expect.stringMatching(`^${plain[1]?.[1]}-[0-9a-f]{8}$`)],
  ]);
});

test.each([
  [`鍵 ${ODD_SECRET}`, `鍵 ${ODD_SECRET}x7`],
  ['ガイド', 'ガイド'.normalize('NFD')],
])('%s and %s count as one title: no secret enters a key, and a Mac may store marks apart', async (...titles) => {
  const [first, second] = (await slugsOf(titles)).map(([, slug]) => slug);
  expect(second).toBe(`${first}-2`);
});

test.each([
  [{}, 'disabled', []],
  [ON, 'no_memories_yet', []],
  [NOTHING_YET, 'disabled', []],
  [{ ...ON, ...NOTHING_YET }, 'no_memories_yet', []],
  [GROUP, 'disabled_with_history', ['unscoped']],
  [{ ...GROUP, ...OVERRIDE }, 'disabled_with_history', ['shadowed_by_override', 'unscoped']],
  [{ ...ON, ...GROUP, ...OVERRIDE }, 'shadowed_by_override', ['unscoped']],
  [{ ...ON, '.codex/memories/MEMORY.md': 'Another format' }, 'format_unsupported', []],
])('%j is %s', async (files, status, flags) => {
  expect(await read(files)).toMatchObject({ status, flags });
});

test('settings that are a link, as dotfiles have it, are followed', async () => {
  const { home } = thisComputer();
  writeFiles(home, { 'dotfiles/codex.toml': '[features]\nmemories = true\n', '.codex/auth.json': '{}' });
  symlinkSync('../dotfiles/codex.toml', join(home, '.codex/config.toml'));
  expect(await read({})).toMatchObject({ status: 'no_memories_yet', skipped: [] });
});

test.each([
  ['[features]\n"memories" = true # on\r\nbroken line', true],
  ['[features]\nmemories = true\nmemories = false', false],
  ['[other]\nfeatures.memories = true\nmemories = true', null],
  ['[features]\n[[servers]]\nmemories = true', null],
  ['[features]\n# memories = true\nmemories = "true"', null],
  ['[features]\nmemory_tool = true\nmemories = false', true],
  ['features.memory_tool = false\nfeatures.memories = true', false],
])('the switch in %j is %s', (config, expected) => {
  expect(codexMemoriesSwitch(config)).toBe(expected);
});

test.each([
  ['applies_to: cwd=/a/b (main; or (old) one), /c/d; reuse=/e', ['/a/b', '/c/d']],
  ['Applies_To:cwd=`/a/` and "C:\\b\\", the docs', ['/a', 'C:\\b']],
  ['applies_to: cwd=/a (and worktrees (as in /b); reuse=safe', ['/a']],
  ['applies_to: old_cwd=/a', []],
])('%s names %j', (line, paths) => {
  expect(parseAppliesTo(line)).toEqual(paths);
});
