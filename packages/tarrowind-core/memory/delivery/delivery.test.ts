/*
 * Real Git repositories are built in temporary folders, an index is planned, applied, released and
 * removed in them, and then the files on disk are compared with what Git itself reports. Most
 * tests take one path: a repository helper makes the checkout, `plan` fills in a request,
 * `deliver` applies it at once, and `routes`, `filesOf` or `untracked` reads the result. Where
 * something has to happen between planning and writing, a test calls `plan` and
 * `applyIndexDelivery` separately. The effect hook, `PATH` and the clock are shared by the whole
 * process, so a test that replaces one affects whatever runs until it is put back.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { indexBehindLink, unusableIndex } from '@tarrowind/shared/failures/memory.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { END_MARKER, START_MARKER } from '@tarrowind/shared/memory-section/managed-section.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { type FolderContents, readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree, moveToBareClone } from '@tarrowind/shared/testing/git-worktree.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { buildSharedMemoryIndex } from '../shared-index/build-index.ts';
import { IGNORE_FILE_TEXT, OWNED_MARKER } from '../shared-index/targets.ts';
import { applyIndexDelivery, releaseAgentsMd, removeIndexDelivery } from './apply-delivery.ts';
import { checkDeliveryInvariants, type DeliveryPlan } from './delivery-plan.ts';
import { checkAgentsMdTracking } from './git-queries.ts';
import { type DeliveryRequest, planIndexDelivery } from './plan-delivery.ts';

/**
 * The order here is not that of the plan's rows: a later test finds Cursor at index 2 and Windsurf
 * at index 3 of `hosts`, while this list has Codex at 3. Read rows by name unless that order is
 * what is meant.
 */
const ALL = ['antigravity', 'windsurf', 'cursor', 'codex', 'claude', 'unknown'];
const CLAUDE = '.claude/rules/vextal-shared-memory.md';
const CURSOR = '.cursor/rules/vextal-shared-memory.mdc';
const DEVIN = '.devin/rules/vextal-shared-memory.md';
const AGENTS = '.agents/rules/vextal-shared-memory.md';
const FOR_CLAUDE = ['.claude/rules/.gitignore', CLAUDE];
const FOR_CURSOR = ['.cursor/rules/.gitignore', CURSOR];
/**
 * Cursor and Claude Code have a `.gitignore` beside their rule, the other two folders an
 * `.npmignore`. The lists are compared with `written` element by element, so they also fix the
 * order: in each folder the ignore file comes before the rule that it is to cover.
 */
const FOR_OTHERS = [...FOR_CURSOR, ...[DEVIN, AGENTS].flatMap((path) => [join(dirname(path), '.npmignore'), path])];
/**
 * One id serves the whole run, so a second delivery has the same text to write and can count as
 * unchanged.
 */
const NOTE_ID = randomUUID();

/** What earlier versions made for Claude Code. */
const FORMER_INDEX = { '.vextal/agent-memory.md': `${OWNED_MARKER}\n` };
/**
 * The same two markers enclose a real index in AGENTS.md, so the markers alone do not tell an
 * import from an index. Only the line between them does.
 */
const IMPORT = `${START_MARKER}\n@.vextal/agent-memory.md\n${END_MARKER}\n`;

/**
 * A Git that exits with anything but 0 throws here, so a broken setup fails the test at once, and
 * some tests use that as their check. No shell is involved, so names with spaces or brackets need
 * no quoting.
 */
const git = (root: string, ...args: string[]) => execFileSync('git', args, { cwd: root, stdio: 'pipe' }).toString();
/**
 * The identity is given on the command line, as a machine without a configured Git user would
 * refuse to commit. An empty commit is allowed because some cases commit no files at all, and a
 * worktree needs a commit to start from.
 */
const commit = (root: string) =>
  git(root, '-c', 'user.name=Test', '-c', 'user.email=test@vextal.example', 'commit', '--allow-empty', '-m', 'Begin');
/**
 * This is what `git add .` would newly pick up: `--exclude-standard` applies each `.gitignore`,
 * the exclude file and the person's global ignore file. An empty list therefore means that nothing
 * we wrote could be published by accident.
 */
const untracked = (root: string) => git(root, 'ls-files', '--others', '--exclude-standard').split('\n').filter(Boolean);
/**
 * Use `readFiles` without the pattern where the exclude file has to be compared too. In a linked
 * worktree `.git` is a file and not a folder, so the pattern, which ends in a slash, does not
 * match it.
 */
