/*
 * Runs the reading of Claude's memory from end to end: each test lays out a home and a workspace
 * on disk, calls readHostMemory and compares items, keys, skips, notes and status. The first tests
 * cover the index, topic files, odd files and secrets. Those after them cover which folder is
 * found for a project, a worktree or a bare clone, and the last ones the settings that name
 * another folder or turn the memory off. Several tests write their files first and then call
 * readFolder with no files, which relies on thisComputer giving the same home and root again
 * within a test.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree, moveToBareClone } from '@tarrowind/shared/testing/git-worktree.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { ODD_SECRET, writeOddFiles } from '@tarrowind/stand-ins/agents/homes/odd-files.ts';
import { json, lines } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { expect, test } from 'vitest';
import { fnv1aHex } from '../../host-files/text-identity.ts';
import { readHostMemory } from '../read-agents.ts';
import { skipsOf, thisComputer } from '../testing/reading.ts';

/**
 * Puts the files where Claude Code would keep its memory of the workspace, then reads. With {} it
 * adds no memories, so what is found comes from files that the test wrote before.
 */
function readFolder(files: Record<string, string>) {
  const { home, root } = thisComputer();
  writeFiles(claudeMemoryFolder(home, root), files);
  return readHostMemory('claude', { home, root });
}

// The link to ./topic.md matches Topic.md because names are compared in lower case, so that bullet
// is dropped in favour of the file. The link to gone.md matches no file, so its bullet stays.
test('the index gives its bullets, but for those that only point to a topic file; prose is owned up to', async () => {
  const result = await readFolder({
    'MEMORY.md': lines(
      '# Memory',
      '- [Topic](./topic.md) — read from its file',
      '  * see [Gone](gone.md): its file is no more',
      '- Ports - the shop listens on 8080',
      '  and a wrapped line',
      '- Ports - the admin on 8081\r',
      '- short',
      '- 用中文回复',
      '---',
      'Some prose.',
    ),
    'Topic.md': '---\nname: Caches: two kinds\n---\n\nOne for pages, one for prices.\n',
    'bare.md': '---\ntype: only front matter\n---\n',
    'tiny.md': '---\nname: Tiny\n---\nok',
    'language.md': '---\nname: Language\n---\n用中文回复',
  });
  // Both bullets titled Ports share a slug, and only the hash of the body keeps their keys apart.
  // The Chinese text yields no slug and gets "untitled". A file of nothing but front matter keeps
  // its whole text as the body, and topics are sorted without regard to case: bare, language,
  // Topic.
  expect(result.items.map(({ item_key, title, body }) => [item_key.split('/').at(-1), title, body])).toEqual([
    [`MEMORY.md#gone-${fnv1aHex('Gone — its file is no more')}`, 'Gone', 'Gone — its file is no more'],
    [`MEMORY.md#ports-${fnv1aHex('Ports - the shop listens on 8080')}`, 'Ports', 'Ports - the shop listens on 8080'],
    [`MEMORY.md#ports-${fnv1aHex('Ports - the admin on 8081')}`, 'Ports', 'Ports - the admin on 8081'],
    [`MEMORY.md#untitled-${fnv1aHex('用中文回复')}`, '用中文回复', '用中文回复'],
    ['bare.md', 'bare', '---\ntype: only front matter\n---'],
    ['language.md', 'Language', '用中文回复'],
    ['Topic.md', 'Caches: two kinds', 'One for pages, one for prices.'],
  ]);
  expect(result).toMatchObject({ status: 'waiting', counts: { indexEntries: 4, topicFiles: 3 } });
  // The two are the wrapped line and "Some prose."; the heading and the rule do not count, nor
  // does the bullet "short", which is dropped without a note.
  expect(result.notes).toEqual(['2 lines of MEMORY.md are not shared: only list items are, each on one line.']);
  // "ok" is too little to be a memory, though the five Chinese characters in language.md are
  // enough.
  expect(skipsOf(result)).toEqual(['tiny.md empty']);
});

