/*
 * Runs the agents' memory and plan readers against files placed in a home folder and a workspace,
 * and compares statuses, items, keys, scopes and skips. Most cases go through one helper that
 * writes the files and picks a host's result; the last two call the plan parsers directly. Cases
 * that need links, file times or a filled workspace prepare these first and then call the helper,
 * which reads the same home.
 */
import { mkdirSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { memoryHosts } from '@tarrowind/shared/memory-agents.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { writeAgentHomes } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { json } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { expect, test } from 'vitest';
import { renderPlanFile } from '../../context/plans/plan-file.ts';
import { hasNameOf } from '../host-files/item-keys.ts';
import { ANTIGRAVITY_FOLDERS } from './antigravity/folders.ts';
import { readClaudeSettings } from './claude/settings.ts';
import { parseCursorPlan } from './cursor/plans.ts';
import { parseMarkdownPlan } from './markdown-plan.ts';
import { readAllPlans, readHostMemory } from './read-agents.ts';
import { skipsOf, thisComputer } from './testing/reading.ts';

const UUID = '7d3e9b14-2a6f-4c85-b0d7-91e4a5c3f268';
const BRAIN = `.gemini/antigravity/brain/${UUID}`;
const KNOWLEDGE = '.gemini/antigravity/knowledge';

async function read(host: string, kind: string, files: Record<string, string>) {
  // Tests that place files beforehand call `thisComputer` themselves and rely on getting the same
  // folders here.
  const { home, root } = thisComputer();
  writeFiles(home, files);
  // This finds a host only for the kind "memory"; for "plan" it is undefined and the call goes on
  // to the plans. Searching the list also narrows the plain string to the type that
  // `readHostMemory` takes.
  const memoryHost = memoryHosts.find((name) => name === host && kind === 'memory');
  if (memoryHost) return readHostMemory(memoryHost, { home, root });
  // The plans of all hosts are read and one result is picked, so a failure in another agent's
  // reader shows up here as well.
  return (await readAllPlans(home, root, await readClaudeSettings(home, root))).find((plans) => plans.host === host)!;
}

test('reads the full homes of five agents, changes nothing, and shows no path of the home folder', async () => {
  const computer = thisComputer();
  const { home, root } = computer;
  writeWorkspace(root);
  writeAgentHomes(computer);
  // Taken after the homes are written and before the first read, for the comparison at the end.
  const before = readFiles(home);
  const memories = await Promise.all(memoryHosts.map((host) => readHostMemory(host, computer)));
  const plans = await readAllPlans(home, root);

  // One row for each memory host, in the order of the list: the status, then the titles.
  expect(memories.map(({ status, items }) => [status, ...items.map(({ title }) => title)])).toEqual([
    ['waiting', 'Package manager', 'Commit messages', 'Refund rounding', 'Staging deploys'],
    ['waiting', 'Refund rounding', 'Flaky basket test', 'Codex memory summary — harbor-shop'],
    ['unscoped', 'Stock reservations'],
    ['unscoped', 'Invoice numbers'],
  ]);
  const planItems = plans.flatMap(({ items }) => items);
  const all = [...planItems, ...memories.flatMap(({ items }) => items)];
  expect(all.filter(({ item_key, displayPath }) => !hasNameOf(item_key, displayPath))).toEqual([]);
  // The hosts come in the order of the reader table, and Cursor's workspace folder comes before
  // its home folder. A null checklist means a plan without boxes, not one with nothing done.
  expect(planItems.map(({ item_key, title, scope, plan }) => [item_key, title, scope, plan?.checklist])).toEqual([
    ['cursor:plan:workspace/saved_baskets_9f2c.plan.md', 'Saved baskets', 'in_root', { total: 2, done: 1 }],
    ['cursor:plan:user/dotfiles_4b1e.plan.md', 'Tidy the dotfiles', 'unscoped', null],
    ['claude:plan:guest-checkout.md', 'Guest checkout', 'suggested', { total: 2, done: 1 }],
    [expect.stringMatching(/^codex:plan:[\w-]{36}\/[\w-]{36}$/), 'Retry failed webhooks', 'suggested', null],
    [`antigravity:plan:brain/${UUID}`, 'Faster product search', 'suggested', { total: 3, done: 1 }],
    ['windsurf:plan:devin/gift-cards.md', 'Gift cards', 'unscoped', { total: 1, done: 0 }],
    ['windsurf:plan:windsurf/archive/newsletter.md', 'Newsletter sign-up', 'unscoped', { total: 1, done: 1 }],
  ]);
  expect(planItems.filter(({ experimental }) => experimental).map(({ host }) => host)).toEqual([
    'codex',
    'antigravity',
  ]);
  const shown = [...memories, ...plans].flatMap(({ items, sources }) => [
    ...sources,
    ...items.map((item) => item.displayPath),
  ]);
  // Filtering down to an empty list makes a failure print the offending paths.
  expect(shown.filter((path) => !path.startsWith('~/'))).toEqual([]);
  expect(readFiles(home)).toEqual(before);
});

// `no_memories_yet` stands for folders where nothing like a memory or plan was met, such as one
// with only a lock file. `format_unsupported` means something was there but could not be used, and
// `needs_attention` covers the empty artifact and the plan that is too large: 65,537 times "x" is
// one byte above the limit of 65,536.
test.each<[string, string, Record<string, string>, string, string[]]>([
  ['antigravity', 'memory', { [`${KNOWLEDGE}/a.pb`]: 'x' }, 'format_unsupported', []],
  ['antigravity', 'memory', { [`${KNOWLEDGE}/knowledge.lock`]: '' }, 'no_memories_yet', []],
  [
    'antigravity',
    'memory',
    { [`${KNOWLEDGE}/a/metadata.json`]: '{"tit' },
    'format_unsupported',
    ['a format_unsupported metadata.json missing or unrecognised'],
  ],
  [
    'antigravity',
    'memory',
    { [`${KNOWLEDGE}/a/metadata.json`]: '{"name":"A"}' },
    'format_unsupported',
    ['a format_unsupported no artifacts/ folder'],
  ],
  [
    'antigravity',
    'memory',
    { [`${KNOWLEDGE}/a/metadata.json`]: '{"name":"A"}', [`${KNOWLEDGE}/a/artifacts/a.md`]: ' ' },
    'needs_attention',
    ['artifacts empty'],
  ],
  ['windsurf', 'memory', { '.codeium/windsurf/memories/global_rules.md': 'Be brief.' }, 'no_memories_yet', []],
  ['windsurf', 'memory', { '.codeium/windsurf/memories/a.pb': 'x' }, 'format_unsupported', []],
  [
    'cursor',
    'plan',
    { '.cursor/plans/a.plan.md': '---\ntodos: many\n---\nText' },
    'format_unsupported',
    ['a.plan.md format_unsupported'],
  ],
  [
    'claude',
    'plan',
    { '.claude/plans/a.md': 'x'.repeat(65_537) },
    'needs_attention',
    ['a.md too_large 65537 bytes > 65536'],
  ],
  ['codex', 'plan', { '.codex/plans/notes/PLAN.md': 'Text' }, 'format_unsupported', []],
  ['codex', 'plan', { [`.codex/plans/${UUID}/${UUID}/PLAN.md`]: '' }, 'format_unsupported', ['PLAN.md empty']],
  ['codex', 'plan', { [`.codex/plans/${UUID}/${UUID}/other.md`]: '' }, 'no_memories_yet', []],
  [
    'antigravity',
    'plan',
    { [`${BRAIN}/task.md`]: 'Text' },
    'format_unsupported',
    ['task.md format_unsupported metadata missing or unrecognised'],
  ],
  [
    'antigravity',
    'plan',
    { [`${BRAIN}/task.md`]: 'Text', [`${BRAIN}/task.md.metadata.json`]: json({ artifactType: 'ARTIFACT_TYPE_OTHER' }) },
    'format_unsupported',
    ['task.md format_unsupported metadata missing or unrecognised'],
  ],
])('%s: a %s folder without anything usable (%#)', async (host, kind, files, status, skips) => {
  const result = await read(host, kind, files);
  // The skips are compared too, since several rows differ in nothing else that the result shows.
  expect([result.status, result.items, skipsOf(result)]).toEqual([status, [], skips]);
});

// A summary goes before the artifacts, each of which gets a heading from its file name. A blank
// title counts as none, and the first line of the description takes its place without being
// repeated in the body.
test.each([
  [{ title: 'Title', summary: 'Summary' }, 'Title', 'Summary\n\n## a\n\nText'],
  [{ title: 'Title' }, 'Title', '## a\n\nText'],
  [{ title: ' ', description: 'First\nSecond' }, 'First', '## a\n\nText'],
])('knowledge with the metadata %j', async (metadata, title, body) => {
  const { items } = await read('antigravity', 'memory', {
    [`${KNOWLEDGE}/k/metadata.json`]: json({ ...metadata, lastModified: '2026-03-01T10:00:00Z' }),
    [`${KNOWLEDGE}/k/artifacts/a.md`]: 'Text\n',
  });
  // The time comes from `lastModified` in the metadata, not from the files, and gains milliseconds
  // on the way.
  expect(items).toMatchObject([{ title, body, updated_at: '2026-03-01T10:00:00.000Z', experimental: true }]);
});

// The text has no heading, so the title is made from the first eight characters of the folder's
// UUID.
test("a task alone is one of Antigravity's plans", async () => {
  const { items } = await read('antigravity', 'plan', {
    [`${BRAIN}/task.md`]: '- [ ] Begin\n',
    [`${BRAIN}/task.md.metadata.json`]: json({ artifactType: 'ARTIFACT_TYPE_TASK', updatedAt: '2026-03-01T10:00:00Z' }),
  });
  expect(items).toMatchObject([
    { title: 'Antigravity plan 7d3e9b14', body: '## Task\n\n- [ ] Begin', updated_at: '2026-03-01T10:00:00Z' },
  ]);
});

// `day` sets the time inside the metadata and `written` the time of the files. The second row sets
// them against each other: day 2 wins over the copy written later. Where the days are equal, as in
// the third row, the file time decides. In the last row the newer copy is blank, so the older one
// is kept.
test.each<[string, { text: string; day?: number; written?: number }[], string]>([
  ['changed by the IDE', [{ text: 'Old' }, { text: 'New', day: 2 }, { text: 'Old' }], 'New'],
  [
    'changed by the application',
    [
      { text: 'New', day: 2 },
      { text: 'Old', written: 2 },
    ],
    'New',
  ],
  ['edited by hand', [{ text: 'Old' }, { text: 'Old' }, { text: 'New', written: 2 }], 'New'],
  ['half taken along', [{ text: 'Whole' }, { text: ' ', day: 2 }], 'Whole'],
])("what Antigravity's programs took over from each other counts once: %s", async (_, copies, expected) => {
  const { home } = thisComputer();
  for (const [index, { text, day = 1, written = 1 }] of copies.entries()) {
    // The index of a copy picks the program's folder, so the rows with three copies need three
    // folders in the list.
    const folder = join(home, ANTIGRAVITY_FOLDERS[index]!);
    const updatedAt = `2026-12-0${day}T10:00:00Z`;
    const files = {
      [`brain/${UUID}/task.md`]: text,
      [`brain/${UUID}/task.md.metadata.json`]: json({ updatedAt }),
      'knowledge/tides/metadata.json': json({ title: 'Tides', updatedAt }),
      'knowledge/tides/artifacts/tides.md': text,
    };
    writeFiles(folder, files);
    // The times are set after the writing, which would otherwise leave the present time on the
    // files.
    for (const name of Object.keys(files)) utimesSync(join(folder, name), written, written);
  }
  // One pattern serves the plan and the knowledge item, as it looks only at the end, after
  // whatever heading goes before.
  const body = expect.stringMatching(`\n\n${expected}$`);
  expect((await read('antigravity', 'plan', {})).items).toMatchObject([
    { item_key: `antigravity:plan:brain/${UUID}`, body },
  ]);
  expect((await read('antigravity', 'memory', {})).items).toMatchObject([
    { item_key: 'antigravity:memory:knowledge/tides', body },
  ]);
});

// One program shares just the `brain` folder and another its whole folder, so the same plan can be
// reached by three paths. It must give one item, and the two repeats must not be reported as
// skipped.
test("a folder that Antigravity's programs share by a link is read once, and nothing is amiss", async () => {
  const { home } = thisComputer();
  writeFiles(home, { [`${BRAIN}/task.md`]: 'Text', [`${BRAIN}/task.md.metadata.json`]: '{}' });
  mkdirSync(join(home, '.gemini/antigravity-ide'));
  // A relative target is resolved from the folder that holds the link, hence the `../` here and
  // none in the next link.
  symlinkSync('../antigravity/brain', join(home, '.gemini/antigravity-ide/brain'));
  symlinkSync('antigravity', join(home, '.gemini/antigravity-cli'));
  const result = await read('antigravity', 'plan', {});
  expect([result.items.length, result.skipped]).toEqual([1, []]);
});

test("Antigravity's many plans are read whole and in their latest copy or not at all, and leave another program's room", async () => {
  const { home } = thisComputer();
  const [application, ide] = ANTIGRAVITY_FOLDERS as [string, string];
  const plan = (program: string, index: number, text: string) => {
    // Starting at 100 keeps the ending at three digits, so each name is still a whole UUID: index
    // 70 ends in 170.
    const folder = join(home, program, 'brain', `${UUID.slice(0, -3)}${100 + index}`);
    for (const type of ['implementation_plan', 'task', 'walkthrough'])
      writeFiles(folder, { [`${type}.md`]: `# ${text}`, [`${type}.md.metadata.json`]: '{}' });
    // Writing files into a folder changes its time, so this has to come after the loop. A higher
    // index makes a newer plan.
    utimesSync(folder, index, index);
  };
  for (let index = 0; index < 70; index++) plan(application, index, 'New');
  // Plan 0 now exists in both programs, while plan 70 exists in the second one only.
  plan(ide, 0, 'Old');
  plan(ide, 70, 'Other');
  const { items, skipped } = await read('antigravity', 'plan', {});
  const whole = (text: string) => Array(3).fill(`# ${text}`).join('\n\n');
  // Each plan has three files: 66 plans make 198, and one more would make 201, above a limit of
  // 200. The plan of the second program is still read, and no text "Old" appears.
  expect(items.map(({ body }) => body)).toEqual([...Array(66).fill(whole('New')), whole('Other')]);
  // There are 72 folders, 70 and 2. With 67 read, five are left: four from the first program and
  // the second copy of plan 0.
  expect(skipped.map(({ reason }) => reason)).toEqual(Array(5).fill('file_cap'));
});

// The workspace `harbor-shop` lies in the home folder, so the helper can fill both. The first
// reading takes `~` for the home folder, the second for a folder of that name in the workspace.
test('a plans folder named "~/plans" is looked for in both of its readings', async () => {
  const { items } = await read('claude', 'plan', {
    '.claude/settings.json': json({ plansDirectory: '~/plans' }),
    'plans/a.md': 'At home',
    'harbor-shop/~/plans/b.md': 'In the workspace',
  });
  expect(items.map(({ item_key, scope }) => [item_key, scope])).toEqual([
    ['claude:plan:~/plans/a.md', 'unscoped'],
    ['claude:plan:workspace/~/plans/b.md', 'in_root'],
  ]);
});

// By its path, `docs/private` belongs to the workspace, but `docs` is a link to the home folder,
// where the helper then puts the diary. The plan is still read; only its scope changes.
test('plans behind a link that leads out of the workspace are not taken for its own', async () => {
  const { home, root } = thisComputer();
  writeFiles(root, { '.claude/settings.json': json({ plansDirectory: 'docs/private' }) });
  symlinkSync(home, join(root, 'docs'));
  expect(await read('claude', 'plan', { 'private/diary.md': 'Mine' })).toMatchObject({
    items: [{ scope: 'unscoped' }],
  });
});

test("the service's own plans in Claude Code's folder are not taken for the agent's", async () => {
  // The real renderer makes the file, so the test also fails if what it writes and what the reader
  // looks for drift apart.
  const pulled = renderPlanFile('Pulled', 'From the service.', 'active', { documentId: UUID, projectId: null });
  const result = await read('claude', 'plan', { '.claude/plans/pulled.md': pulled });
  // An excluded copy is not counted as unsupported, which is why the status is not
  // `format_unsupported`.
  expect([result.status, result.items, skipsOf(result)]).toEqual([
    'no_memories_yet',
    [],
    ['pulled.md excluded Vextal plan'],
  ]);
});

test('of too many plans, the oldest is left out', async () => {
  const plans = join(thisComputer().home, '.claude', 'plans');
  // That is one file more than the limit of 200.
  writeFiles(plans, Object.fromEntries(Array.from({ length: 201 }, (_, index) => [`${index}.md`, 'A plan'])));
  // The time is in seconds since 1970, which makes this file older than all the others and puts it
  // last in the order of reading.
  utimesSync(join(plans, '17.md'), 1, 1);
  expect(skipsOf(await read('claude', 'plan', {}))).toEqual(['17.md file_cap >200 files']);
});

test("a Cursor plan's overview and to-do list become part of its text", () => {
  // Of the four entries two remain: A, whose status "cancelled" counts as done, and b, which is
  // named by its id and open for want of a status. The third has no name and the fourth is no map.
  const todos = '[{ content: A, status: cancelled }, { id: b }, { status: done }, text]';
  expect(
    parseCursorPlan(`---\noverview: Why\ntodos: ${todos}\n---\n## How\n- [x] Not counted`, 'my_plan.plan.md'),
  ).toEqual({
    title: 'my plan',
    body: 'Why\n\n## How\n- [x] Not counted\n\n## Todos\n\n- [x] A\n- [ ] b',
    plan: { checklist: { total: 2, done: 1 }, overview: 'Why', headings: ['How'] },
  });
  expect(parseCursorPlan('---\noverview: Why\n---\nWhy not', 'a.plan.md')?.body).toBe('Why not');
  // Without front matter the Markdown parser takes over, and it accepts a second-level heading as
  // the title.
  expect(parseCursorPlan('## Plain', 'a.plan.md')?.title).toBe('Plain');
});

test('a Markdown plan keeps front matter that is none, and counts every kind of box', () => {
  expect(parseMarkdownPlan('---\ntitle: Named\n---\n# Heading', 'a.md')).toMatchObject({
    title: 'Named',
    body: '# Heading',
  });
  // Three boxes count: `[X]`, `[~]` and `[-]`, of which only the first is done. `[y]` is no known
  // mark, and `-[ ]` lacks the space after the dash.
  const text = '---\nA sentence between rules\n---\n1. [X] a\n  + [~] b\n2) [-] c\n- [y] d\n-[ ] e';
  expect(parseMarkdownPlan(text, 'a.md')).toMatchObject({
    title: 'a',
    body: text,
    plan: { checklist: { total: 3, done: 1 } },
  });
});