const filesOf = (root: string) => readFiles(root, /^\.git\//);

/**
 * The empty template leaves out Git's sample hooks and its default `info/exclude`, so a comparison
 * before and after starts from nothing but `files`. They are written after the `init` because some
 * lie inside `.git`. Their times are set to one second after the epoch, well before anything the
 * test does next.
 */
function repository(files: FolderContents = {}, root = temporaryFolder()): string {
  git(root, 'init', '--template=');
  writeFiles(root, files);
  for (const name of Object.keys(files)) utimesSync(join(root, name), 1, 1);
  return root;
}

/**
 * What `files` puts under `.git` takes effect but is not committed, and whatever they ignore is
 * left out of the commit as well.
 */
function committedRepository(files: FolderContents): string {
  const root = repository(files);
  git(root, 'add', '.');
  commit(root);
  return root;
}

/**
 * The request is spread last, so each field given replaces its default whole: `notes: []` means no
 * memories, not the one note here. The body "Never on Fridays" is also the phrase that later tests
 * search for to learn whether memories are in a file.
 */
function plan(ferylRoot: string, request: Partial<DeliveryRequest> = {}) {
  const notes = [{ id: NOTE_ID, title: 'Déploiement', body: 'Never on Fridays' }];
  return planIndexDelivery({ ferylRoot, detectedHosts: ALL, agentsMdDelivery: true, paid: false, notes, ...request });
}

const deliver = async (root: string, request?: Partial<DeliveryRequest>) =>
  applyIndexDelivery(await plan(root, request));
/**
 * A host with an index shows only its path, and one without shows status and reason in a single
 * string. So Codex becomes `AGENTS.md` in one case and `search_only: no project-scoped channel
 * besides AGENTS.md` in another.
 */
const routes = ({ hosts }: DeliveryPlan) =>
  Object.fromEntries(hosts.map(({ host, status, index, reason }) => [host, index?.path ?? `${status}: ${reason}`]));

test('the index comes, moves to rule files and goes, and the workspace is as it was', async () => {
  // The heading ends in a Windows line break and the exclude file already has a line, so the last
  // comparison also shows that neither was normalised or rewritten on the way.
  const mine = { 'AGENTS.md': '# Mine\r\n', '.git/info/exclude': '*.log\n' };
  const root = repository(mine);
  const before = readFiles(root);

  expect(await deliver(root)).toMatchObject({ written: ['AGENTS.md', ...FOR_CLAUDE], excludeUpdated: true });
  expect(filesOf(root)['AGENTS.md']).toMatch(
    /^# Mine\r\n\n<!--.*- Déploiement: Never on Fridays \(id [\da-f-]{36}\)\n<!--.*-->\n$/s,
  );
  // The three unchanged files are AGENTS.md, the `.gitignore` and the rule of Claude Code. A
  // repeated pass has to write nothing, or each one would touch files that editors and Git are
  // watching.
  expect(await deliver(root)).toMatchObject({ written: [], unchanged: { length: 3 }, excludeUpdated: false });

  // Without consent the section leaves AGENTS.md and the other agents get rule files. Those of
  // Claude Code are not in `written`, since they are the same either way.
  const moved = await deliver(root, { agentsMdDelivery: false });
  expect(moved).toMatchObject({ written: FOR_OTHERS, removed: ['AGENTS.md'], skipped: [] });
  // AGENTS.md holds only the person's heading again, so Git has to see it: a line left behind in
  // the exclude file would hide their own work from them.
  expect(untracked(root)).toEqual(['AGENTS.md']);

  expect((await removeIndexDelivery(root)).removed.sort()).toEqual([...FOR_CLAUDE, ...FOR_OTHERS].sort());
  // Everything under `.git` is compared as well, so the exclude file must be back to its single
  // line `*.log`, without a trace of our block.
  expect(readFiles(root)).toEqual(before);
});

describe('each agent gets one index, or a reason', () => {
  const shadowed = 'shadowed_by_override: AGENTS.override.md hides AGENTS.md';
  const off = { agentsMdDelivery: false };

  // Only the hosts named in a row are compared. An override shadows Cursor too while AGENTS.md is
  // allowed, but without consent Cursor falls back on its own rule file. Ownership goes by where
  // the marker stands: after 1000 empty lines it no longer makes the file ours. `#\0 \0` is a
  // heading sign and a space in UTF-16, recognisable by its zero bytes.
  test.each<[string, FolderContents, Partial<DeliveryRequest>, object]>([
    ['an AGENTS.md that others need', {}, {}, { claude: CLAUDE, codex: 'AGENTS.md', cursor: 'AGENTS.md' }],
    ['one that nobody needs', {}, { detectedHosts: ['claude', 'cursor'] }, { claude: CLAUDE, cursor: CURSOR }],
    ['an override', { 'AGENTS.override.md': '' }, {}, { claude: CLAUDE, codex: shadowed, cursor: shadowed }],
    ['an override, no consent', { 'AGENTS.override.md': '' }, off, { codex: shadowed, cursor: CURSOR }],
    ['no consent', {}, off, { codex: 'search_only: no project-scoped channel besides AGENTS.md', windsurf: DEVIN }],
    [
      'older rule folders',
      { '.windsurf/rules/a': '', '.agent/rules/a': '', '.agents/rules/a': '' },
      off,
      { windsurf: '.windsurf/rules/vextal-shared-memory.md', antigravity: AGENTS },
    ],
    ['a rule of the user', { [CURSOR]: 'mine' }, off, { cursor: `needs_attention: ${CURSOR} is not ours` }],
    [
      'a late marker',
      { [CURSOR]: '\n'.repeat(1000) + OWNED_MARKER },
      off,
      { cursor: expect.stringMatching(/not ours/) },
    ],
    ['a folder', { 'AGENTS.md/a': '' }, {}, { codex: 'needs_attention: AGENTS.md is not a regular file' }],
    ['UTF-16', { 'AGENTS.md': '#\0 \0' }, {}, { codex: 'needs_attention: AGENTS.md is not saved as UTF-8' }],
    ['a huge file', { 'AGENTS.md': 'x'.repeat(2 ** 21 + 1) }, {}, { codex: expect.stringMatching(/too large/) }],
    ['a paid account', {}, { paid: true }, { claude: 'paid_no_index: paid accounts use resolve' }],
  ])('%s', async (_, files, request, expected) => {
    expect(routes(await plan(repository(files), request))).toMatchObject(expected);
  });

  // Each change breaks one rule of an otherwise sound plan, and the first rule broken is the one
  // reported. With `ops: []` every delivered row lacks its write, so the message names Claude only
  // because its row comes first. The paid rule is checked last and is reached here because all
  // rows still match their writes.
  test('a plan that would serve an agent twice, or not at all, is refused', async () => {
    const sound = await plan(repository());
    const check = (change: Partial<DeliveryPlan>) => () => checkDeliveryInvariants({ ...sound, ...change }, ['claude']);
    expect(check({ ops: [...sound.ops, sound.ops[0]!] })).toThrow('violated: AGENTS.md is planned twice');
    expect(check({ hosts: [] })).toThrow('claude has 0 status rows');
    expect(check({ ops: [] })).toThrow('claude resolves to 0 indexes');
    expect(check({ hosts: [{ host: 'claude', status: 'search_only', index: null }] })).toThrow('still has an index');
    expect(check({ paid: true })).toThrow('paid plan writes a Feryl index');
  });
});

test('nothing is written or removed through a link or into a pipe, even one made after the planning', async () => {
  const [root, elsewhere] = [repository(), repository()];
  await deliver(elsewhere, { agentsMdDelivery: false, notes: [] });
  const before = readFiles(elsewhere);
  // The plan is made while the folder is still empty, and only then do the links, the pipe and the
  // foreign file appear. What the plan found out is therefore out of date, and applying it has to
  // look at each path again.
  const planned = await plan(root, { agentsMdDelivery: false });
  symlinkSync(join(elsewhere, '.cursor'), join(root, '.cursor'));
  // Opening a pipe that nobody writes to blocks, so code that read AGENTS.md before checking its
  // kind would hang here and not fail.
  execFileSync('mkfifo', [join(root, 'AGENTS.md')]);
  // The file beside Claude's rule is there to create a real folder, so that in the next step only
  // the rule itself is a link. For Cursor it is the parent folder that is the link, which gives
  // another reason for skipping.
  writeFiles(root, { [DEVIN]: 'mine', '.claude/rules/mine.md': '' });
  symlinkSync(join(elsewhere, CLAUDE), join(root, CLAUDE));

  // The second entry is the `.gitignore` in Cursor's folder, skipped for the same parent as the
  // rule after it. The plan goes on past each refusal, so one bad path does not keep the others
  // from being tried.
  expect((await applyIndexDelivery(planned)).skipped).toMatchObject([
    { path: CLAUDE, reason: 'not a regular file' },
    { reason: 'parent is not a plain directory' },
    { path: CURSOR, reason: 'parent is not a plain directory' },
    { path: DEVIN, reason: 'file is not owned by Vextal Feryl' },
  ]);
  expect((await plan(root)).hosts[2]).toMatchObject({
    reason: 'AGENTS.md is not a regular file',
    sentence: unusableIndex['not a regular file'].of({ file: 'AGENTS.md' }),
    fallbackOffer: { kind: 'owned_file', path: CURSOR },
  });
  // The person would look for a file of that name in vain where the folder is the link.
  const withheld = (await plan(root, { agentsMdDelivery: false })).hosts.map(({ sentence }) => sentence);
  // These two rows are Cursor, whose folder is the link, and Windsurf, whose rule now says "mine".
  // Each needs its own sentence, as only the second has a file that a person can open under that
  // name.
  expect(withheld.slice(2, 4)).toEqual([
    indexBehindLink.of({ agent: 'Cursor' }),
    unusableIndex['not ours'].of({ file: 'vextal-shared-memory.md' }),
  ]);
  await removeIndexDelivery(root);
  // The linked repository holds rule files with our marker, which a removal that followed the
  // links would take for its own and delete.
  expect(readFiles(elsewhere)).toEqual(before);
});

describe('the import that earlier versions left in CLAUDE.md', () => {
  const rules = '# Rules\n\n- Use tabs.\n';
  // Each line break with a character after it is doubled, as formatters put blank lines around
  // comments and paragraphs. The import becomes marker, blank line, import line, blank line,
  // marker, and the break at the very end stays single.
  const formatted = `${rules}\n${IMPORT.replace(/\n(?=.)/g, '\n\n')}`;
  const section = buildSharedMemoryIndex('agents_md', [], []).text;
  const colleagues = { 'AGENTS.md': 'Use tabs.\n' };

  // The columns are what is committed, what then stands in CLAUDE.md, what is to be left of it,
  // and Git's short status. `undefined` means that the file is gone and an empty status that it
  // equals the commit. A committed import stays, as removing it would show as a change, except
  // where CLAUDE.md is nothing but the import and a committed AGENTS.md would be hidden by it.
  test.each<[string, FolderContents, string, string | undefined, string]>([
    ['goes with the file that was made for it', {}, IMPORT, undefined, ''],
    ['leaves no change', { 'CLAUDE.md': rules }, `${rules}\n${IMPORT}`, rules, ''],
    ['… by way of a formatter', { 'CLAUDE.md': rules }, formatted, rules, ''],
    ['… where the last line has no end', { 'CLAUDE.md': 'Use tabs.' }, `Use tabs.\n\n${IMPORT}`, 'Use tabs.', ''],
    ['… in an empty file', { 'CLAUDE.md': '' }, IMPORT, '', ''],
    ['stays where it was committed', { 'CLAUDE.md': formatted }, formatted, formatted, ''],
    ['… even alone', { 'CLAUDE.md': IMPORT }, IMPORT, IMPORT, ''],
    ['… but hides no rules', { 'CLAUDE.md': IMPORT, ...colleagues }, IMPORT, undefined, ' D CLAUDE.md\n'],
    ['is no section that a tool has copied', {}, section, section, '?? CLAUDE.md\n'],
  ])('%s', async (_, committed, text, expected, status) => {
    const root = committedRepository(committed);
    writeFiles(root, { 'CLAUDE.md': text, ...FORMER_INDEX });
    await deliver(root, { detectedHosts: ['claude'] });
    expect([filesOf(root)['CLAUDE.md'], git(root, 'status', '--short')]).toEqual([expected, status]);
    // The name is passed inside an array because a plain string would be split at its dots and
    // looked up as nested properties, and the check would then pass whatever is there.
    expect(filesOf(root)).not.toHaveProperty(Object.keys(FORMER_INDEX));
  });

  // The delivery runs only in `current`, while the import stands in `main` and `old`. It has to be
  // cleared from all checkouts of the repository, as nobody may ever start an agent in the others.
  test.each<[string, FolderContents, string]>([
    ['that was made for it', {}, IMPORT],
    ['with committed rules', { 'CLAUDE.md': rules }, `${rules}\n${IMPORT}`],
    ['that was committed with it, though that hides rules', { 'CLAUDE.md': IMPORT, ...colleagues }, IMPORT],
  ])('leaves no change in checkouts where no agent works, in a CLAUDE.md %s', async (_, committed, text) => {
    const main = committedRepository({ ...committed, '.gitignore': '.vextal/\n.claude/\n' });
    const [old, current] = ['old', 'current'].map((name) => join(main, '.claude/worktrees', name)) as [string, string];
    for (const worktree of [old, current]) git(main, 'worktree', 'add', worktree);
    for (const root of [main, old]) writeFiles(root, { 'CLAUDE.md': text, ...FORMER_INDEX });
    await deliver(current, { detectedHosts: ['claude'] });
    expect([readFiles(main)['CLAUDE.md'], git(main, 'status', '--short')]).toEqual([committed['CLAUDE.md'], '']);
    // Without `--force` Git refuses to remove a worktree with modified or untracked files, so this
    // line is also the check that `old` was left without a change.
    git(main, 'worktree', 'remove', old);
  });

  test('stays in a branch that Git is still checking out elsewhere', async () => {
    const main = committedRepository({ 'CLAUDE.md': IMPORT });
    const worktree = join(temporaryFolder(), 'new');
    git(main, 'worktree', 'add', worktree);
    const index = join(main, '.git/worktrees/new/index');
    // While Git fills a new worktree its index exists only as `index.lock`. In that state nobody
    // can read there whether CLAUDE.md is committed, so the file has to be left alone. Had it been
    // removed, the status below would be ` D CLAUDE.md`.
    renameSync(index, `${index}.lock`);
    await deliver(main);
    renameSync(`${index}.lock`, index);
    expect(git(worktree, 'status', '--short')).toBe('');
  });

  test.each([
    ['in a read-only folder', 'EROFS'],
    ['open in a program', 'EPERM'],
  ])('holds up no delivery while it is %s of another checkout, and goes afterwards', async (_, code) => {
    const { main, worktree } = checkoutWithWorktree(temporaryFolder());
    writeFiles(worktree, { 'CLAUDE.md': IMPORT });
    // The hook is called with the path of an effect before that takes place, so throwing from it
    // stands for a disk that refuses. Only the one path fails, and everything in `main` goes
    // through.
    watchEffects(({ path }) => {
      if (path === join(worktree, 'CLAUDE.md')) throw Object.assign(new Error(code), { code });
    });
    // `skipped` stays empty: the failure in the other checkout is no part of this delivery's
    // result. The file is simply tried again by the next pass, which the last lines show once the
    // hook is cleared.
    expect(await deliver(main)).toMatchObject({ written: ['AGENTS.md', ...FOR_CLAUDE], skipped: [] });
    watchEffects();
    expect(filesOf(worktree)).toHaveProperty(['CLAUDE.md']);
    await deliver(main);
    expect(filesOf(worktree)).not.toHaveProperty(['CLAUDE.md']);
  });
});

// `undefined` in the last row means that the file goes altogether, since it had nothing but
// memories in it. For the others the text has to come back to the byte, including a last line
// without an end.
test.each<[string, string, string | undefined]>([
  ['without an end to its last line', 'Use tabs.', 'Use tabs.'],
  ['… with the lines of Windows', 'Use tabs.\r\nMind the tides.', 'Use tabs.\r\nMind the tides.'],
  ['that is empty', '', ''],
  ['that has memories in it', `${buildSharedMemoryIndex('agents_md', [], []).text}\n`, undefined],
])('an AGENTS.md %s is as it was committed once the memories leave it', async (_, committed, expected) => {
  const root = committedRepository({ 'AGENTS.md': committed });
  await deliver(root);
  await removeIndexDelivery(root);
  expect(filesOf(root)['AGENTS.md']).toBe(expected);

  // What a person wrote meanwhile stays as they did.
  await deliver(root);
  // This line lands after our section, so "Use tabs." now needs a line end to keep it apart from
  // what follows. The pattern allows for that, and its first part is optional for the two cases in
  // which nothing stood before the section.
  appendFileSync(join(root, 'AGENTS.md'), 'Never on Mondays.\n');
  await removeIndexDelivery(root);
  expect(filesOf(root)['AGENTS.md']).toMatch(/^(Use tabs\..*\n)?Never on Mondays\.\n$/s);
});

describe('an exception in a `.gitignore` publishes no memories', () => {
  const searchOnly = expect.stringMatching(/^search_only/);

  // Git goes by the last line that matches, and a `.gitignore` nearer to the file beats one
  // further up. So the rules of Cursor and Claude Code stay hidden by the file beside them, even
  // under `!*.m[cd]*`. `vextal-shared-memory.*` after the exception hides the rule again, but with
  // a space in front it matches only names that begin with a space. In a nested repository the
  // outer exclude file does not count.
  test.each<[string, FolderContents, object]>([
    ['for all rules of Cursor', { '.gitignore': '!.cursor/**' }, { cursor: CURSOR, windsurf: DEVIN }],
    [
      // Windsurf and Antigravity read no rule that a `.gitignore` of ours could hide.
      'for all texts',
      { '.gitignore': '*\n!*/\n!*.m[cd]*\n' },
      { cursor: CURSOR, windsurf: searchOnly, antigravity: searchOnly, claude: CLAUDE },
    ],
    [
      'beside a rule',
      { '.claude/rules/.gitignore': '!*.md', '.cursor/rules/.gitignore': '!*.m[cd]*\r\n' },
      { claude: searchOnly, cursor: searchOnly },
    ],
    ['for folders and others', { '.gitignore': '!.devin/rules/\n!.devin/*\n!README.md' }, { windsurf: DEVIN }],
    ['that was taken back', { '.gitignore': '!.devin/**\nvextal-shared-memory.*' }, { windsurf: DEVIN }],
    ['that was not', { '.gitignore': '!.devin/**\n vextal-shared-memory.*' }, { windsurf: searchOnly }],
    [
      'nor does a repository of rules',
      { '.cursor/rules/.git/HEAD': 'ref: refs/heads/main', '.devin/rules/.git/HEAD': 'ref: refs/heads/main' },
      { cursor: CURSOR, windsurf: searchOnly },
    ],
  ])('%s', async (_, files, expected) => {
    // Listed before the delivery, so that the person's own visible files do not count against it.
    // What matters is that no new name joins them.
    const root = repository(files);
    // The person's own for all projects counts less than the exclude file.
    writeFiles(root, { '.git/mine/.gitignore': '!*.md*\n' });
    git(root, 'config', 'core.excludesFile', join(root, '.git/mine/.gitignore'));
    const before = untracked(root);
    const planned = await plan(root, { agentsMdDelivery: false });
    expect(routes(planned)).toMatchObject(expected);
    await applyIndexDelivery(planned);
    expect(untracked(root)).toEqual(before);

    // Appended after our block, this exception wins over the lines in it, because the last match
    // in a file decides. The next delivery has to notice that, though neither the plan's files nor
    // a `.gitignore` has changed.
    appendFileSync(join(root, '.git/info/exclude'), '!*.md*');
    await deliver(root, { agentsMdDelivery: false });
    expect(untracked(root)).toEqual(before);
  });

  test.each([
    ['', '2'],
    ['.cursor/rules', '2'],
    ['', '4'],
  ])(
    'nor does a rule that a team has committed in its repository at "%s", with an index of version %s',
    async (place, version) => {
      const root = repository({ '.gitignore': '!.cursor/rules/**\n', [CURSOR]: `${OWNED_MARKER}\n` });
      // With an empty place this runs `init` a second time in the same repository, which leaves it
      // as it is. With `.cursor/rules` the rule belongs to a repository nested in the workspace.
      // Index version 4 shortens the paths of its entries against the one before, so a reader made
      // for version 2 alone would miss the rule.
      const owner = repository({}, join(root, place));
      git(owner, 'config', 'index.version', version);
      const commitAll = () => {
        git(owner, 'add', '--all');
        commit(owner);
      };
      commitAll();
      // The committed rule is deleted and not replaced, since text written into a tracked file
      // would show up in the team's next commit. The second round shows that the pass does not
      // bring back what the first one took away.
      for (const _ of ['at first', 'and again']) {
        await deliver(root, { detectedHosts: ['cursor'] });
        expect(git(owner, 'status', '--short')).toMatch(/^ D \S+\n$/);
      }
      commitAll();
      await deliver(root, { detectedHosts: ['cursor'] });
      // Once the deletion is committed the path is free again: our rule is there, and Git sees
      // nothing of it.
      expect([git(owner, 'status', '--short'), CURSOR in filesOf(root)]).toEqual(['', true]);
      // Then a colleague's commit brings it back.
      git(owner, 'reset', '--hard', 'HEAD^');
      await deliver(root, { detectedHosts: ['cursor'] });
      expect(git(owner, 'status', '--short')).toMatch(/^ D \S+\n$/);
    },
  );

  test('in AGENTS.md: whoever wrote that, the person is asked', async () => {
    const root = repository({ '.gitignore': '*.md\n!AGENTS.md\n' });
    for (const text of ['', 'Use tabs.\n']) {
      writeFiles(root, { 'AGENTS.md': text });
      expect(await checkAgentsMdTracking(root)).toMatchObject({ enabled: false, promptUser: true });
    }
  });

  test('in the exclude file, which a Git from before 2.26 takes for a line that hides', async () => {
    const root = repository({ 'AGENTS.md': 'Use tabs.\n', '.git/info/exclude': '*.md\n!AGENTS.md\n' });
    const tools = temporaryFolder();
    const realGit = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
    const older = `case "$*" in *--quiet*) exit 0 ;; esac\nexec ${realGit} "$@"`;
    writeFileSync(join(tools, 'git'), `#!/bin/sh\n${older}\n`, { mode: 0o755 });
    vi.stubEnv('PATH', tools);
    expect(await checkAgentsMdTracking(root)).toMatchObject({ enabled: false, promptUser: true });
    vi.unstubAllEnvs();
  });

  test('that comes later, and Git is asked once about the same lines', async () => {
    const root = repository();
    const tools = temporaryFolder();
    const starts = join(tools, 'git.starts');
    const script = (command: string) => `#!/bin/sh\necho >> '${starts}'\n${command}\n`;
    const realGit = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
    /** Whether the memories are there after a pass, and how often it asked Git. */
    const pass = async (exceptions: string, program = `exec ${realGit} "$@"`) => {
      writeFiles(root, { '.gitignore': exceptions });
      writeFileSync(starts, '');
      writeFileSync(join(tools, 'git'), script(program), { mode: 0o755 });
      vi.stubEnv('PATH', tools);
      await deliver(root, { agentsMdDelivery: false });
      vi.unstubAllEnvs();
      return [DEVIN in filesOf(root), readFileSync(starts, 'utf8').length];
    };
    const ofMac = 'exit 1';
    const fails = 'exit 128';
    expect(await pass('!/[Aa]ssets/**/*.meta\n!.claude/**\n')).toEqual([true, 0]);
    expect(await pass('!.devin/*\n')).toEqual([true, 1]);
    expect(await pass('!.devin/*\n', fails)).toEqual([true, 0]);
    expect(await pass('!*.md*\n')).toEqual([false, 1]);
    expect(await pass('!*.md*\n')).toEqual([false, 0]);
    // An answer that cannot be had counts as "would be published", so the rule stays away. Exit
    // code 128 is not remembered, which is why the second program is asked about the same lines
    // again. Exit code 1 is, so the pass after it asks nothing.
    expect(await pass('')).toEqual([true, 0]);
    // Others may have a Git of their own.
    for (const program of [fails, ofMac]) expect(await pass('!*.md\n', program)).toEqual([false, 1]);
    expect(await pass('!*.md\n', ofMac)).toEqual([false, 0]);
  });
});

test('a rule file that a merge left in conflict is written anew', async () => {
  const root = repository();
  const request = { agentsMdDelivery: false, detectedHosts: ['cursor'] };
  await deliver(root, request);
  const sound = readFileSync(join(root, CURSOR), 'utf8');
  // Only the first line that starts with a dash is put between the markers, as there is no `g`
  // flag. Nothing in the file is a person's own sentence, so it must not be taken for one edited
  // by hand and left in conflict.
  const inConflict = sound.replace(/^- .*$/m, (line) => `<<<<<<< HEAD\n${line}\n=======\n>>>>>>> feature`);
  writeFiles(root, { [CURSOR]: inConflict });
  expect((await deliver(root, request)).written).toContain(CURSOR);
  expect(readFileSync(join(root, CURSOR), 'utf8')).toBe(sound);
});

test('what a formatter has wrapped stays until the memories change, and Git goes on ignoring it', async () => {
  const [root, fresh] = [repository(), repository()];
  // Lines that begin with `<` or `#` get blank lines around them. In others each space becomes a
  // line break and an indent, except the one after a leading dash: `- News: at noon` turns into `-
  // News:`, `at` and `noon` on three lines.
  const wrapped = (line: string) => (/^[<#]/.test(line) ? `\n${line}\n` : line.replace(/(?<!^-) /g, '\n  '));
  await deliver(root);
  for (const name of ['AGENTS.md', CLAUDE]) {
    const lines = readFileSync(join(root, name), 'utf8').split('\n');
    writeFiles(root, { [name]: `${lines.map(wrapped).join('\n').trim()}\n` });
  }
  await releaseAgentsMd(root);
  expect(await deliver(root)).toMatchObject({ written: [], removed: [], unchanged: { length: 3 } });
  expect(untracked(root)).toEqual([]);

  const notes = [{ id: 'n2', title: 'News' }];
  expect((await deliver(root, { notes })).written).toEqual(['AGENTS.md', CLAUDE]);
  await deliver(fresh, { notes });
  // Comparing with a repository that had no formatter shows that the rewrite leaves none of the
  // wrapped lines behind.
  expect(filesOf(root)).toEqual(filesOf(fresh));
});

test('a rule file with a line by hand is left as it is, and still kept out of Git', async () => {
  const root = repository();
  await deliver(root, { agentsMdDelivery: false, detectedHosts: ['cursor'] });
  appendFileSync(join(root, CURSOR), 'Always use tabs.\n');
  const edited = filesOf(root);
  // The notes are gone from this request, so the text would have to change. One line by hand is
  // enough to stop that, and the removal after it spares the rule too, along with the `.gitignore`
  // that hides it.
  await deliver(root, { agentsMdDelivery: false, detectedHosts: ['cursor'], notes: [] });
  await removeIndexDelivery(root);
  expect(filesOf(root)).toEqual(edited);
  expect(untracked(root)).toEqual([]);
});

test.each([
  ['goes', '', FOR_CURSOR],
  ['stays where a person has written in the rule', 'Always use tabs.\n', ['.cursor/rules/.npmignore', CURSOR]],
])('the `.npmignore` that earlier versions gave Cursor’s rule %s, and Git sees none of it', async (_, theirs, left) => {
  const former = ['.cursor/rules/.npmignore', CURSOR].map((path) => `/${path}\n`).join('');
  const root = repository({
    '.cursor/rules/.npmignore': IGNORE_FILE_TEXT,
    [CURSOR]: `${OWNED_MARKER}\n${theirs}`,
    '.git/info/exclude': `# vextal:shared-memory:start v1 (generated Feryl index files)\n${former}# vextal:shared-memory:end\n`,
  });
  onTestFinished(() => watchEffects());
  // The check runs at each effect and not just at the end, so it also covers the moments in which
  // one ignore file takes over from another. Temporary files are left out, as they may be seen
  // briefly.
  watchEffects(() => expect(untracked(root).filter((name) => !name.endsWith('.tmp'))).toEqual([]));
  await deliver(root, { detectedHosts: ['cursor'] });
  expect(untracked(root)).toEqual([]);
  expect(Object.keys(filesOf(root)).sort()).toEqual(left);
});

test('the copies that a cloud makes of rule files go, unless somebody has written in them', async () => {
  const root = repository();
  await deliver(root, { agentsMdDelivery: false });
  const files = filesOf(root);
  const index = files[CURSOR] ?? '';
  // The first is a numbered copy of our rule to which somebody has added a line, the second merely
  // has a similar name. Only the untouched copy, written below with a 2 in its name, may go.
  const theirs = {
    '.cursor/rules/vextal-shared-memory 3.mdc': `${index}\nMine\n`,
    '.cursor/rules/vextal-shared-memory-mine.mdc': 'Mine\n',
  };
  writeFiles(root, { ...theirs, '.cursor/rules/vextal-shared-memory 2.mdc': index });
  await deliver(root, { agentsMdDelivery: false });
  expect(filesOf(root)).toEqual({ ...files, ...theirs });
});

test('no rule file is packed by npm, and what a person ignores beside one stays as it is', async () => {
  const theirs = { '.devin/rules/.gitignore': 'mine.md\n', '.agents/rules/.npmignore': 'mine.md\n' };
  const files = {
    'package.json': '{"name":"shop","version":"1.0.0"}',
    '.gitignore': '!.npmignore\n',
    '.npmignore': '',
  };
  const root = repository({ ...files, ...theirs });
  await deliver(root, { agentsMdDelivery: false });
  appendFileSync(join(root, CURSOR), 'Mine\n');
  await deliver(root, { agentsMdDelivery: false });
  const packages = JSON.parse(
    execFileSync('npm', ['pack', '--dry-run', '--json'], { cwd: root, encoding: 'utf8', stdio: 'pipe' }),
  );
  // A list, and since npm 12 by their names.
  const [packed] = Object.values<{ files: { path: string }[] }>(packages);
  // The two rules that are packed lie beside an ignore file of the person's own, which is left as
  // it is and does not name them. Those of Cursor and Claude Code are kept out, Cursor's even
  // after a line was added by hand.
  expect(packed?.files.map(({ path }) => path)).toEqual([AGENTS, DEVIN, 'package.json']);
  expect(filesOf(root)).toMatchObject(theirs);
  expect(filesOf(root)).not.toHaveProperty(['.devin/rules/.npmignore']);
});

test('two workspaces of one repository share the exclude block, and a line by hand in it stays', async () => {
  // Square brackets are wildcards in an ignore pattern, and Git by default prints names like `wéb`
  // quoted and escaped. Both have to survive the way into the exclude file. The second workspace
  // is also opened through a link, while its lines must name the real folder.
  const top = repository({ 'app [1]/.keep': '', 'wéb/.keep': '' });
  const linked = join(temporaryFolder(), 'link');
  symlinkSync(join(top, 'wéb'), linked);
  const cursorOnly = { agentsMdDelivery: false, detectedHosts: ['cursor'] };
  await deliver(join(top, 'app [1]'), cursorOnly);
  const exclude = join(top, '.git/info/exclude');
  // Only the first line break is replaced, so the new line lands right after the opening marker,
  // inside our block. It has to outlive the rewriting of the block and, at the end, the block
  // itself.
  writeFileSync(exclude, readFileSync(exclude, 'utf8').replace('\n', '\n.keep\n'));
  await deliver(linked, cursorOnly);
  expect(untracked(top)).toEqual([]);

  // The block is shared, so a removal may take out only the lines that no other workspace needs.
  // Not until the second removal does it go as a whole.
  await removeIndexDelivery(linked);
  expect(untracked(top)).toEqual([]);
  await removeIndexDelivery(join(top, 'app [1]'));
  expect(readFileSync(exclude, 'utf8')).toBe('.keep\n');
});

test('what leaves one worktree stays out of Git in the other', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  for (const root of [main, worktree]) await deliver(root);
  expect(untracked(worktree)).toEqual([]);
  // All worktrees of a repository read the same `info/exclude`. Dropping the lines along with the
  // files of `main` would make those in the worktree visible to Git.
  await removeIndexDelivery(main);
  expect(untracked(worktree)).toEqual([]);
  await deliver(main);
  await removeIndexDelivery(worktree);
  expect(untracked(main)).toEqual([]);

  // Its drive may be away, or give no answer.
  const [drive, away] = [dirname(worktree), join(dirname(main), 'away')];
  await deliver(worktree);
  renameSync(drive, away);
  await removeIndexDelivery(main);
  // A link to itself gives an error other than "not found", which stands for a drive that does not
  // answer. In both cases the worktree may still have its files, so its lines have to stay until
  // it can be looked at.
  symlinkSync(drive, drive);
  await removeIndexDelivery(main);
  rmSync(drive);
  renameSync(away, drive);
  expect(untracked(worktree)).toEqual([]);
  await removeIndexDelivery(worktree);
  expect(readFileSync(join(main, '.git/info/exclude'), 'utf8')).not.toContain('vextal');
});

test('Git sees an AGENTS.md once a person writes there, and no worktree keeps memories in one unasked', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  for (const root of [main, worktree]) await deliver(root);
  await releaseAgentsMd(main);
  expect([untracked(main), untracked(worktree)]).toEqual([[], []]);

  appendFileSync(join(main, 'AGENTS.md'), 'Use tabs.\n');
  const published = new Set<string>();
  // At each effect the hook notes the text of any AGENTS.md that Git sees at that moment. The
  // memories must be out of both files before the shared line that hides them goes, so none of the
  // noted texts may contain them.
  watchEffects(() => {
    for (const root of [main, worktree]) {
      if (untracked(root).includes('AGENTS.md')) published.add(filesOf(root)['AGENTS.md'] ?? '');
    }
  });
  await releaseAgentsMd(worktree);
  watchEffects();
  expect([...published].join()).not.toContain('Never on Fridays');
  expect([untracked(main), untracked(worktree)]).toEqual([['AGENTS.md'], []]);
  // The release was called for the worktree, yet it also takes the memories out of `main`. The
  // line in the exclude file covers both, and nothing would hide either file without it.
  expect([filesOf(main)['AGENTS.md'], filesOf(worktree)['AGENTS.md']]).toEqual(['Use tabs.\n', undefined]);
  for (const root of [main, worktree]) {
    expect(await checkAgentsMdTracking(root)).toMatchObject({ enabled: false, promptUser: true });
  }
  // After a yes the person's file is still theirs to commit, whatever the other worktree is given.
  for (const root of [main, worktree]) await deliver(root);
  expect(untracked(main)).toContain('AGENTS.md');
});

test.each([
  ['beside what a person wrote', 'Use tabs.\n'],
  ['alone', ''],
])('memories that an editor brings back %s leave an AGENTS.md that Git sees, for an hour', async (_, theirs) => {
  const root = repository();
  await deliver(root);
  const file = join(root, 'AGENTS.md');
  const memories = readFileSync(file, 'utf8');
  // Returns the texts that Git can see and not the names, so a file that is visible with memories
  // in it is told apart from one with the person's words alone. An empty list means that the file
  // is hidden or gone.
  const seenAfterSaving = async (text: string) => {
    writeFileSync(file, text);
    await releaseAgentsMd(root);
    return untracked(root).map((name) => filesOf(root)[name]);
  };
  expect(await seenAfterSaving(`${memories}Use tabs.\n`)).toEqual(['Use tabs.\n']);
  for (const _ of ['saved', 'saved again']) {
    expect(await seenAfterSaving(memories + theirs)).toEqual(theirs ? [theirs] : []);
  }
  // They may be those of another computer, which has the person's leave.
  const now = Date.now();
  // The clock stands exactly one hour later, 3,600,000 milliseconds. From then on memories in a
  // visible AGENTS.md are left as they are.
  vi.spyOn(Date, 'now').mockImplementation(() => now + 3_600_000);
  expect(await seenAfterSaving(memories + theirs)).toEqual([memories + theirs]);
});

test('they also leave, and Git sees the file, while another checkout of the repository cannot be read', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  await deliver(main);
  rmSync(dirname(worktree), { recursive: true });
  // The folder becomes a link to itself, so the other checkout can be neither read nor declared
  // gone. That must not keep the person's own file hidden in this one.
  symlinkSync(dirname(worktree), dirname(worktree));
  const memories = readFileSync(join(main, 'AGENTS.md'), 'utf8');
  for (const text of ['Use tabs.\n', 'Use tabs.\nMind the tides.\n']) {
    writeFileSync(join(main, 'AGENTS.md'), memories + text);
    await releaseAgentsMd(main);
    expect([untracked(main), filesOf(main)['AGENTS.md']]).toEqual([['AGENTS.md'], text]);
  }
});