test('odd files are passed over with a reason, and the rest is read', async () => {
  const computer = thisComputer();
  writeWorkspace(computer.root);
  writeOddFiles(computer);
  const result = await readHostMemory('claude', computer);
  expect(result.items).toMatchObject([
    { title: 'café menü', bytes: 52, redactions: 0 },
    { body: 'The test gateway takes the key [REDACTED-anthropic-key] on weekdays.', redactions: 1 },
  ]);
  // One byte over the limit is already too much, and the file is then left out whole rather than
  // cut.
  expect(skipsOf(result)).toEqual(['huge.md too_large 131073 bytes > 131072', 'linked.md symlink']);
});

test('no piece of a secret survives in a key or in a title that is cut', async () => {
  // In the first bullet the secret is at the very start, where the slug of the key is taken from.
  // In the second, 20 times "word " makes 100 characters, so the cut of the title at 120 would
  // fall inside a longer secret and could leave a piece that no longer looks like one.
  const result = await readFolder({ 'MEMORY.md': lines(`- ${ODD_SECRET}`, `- ${'word '.repeat(20)}${ODD_SECRET}`) });
  expect(result.items).toHaveLength(2);
  expect(JSON.stringify(result)).not.toContain('x7x7');
});

// Two of the ways to name a folder: with all but letters and digits replaced, "Web_shop v2.0"
// becomes Web-shop-v2-0; with only separators, colons and dots replaced, it becomes "Web_shop
// v2-0".
test.each(['Web-shop-v2-0', 'Web_shop v2-0'])('a project of an odd name is found as %s', async (name) => {
  const { home } = thisComputer();
  const root = join(home, 'Web_shop v2.0');
  // The "-" between the two parts stands for the slash between the home and the project.
  const project = `${home.replace(/[^a-zA-Z0-9]/g, '-')}-${name}`;
  writeFiles(join(home, '.claude', 'projects', project, 'memory'), { 'a.md': 'Something to know.' });
  expect(await readHostMemory('claude', { home, root })).toMatchObject({ items: [{ title: 'a' }] });
});

/** Where dotfiles have the home be a repository, Claude Code keeps in one folder what it learns anywhere in it. */
test('~/blog, which is no repository, gets nothing of what was learned elsewhere in the home', async () => {
  const { home } = thisComputer();
  const root = join(home, 'blog');
  writeFiles(root, { 'post.md': '' });
  // Makes the home a repository, so that git run in ~/blog would find that one above it.
  execFileSync('git', ['init', '-q', home]);
  writeFiles(claudeMemoryFolder(home, home), { 'taxes.md': 'What was paid.' });
  expect((await readHostMemory('claude', { home, root })).items).toEqual([]);
  writeFiles(claudeMemoryFolder(home, root), { 'blog.md': 'How posts begin.' });
  expect((await readHostMemory('claude', { home, root })).items).toMatchObject([{ title: 'blog' }]);
});

// Both folders exist. The repository's root is tried before the workspace and the first folder
// found is the only one read, so tree.md does not show up.
test("a worktree shares the main checkout's memory", async () => {
  const { home } = thisComputer();
  const { main, worktree } = checkoutWithWorktree(home);
  writeFiles(claudeMemoryFolder(home, main), { 'main.md': 'Known in the main checkout.' });
  writeFiles(claudeMemoryFolder(home, worktree), { 'tree.md': 'Known in the worktree.' });
  const { items } = await readHostMemory('claude', { home, root: worktree });
  expect(items).toMatchObject([{ title: 'main' }]);
});