test('those that a colleague has committed stay, also when Git writes them anew', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  await deliver(worktree);
  appendFileSync(join(worktree, 'AGENTS.md'), 'Use tabs.\n');
  // AGENTS.md is still in the exclude file at this point, and Git adds an ignored file only when
  // forced.
  git(worktree, 'add', '--force', 'AGENTS.md');
  commit(worktree);
  await deliver(main);
  for (const _ of ['the release', 'the hour after it']) {
    await releaseAgentsMd(main);
    expect(git(worktree, 'status', '--short')).toBe('');
    // Deleting and restoring brings the committed memories back with a fresh time, as a checkout
    // would. They must not be mistaken for ones that an editor has brought back, or the worktree
    // would show a change that nobody made.
    rmSync(join(worktree, 'AGENTS.md'));
    git(worktree, 'restore', 'AGENTS.md');
  }
  expect(filesOf(main)).not.toHaveProperty(['AGENTS.md']);
});

test('memories stay once a person has allowed them, also in a repository that was moved and left a link', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  // The worktree still names its repository by the old path, which now leads there through the
  // link. Both paths have to be recognised as one repository, or the leave given in `main` would
  // not be found again.
  renameSync(main, `${main} 2`);
  symlinkSync(`${main} 2`, main);
  await deliver(worktree);
  appendFileSync(join(worktree, 'AGENTS.md'), 'Use tabs.\n');
  await releaseAgentsMd(worktree);
  await deliver(main);
  const before = filesOf(main);
  for (const root of [worktree, main]) await releaseAgentsMd(root);
  expect(untracked(main)).toEqual(['AGENTS.md']);
  expect(filesOf(main)).toEqual(before);
});