test.each(['shop.git', 'shop/.bare', 'shop'])(
  'the worktrees of the bare clone %s share its memory, at which no folder gets that only names it',
  async (name) => {
    const { home } = thisComputer();
    const { worktree } = checkoutWithWorktree(home);
    const clone = moveToBareClone(home, name);
    // This .git file points into the clone as a worktree's would, but git did not make it. Naming
    // the clone must not be enough to read its memory.
    writeFiles(home, { 'unpacked/.git': `gitdir: ${clone}/worktrees/feature` });
    writeFiles(claudeMemoryFolder(home, clone), { 'clone.md': 'Known in all worktrees.' });
    const read = (root: string) => readHostMemory('claude', { home, root });
    expect(await read(worktree)).toMatchObject({ items: [{ title: 'clone' }] });
    expect(await read(join(home, 'unpacked'))).toMatchObject({ items: [], status: 'no_memories_yet' });
  },
);

// Local settings go before those of the project, and these before the user's. A relative path is
// refused with a note, while the number 7 is passed over without one. Trust has to be exactly
// true: "yes" does not count.
test.each([
  { trusted: true, local: '~/local', wins: 'local', notes: [] },
  {
    trusted: true,
    local: 'near',
    wins: 'project',
    notes: ['Ignored autoMemoryDirectory "near": it must be absolute or start with ~/.'],
  },
  {
    trusted: 'yes',
    local: 7,
    wins: 'user',
    notes: ['Ignored autoMemoryDirectory from .claude/settings.json: this folder is not trusted.'],
  },
  // Such as a download folder, into which anything may be unpacked later.
  {
    trusted: true,
    noted: '..',
    wins: 'user',
    notes: ['Ignored autoMemoryDirectory from .claude/settings.json: this folder is not trusted.'],
  },
])('the folder named in the $wins settings wins', async ({ trusted, noted = '.', local, wins, notes }) => {
  const { home, root } = thisComputer();
  for (const name of ['local', 'project', 'user'])
    writeFiles(join(home, name), { [`${name}.md`]: 'Something to know.' });
  // Trust noted for ".." is that of the parent folder, which must not extend to the workspace. The
  // user's settings start with a byte order mark, and the cases that the user wins show that they
  // are parsed all the same.
  writeFiles(home, {
    '.claude.json': json({ projects: { [join(root, noted)]: { hasTrustDialogAccepted: trusted } } }),
    '.claude/settings.json': `\uFEFF${json({ autoMemoryDirectory: '~/user' })}`,
  });
  writeFiles(root, {
    '.claude/settings.json': json({ autoMemoryDirectory: '~/project' }),
    '.claude/settings.local.json': json({ autoMemoryDirectory: local }),
  });
  expect(await readFolder({})).toMatchObject({ items: [{ item_key: `claude:memory:custom/${wins}.md` }], notes });
});

// Local settings would win if the link to the other client's were followed, and b.md would be
// read. Getting a.md shows that this link is refused and the one in the home is not.
test('settings of the person may be a link, as dotfiles have it, and those of a project may not', async () => {
  const { home, root } = thisComputer();
  writeFiles(home, {
    'dotfiles/claude.json': json({ autoMemoryDirectory: '~/notes' }),
    'notes/a.md': 'Something to know.',
    'other-client/claude.json': json({ autoMemoryDirectory: '~/private' }),
    'private/b.md': 'Something else.',
  });
  // symlinkSync does not make the folder that the link goes into.
  for (const folder of [home, root]) mkdirSync(join(folder, '.claude'), { recursive: true });
  symlinkSync('../dotfiles/claude.json', join(home, '.claude/settings.json'));
  symlinkSync('../../other-client/claude.json', join(root, '.claude/settings.local.json'));
  expect((await readFolder({})).items).toMatchObject([{ item_key: 'claude:memory:custom/a.md' }]);
});