test.each<[string, (folder: string, main: string, worktree: string) => string]>([
  [
    'the only worktree with memories was removed',
    (_, main, worktree) => {
      git(main, 'worktree', 'remove', '--force', worktree);
      return main;
    },
  ],
  [
    'the worktree of a bare clone has none',
    (folder, _, worktree) => {
      git(moveToBareClone(folder, 'shop.git'), 'config', 'core.bare', 'true');
      rmSync(join(worktree, 'AGENTS.md'));
      return worktree;
    },
  ],
])('Git sees the first AGENTS.md that a person makes after %s', async (_, prepare) => {
  const folder = temporaryFolder();
  const { main, worktree } = checkoutWithWorktree(folder);
  await deliver(worktree);
  const root = prepare(folder, main, worktree);
  // There is no AGENTS.md here, and the release still has work to do: it takes out the line left
  // from the other checkout, which would hide the file that the person makes next.
  await releaseAgentsMd(root);
  writeFiles(root, { 'AGENTS.md': 'Use tabs.\n' });
  expect(untracked(root)).toEqual(['AGENTS.md']);
});

test('memories stay out of Git where nobody finds the checkout that has them', async () => {
  const folder = temporaryFolder();
  const { main, worktree } = checkoutWithWorktree(folder);
  await deliver(worktree);
  const moved = join(folder, 'moved');
  // Git's record of the worktree keeps the old path, so from `main` the checkout looks as if it
  // were gone, while its files go on relying on the shared exclude file. The line has to stay,
  // because a missing folder does not prove that the memories are gone.
  renameSync(worktree, moved);
  await releaseAgentsMd(main);
  expect(untracked(moved)).toEqual([]);

  // Git by default refuses to clone a submodule from a local path, hence the setting. A submodule
  // keeps its repository inside that of `main`, and its own worktree must be able to release
  // without exposing the memories in `lib`.
  git(main, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', moved, 'lib');
  const [submodule, tree] = [join(main, 'lib'), join(folder, 'tree')];
  git(submodule, 'worktree', 'add', tree);
  await deliver(submodule);
  await releaseAgentsMd(tree);
  expect(untracked(submodule)).toEqual([]);
});

test('a worktree that is removed just before the index comes stays away', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  const next = await plan(worktree);
  onTestFinished(() => watchEffects());
  // Git is told to ignore the files right before they are written.
  watchEffects(({ path }) => {
    // The worktree is removed at the first effect in the shared `info` folder, after the plan and
    // before the first file. The check for its existence keeps later effects from removing it a
    // second time, which Git would answer with an error.
    if (path.startsWith(join(main, '.git/info')) && existsSync(worktree)) git(main, 'worktree', 'remove', worktree);
  });
  // The exclude file belongs to `main` and can still be updated. Nothing else may be written, as
  // creating the missing parent folders would bring back a worktree that somebody has just
  // removed.
  expect(await applyIndexDelivery(next)).toMatchObject({ written: [], excludeUpdated: true });
  expect(existsSync(worktree)).toBe(false);
});

test('what a person writes while the index is being delivered does not publish it', async () => {
  const root = repository();
  await deliver(root);
  const next = await plan(root);
  // The plan took AGENTS.md for ours alone and keeps it ignored. The line added now makes it a
  // shared file, but until the next release it has to stay hidden, since it also contains the
  // memories.
  appendFileSync(join(root, 'AGENTS.md'), 'Use tabs.\n');
  await applyIndexDelivery(next);
  expect(untracked(root)).toEqual([]);
  await releaseAgentsMd(root);
  expect([untracked(root), filesOf(root)['AGENTS.md']]).toEqual([['AGENTS.md'], 'Use tabs.\n']);
});

test.each(['.gitignore', '.git/info/exclude'])(
  'an AGENTS.md that a person ignores by %s keeps its memories',
  async (file) => {
    const root = repository({ [file]: '/AGENTS.md\n' });
    await deliver(root);
    appendFileSync(join(root, 'AGENTS.md'), 'Use tabs.\n');
    await releaseAgentsMd(root);
    expect(await checkAgentsMdTracking(root)).toMatchObject({ enabled: true, promptUser: false });
    await deliver(root);
    const before = readFiles(root);
    await releaseAgentsMd(root);
    // The person hides this file themselves, so mixing their text with memories publishes nothing,
    // and a release must not change a byte, not even under `.git`.
    expect(readFiles(root)).toEqual(before);
    expect(before['AGENTS.md']).toContain('Never on Fridays');
  },
);