// The scope hangs on where the folder really is and on whether git may track the settings.
// "~/.claude/../journal" only starts among Claude Code's own folders, and linked/inner only seems
// to lie in the workspace.
test.each<{ named: string; scope: string; settings?: string }>([
  { named: '~/journal', scope: 'unscoped' },
  { named: '~/.claude/../journal', scope: 'unscoped' },
  { named: '~/harbor-shop/linked/inner', scope: 'unscoped' },
  { named: '~/journal', scope: 'unscoped', settings: 'behind a link' },
  { named: '~/journal', scope: 'unscoped', settings: 'another project’s' },
  // A disk that ignores case finds that file too.
  { named: '~/journal', scope: 'unscoped', settings: 'tracked with a capital' },
  { named: '~/journal', scope: 'in_root', settings: 'untracked' },
  // As a person may link those of the main checkout into a worktree.
  { named: '~/journal', scope: 'in_root', settings: 'another project’s, untracked' },
  { named: '~/harbor-shop/notes', scope: 'in_root' },
  { named: '~/.claude/notes', scope: 'in_root' },
])(
  'memories in $named, named by a repository’s settings ($settings), are $scope',
  async ({ named, scope, settings }) => {
    const { home, root } = thisComputer();
    for (const folder of ['journal', 'journal/inner', '.claude/notes', 'harbor-shop/notes']) {
      // Nothing in this text points to the workspace, so an item that is rated by its words comes
      // out as unscoped.
      writeFiles(join(home, folder), { 'day.md': 'Met Anna for lunch.' });
    }
    // Through this link ~/harbor-shop/linked/inner is really ~/journal/inner, outside the
    // workspace.
    symlinkSync(join(home, 'journal'), join(root, 'linked'));
    const name = settings === 'tracked with a capital' ? 'Settings.local.json' : 'settings.local.json';
    writeFiles(root, { [`config/${name}`]: '{}' });
    writeFiles(home, { 'other-client/.claude/settings.local.json': '{}' });
    // One of three layouts for .claude: a link to config in the same repository, a link to another
    // project's folder, or a plain folder renamed from config.
    if (settings === 'behind a link') symlinkSync('config', join(root, '.claude'));
    else if (settings?.startsWith('another project’s')) symlinkSync('../other-client/.claude', join(root, '.claude'));
    else renameSync(join(root, 'config'), join(root, '.claude'));
    execFileSync('git', ['init'], { cwd: root, stdio: 'pipe' });
    // Both cases that end in "untracked" leave git's index empty. --force adds the settings even
    // where an ignore rule covers them.
    if (!settings?.endsWith('untracked')) execFileSync('git', ['add', '--force', '.'], { cwd: root });
    // What counts is whose file it is, not what it said when it was committed.
    writeFiles(root, { '.claude/settings.local.json': json({ autoMemoryDirectory: named }) });

    const result = await readHostMemory('claude', { home, root });
    // The hash in the key is that of the real folder, so a choice made for one folder does not
    // carry over to another that the repository names later.
    const label = scope === 'in_root' ? 'custom' : expect.stringMatching(/^custom-[0-9a-f]{8}$/);
    expect(result.items).toMatchObject([{ scope }]);
    expect(result.items[0]!.item_key.split(/[:/]/)).toEqual(['claude', 'memory', label, 'day.md']);
    // The one note tells that only the repository's settings name the folder, and that the person
    // picks what is shared.
    expect([result.status, result.notes.length]).toEqual(scope === 'in_root' ? ['waiting', 0] : ['unscoped', 1]);
  },
);

test('with auto-memory off, earlier memories are still found', async () => {
  const { home, root } = thisComputer();
  expect((await readFolder({})).status).toBe('no_memories_yet');
  writeFiles(home, { '.claude/settings.json': json({ autoMemoryEnabled: true }) });
  // The project's false goes before the user's true. The local file breaks off in the middle of
  // its JSON and counts as having no say, rather than making the read fail.
  writeFiles(root, {
    '.claude/settings.json': json({ autoMemoryEnabled: false }),
    '.claude/settings.local.json': '{"aut',
  });
  expect((await readFolder({})).status).toBe('disabled');
  expect(await readFolder({ 'a.md': 'Something to know.', 'b.md': 'Something else.' })).toMatchObject({
    status: 'disabled_with_history',
    items: { length: 2 },
    notes: ['Claude auto-memory is off — 2 earlier memories found.'],
  });
});