test('where root owns `.git`, the files that are there tell the latest, and none is new to Git', async () => {
  const root = temporaryFolder();
  const [fridays, noon] = ['Never on Fridays', 'Only at noon'].map((body) => ({
    notes: [{ id: NOTE_ID, title: 'Deployment', body }],
  }));
  const byRule = { detectedHosts: ['claude', 'windsurf'], agentsMdDelivery: false };
  await deliver(root, { ...fridays, ...byRule });
  git(root, 'init', '--template=');
  // The first delivery came before the repository did, so Git already sees some of our files. This
  // list is the measure for the hook below: during the refused passes no name may join it.
  const seen = untracked(root);
  onTestFinished(() => watchEffects());
  watchEffects(({ path }) => {
    if (path.startsWith(join(root, '.git/'))) throw Object.assign(new Error('refused'), { code: 'EACCES' });
    expect(seen).toEqual(expect.arrayContaining(untracked(root).filter((name) => !name.endsWith('.tmp'))));
  });
  const byAgentsMd = { detectedHosts: ['codex', 'claude'] };
  // The first pass refreshes Windsurf's rule, which Git sees anyway. By the last one that rule is
  // gone, and it may not come back while nothing can hide it. Each pass ends in the refusal, yet
  // the old sentence must be nowhere, for agents would go on reading it.
  for (const request of [byRule, byAgentsMd, byAgentsMd, byRule]) {
    const isThere = DEVIN in filesOf(root);
    await expect(deliver(root, { ...noon, ...request })).rejects.toThrow('refused');
    const { [CLAUDE]: forClaude, [DEVIN]: forWindsurf } = filesOf(root);
    expect(forClaude).toContain('Only at noon');
    if (isThere && request === byRule) expect(forWindsurf).toContain('Only at noon');
    expect(JSON.stringify(filesOf(root))).not.toContain('Never on Fridays');
  }
  expect(untracked(root)).toEqual([]);
  // The `.gitignore` beside the rules of Claude Code and Cursor is enough.
  expect(await deliver(root, { ...noon, detectedHosts: ['claude', 'cursor'] })).toMatchObject({ skipped: [] });

  // Nor are memories in a file that Git sees without any.
  writeFiles(root, { 'AGENTS.md': '' });
  seen.push('AGENTS.md');
  await expect(deliver(root, { ...noon, ...byAgentsMd })).rejects.toThrow('refused');
  expect(filesOf(root)['AGENTS.md']).toBe('');
});

test('works outside Git', async () => {
  expect(await deliver(temporaryFolder())).toMatchObject({ written: { length: 3 }, excludeUpdated: false });
});

test('an AGENTS.md that Git tracks, or may track, needs the consent of the user', async () => {
  const root = repository();
  const reason = async (folder = root) => (await checkAgentsMdTracking(folder)).reason;
  expect(await reason()).toBe('agents_md_absent');
  writeFiles(root, { 'AGENTS.md': '' });
  expect(await checkAgentsMdTracking(root)).toEqual({
    enabled: true,
    promptUser: false,
    reason: 'agents_md_untracked',
  });
  git(root, 'add', '.');
  expect(await checkAgentsMdTracking(root)).toEqual({ enabled: false, promptUser: true, reason: 'agents_md_tracked' });

  // An index that cannot be read is not one without the file. The answer stays "tracked", which
  // leads to a question to the person and not to an unasked change.
  writeFiles(root, { '.git/index': 'damaged, so that Git cannot tell' });
  expect(await reason()).toBe('agents_md_tracked');
  process.env.PATH = '';
  expect(await reason()).toBe('agents_md_tracked');
  mkdirSync(join(root, 'plain'));
  writeFiles(root, { 'plain/AGENTS.md': '' });
  // The index is still damaged and no Git can be found, but the answer goes by the path: the file
  // at the root counts as tracked, this one, which was not added, does not.
  expect(await reason(join(root, 'plain'))).toBe('agents_md_untracked');
});

test.each([
  ['no Git', ''],
  ["a Mac's stand-in for Git", '#!/bin/sh\necho >> "$0.starts"\nexit 1\n'],
])('with %s, all that we write is hidden from any other, and a person is asked about theirs', async (_, program) => {
  const theirs = { 'theirs/AGENTS.md': 'Use tabs.\n', 'theirs-too/AGENTS.md': 'Never on Fridays.\n' };
  const root = committedRepository({ ...theirs, 'ours/.keep': '', '.git/info/exclude': '' });
  // The file is gone from the disk but still committed, so a new AGENTS.md in its place would show
  // as a change to theirs. That is why this folder asks for consent as well.
  rmSync(join(root, 'theirs-too/AGENTS.md'));
  const tools = temporaryFolder();
  if (program) writeFileSync(join(tools, 'git'), program, { mode: 0o755 });
  vi.stubEnv('PATH', tools);
  const now = Date.now();
  vi.spyOn(Date, 'now').mockImplementation(() => now + 5000);
  const folders = ['', 'ours', 'theirs', 'theirs-too'];
  for (const folder of [...folders, ...folders].map((name) => join(root, name))) {
    const { enabled, promptUser } = await checkAgentsMdTracking(folder);
    expect([enabled, promptUser]).toEqual(folder.includes('theirs') ? [false, true] : [true, false]);
    await deliver(folder, { agentsMdDelivery: enabled });
  }
  vi.unstubAllEnvs();
  expect(git(root, 'status', '--short')).toBe(' D theirs-too/AGENTS.md\n');
  // Each may open a dialog.
  if (program) expect(readFileSync(join(tools, 'git.starts'), 'utf8')).toHaveLength(4);
});

test('so does one that cannot be hidden, since the exclude file is a link', async () => {
  // The second file is only there to create the `info` folder, which the empty template leaves out
  // and the link needs.
  const root = repository({ 'shared-exclude': '', '.git/info/other': '' });
  symlinkSync(join(root, 'shared-exclude'), join(root, '.git/info/exclude'));
  expect(await checkAgentsMdTracking(root)).toMatchObject({ enabled: false, promptUser: true });
  writeFiles(root, { 'shared-exclude': 'AGENTS.md\n' });
  // The file behind the link now hides AGENTS.md, so nothing has to be written through the link
  // and the person need not be asked.
  expect(await checkAgentsMdTracking(root)).toMatchObject({ enabled: true, promptUser: false });
});

test.each(['main', 'worktree'] as const)('Git is asked again only once something has changed in %s', async (kind) => {
  const root = checkoutWithWorktree(temporaryFolder())[kind];
  writeFiles(root, { 'AGENTS.md': '' });
  const reason = async () => (await checkAgentsMdTracking(root)).reason;
  // A repository that changed a moment ago may do so again within one tick of a coarse clock.
  const now = Date.now();
  vi.spyOn(Date, 'now').mockImplementation(() => now + 5000);
  expect(await reason()).toBe('agents_md_untracked');
  // With an empty `PATH` no Git can be started, so getting the same answer shows that none was
  // needed. The `add` afterwards changes the index, which is what has to bring on a new question,
  // also in a worktree with an index of its own.
  vi.stubEnv('PATH', '');
  expect(await reason()).toBe('agents_md_untracked');
  vi.unstubAllEnvs();
  git(root, 'add', '.');
  expect(await reason()).toBe('agents_md_tracked');
});

test('no question to Git runs a program that a repository names', async () => {
  const root = repository({ 'AGENTS.md': '', monitor: '#!/bin/sh\ntouch ran' });
  chmodSync(join(root, 'monitor'), 0o755);
  git(root, 'add', '.');
  // Git starts the program named here when it refreshes the index. It is set after the `add`, so
  // that the test does not start it itself, and a file called `ran` would betray any call that
  // did.
  git(root, 'config', 'core.fsmonitor', join(root, 'monitor'));
  expect((await checkAgentsMdTracking(root)).reason).toBe('agents_md_tracked');
  await deliver(root);
  expect(filesOf(root)).not.toHaveProperty('ran');
});

test('a kill at any moment leaves whole files and none for Git to publish, and the next pass finishes', async () => {
  const mine = { 'AGENTS.md': 'mine\n', 'CLAUDE.md': `also mine\n\n${IMPORT}` };
  const files = { ...mine, ...FORMER_INDEX, [CURSOR]: `${OWNED_MARKER}\n` };
  const work = (root: string) => deliver(root, { detectedHosts: ['claude', 'codex'] });
  const undisturbed = repository(files);
  await work(undisturbed);

  const after = filesOf(undisturbed);
  // A file may have its old or its new text and nothing in between. One that was not there before
  // has only the new text to match.
  const isWhole = ([name, text]: [string, string]) => text === after[name] || text === files[name as 'AGENTS.md'];
  await crashAtEveryEffect({
    prepare: (root) => repository(files, root),
    work,
    async outcome(root) {
      // Both observations are made before the next pass, which would repair what they are to find.
      // Temporary files may be left over at this point, but not afterwards: the last reading
      // leaves nothing out and has to equal the undisturbed run, `.git` included.
      const whole = Object.entries(readFiles(root, /^\.git\/|\.tmp$/)).every(isWhole);
      const published = untracked(root).includes(CLAUDE);
      await work(root);
      return { whole, published, files: readFiles(root) };
    },
    allowed: [{ whole: true, published: false, files: readFiles(undisturbed) }],
  });
});
