/*
 * Drives the coding tool through reading, searching, editing and preparing in real temporary
 * repositories, and checks the files, the questions put to the user and the requests made to the
 * lease broker. An edit goes from a check of the current content to the user's approval, then to a
 * lease, the write and the release, and the tests interfere between these steps. A refusal before
 * the lease leaves the run free to go on, whereas trouble after it blocks further changes but not
 * reads. The later tests cover how a folder is made, continued by a following run or reopened by
 * the same one.
 */
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test, vi } from 'vitest';
import { linkDuring, MARKER, plantMarkers } from '../../project-files/testing/marker-tree.ts';
import { ToolDeclined } from '../../run-loop/tool.ts';
import { codingRun, edit, evaluate } from '../testing/coding-run.ts';
import { git } from '../testing/repository.ts';

const UNCERTAIN = 'refused: Review and reconcile the previous edit before more changes.';

test('an approved edit is made in the separate folder, under a lease that is completed and given back', async () => {
  // The file starts with a byte order mark. It must survive reading, count in the hash and be
  // given in the old text, or the edit would not match the file's bytes.
  const run = await codingRun({ 'src/a.js': '\ufeffold' });
  const { act, root, textOf } = await run.toolWith().prepare();
  // Gives the file an unusual mode, to show that an edit keeps the mode of a file that exists,
  // while a new file gets 0600.
  chmodSync(join(root, 'src/a.js'), 0o777);
  const read = await act({ action: 'read', path: 'src/a.js' });
  expect(read).toEqual({ path: 'src/a.js', content: '\ufeffold', sha256: sha256Hex('\ufeffold') });
  expect(await act(edit('src/a.js', '\ufeffold', 'new'), 'one')).toEqual({
    path: 'src/a.js',
    sha256: sha256Hex('new'),
  });
  await act(edit('b.js', null, 'b'));

  expect([textOf('src/a.js'), textOf('b.js')]).toEqual(['new', 'b']);
  expect(['src/a.js', 'b.js'].map((path) => statSync(join(root, path)).mode & 0o777)).toEqual([0o777, 0o600]);
  // The full listing also shows that no temporary file is left next to the edited ones.
  expect(Object.keys(readFiles(root)).sort()).toEqual(['.git', 'b.js', 'src/a.js']);
  // The user's own checkout has no change, since the edits went into the separate folder.
  expect(git(run.repository, 'status', '--porcelain')).toBe('');
  expect(run.user.asked.map(({ kind }) => kind)).toEqual(['prepare', 'edit', 'edit']);
  // The session of a lease is the hash of the run id and the operation id joined by a colon, here
  // run:one, so each operation has a session of its own.
  expect(await run.standIn.read('editLeases')).toMatchObject([
    { path: 'src/a.js', session_id: sha256Hex('run:one'), result_hash: sha256Hex('new'), released: true },
    { path: 'b.js', result_hash: sha256Hex('b'), released: true },
  ]);
  expect(await run.store.read(`coding-edit:${sha256Hex('one')}`)).toMatchObject({ state: 'completed' });
  // The old text is right, so the refusal comes from the operation id "one", which already has a
  // receipt.
  await expect(act(edit('b.js', 'b', 'again'), 'one')).rejects.toThrow('Review the previous edit receipt');
});

test("a model's slips are told to it, trouble neither user nor broker, and leave it free to go on", async () => {
  // The large file has 16,001 characters and is refused for its size. The NUL in the other is
  // valid UTF-8, yet the file is not taken for text.
  const run = await codingRun({ 'src/a.js': 'old', big: 'x'.repeat(16_001), binary: 'a\0' });
  const fresh = run.toolWith();
  expect(await fresh.outcomeOf(edit('a', null, ''))).toBe('refused: Prepare the separate coding workspace first.');
  const { outcomeOf, root } = await fresh.prepare();
  // The byte 0xE9 opens a three-byte sequence in UTF-8, so standing alone it is not valid text.
  writeFileSync(join(root, 'latin'), Buffer.from([0xe9]));
  // The link leads nowhere, but its name is taken. A check that follows links would report the
  // path as free.
  symlinkSync('nowhere', join(root, 'dangling'));
  for (const [action, sentence] of [
    [{ action: 'read', path: 'src/typo.js' }, 'This file or folder does not exist.'],
    [{ action: 'read', path: 'src' }, 'Use a regular file.'],
    [{ action: 'read', path: 'big' }, 'The file is linked, nonregular or exceeds the configured size limit.'],
    [{ action: 'read', path: 'binary' }, 'Read a smaller UTF-8 text file.'],
    [{ action: 'read', path: 'latin' }, 'This file is not UTF-8 text.'],
    [edit('src/a.js', 'older', ''), 'The file changed; read its current content before editing.'],
    [edit('src/a.js', null, ''), 'The new file already exists. Read it before editing.'],
    [edit('dangling', null, ''), 'The new file already exists. Read it before editing.'],
    [edit('lib/a.js', null, ''), 'A new file must go into an existing folder.'],
    [{ action: 'command', args: ['typo.js'], files: ['typo.js'] }, 'This file or folder does not exist.'],
  ] satisfies [Parameters<typeof outcomeOf>[0], string][]) {
    expect(await outcomeOf(action)).toBe(`refused: ${sentence}`);
  }
  // The one question is that for the folder. The mistakes were found before the user was asked
  // about them.
  expect(run.user.asked).toHaveLength(1);

  run.user.answer = () => false;
  expect(await outcomeOf(edit('src/a.js', 'old', 'new'))).toMatch(/^refused: Permission was not granted/);
  // The file changes while the user is deciding, so the old text has to be compared again after
  // the answer. The user's version must not be overwritten.
  run.user.answer = () => {
    writeFiles(root, { 'src/a.js': 'by hand' });
    return true;
  };
  expect(await outcomeOf(edit('src/a.js', 'old', 'new'))).toMatch(/^refused: The file changed/);
  // No lease was requested for any of these attempts, so nothing is uncertain and the next edit
  // can succeed.
  expect(await run.brokerActions()).toEqual([]);
  expect(await outcomeOf(edit('src/a.js', 'by hand', 'new'))).toBe('done');
});

test('nothing outside, hidden or secret is read, found or written, even while a folder is swapped', async () => {
  const { act, outcomeOf, root } = await (await codingRun()).toolWith().prepare();
  const { forbiddenPaths, outside } = plantMarkers(root);
  // A copy of what lies outside the folder, compared at the end to show that no attempt wrote
  // there.
  const before = readFiles(outside);
  for (const path of forbiddenPaths) {
    expect(await outcomeOf({ action: 'read', path }), path).toMatch(/^refused/);
    // Naming a path as an input of a command is checked like reading it; otherwise its hash or
    // content could come in that way.
    expect(await outcomeOf({ action: 'command', args: ['-v'], files: [path] }), path).toMatch(/^refused/);
  }
  expect(await outcomeOf(edit('folder-link/new.txt', null, ''))).toMatch(/^refused: Symlink/);
  expect(await outcomeOf(edit('hard-link.txt', `${MARKER} twin`, ''))).toMatch(/^refused/);
  expect(await act({ action: 'search', text: MARKER })).toEqual({ matches: [], truncated: false });

  linkDuring(['lstat', 'open'], root, outside);
  expect(await outcomeOf({ action: 'read', path: 'swapped/note.txt' })).toMatch(/^refused: Symlink/);
  expect(await outcomeOf(edit('swapped/lib/new.txt', null, ''))).toMatch(/^refused: Symlink/);
  // One search has a text and the other has none. Neither may give away a marker or the name of a
  // hidden entry.
  const found = [await act({ action: 'search', text: 'side' }), await act({ action: 'search' })];
  expect(JSON.stringify(found)).not.toMatch(new RegExp(`${MARKER}|id_rsa|credentials|node_modules`));
  expect(readFiles(outside)).toEqual(before);
});

test("another agent's claim, in any worktree, keeps edits and commands off its paths", async () => {
  const run = await codingRun();
  // A second worktree of the same repository. The claim is written there, not in the coding
  // folder, so the check has to look through the repository's other worktrees.
  const other = join(run.repository, '..', 'other');
  git(run.repository, 'worktree', 'add', other);
  const claim = (paths: string[]) => {
    const text = JSON.stringify({ agent: 'other', started_at: new Date().toISOString(), paths });
    writeFiles(other, { '.claude-agents/other.json': text });
    return true;
  };
  const { outcomeOf, textOf } = await run.toolWith().prepare();
  const owned = 'refused: Another agent owns this file. Review the repository claim first.';
  claim(['src/**']);
  expect(await outcomeOf(edit('src/a.js', 'old', 'new'))).toBe(owned);
  expect(await outcomeOf(evaluate(''))).toBe(owned);
  expect(await outcomeOf(edit('README.md', null, 'new'))).toBe('done');
  // The claim appears during the approval and claim returns true, which is also the user's yes.
  // Claims must thus be read after the answer, or this edit would pass.
  run.user.answer = () => claim(['*.md']);
  expect(await outcomeOf(edit('README.md', 'new', 'newer'))).toBe(owned);
  expect([textOf('src/a.js'), textOf('README.md')]).toEqual(['old', 'new']);
});

test.each([edit('src/a.js', 'old', 'new'), evaluate("fs.writeFileSync('src/a.js', 'new')")])(
  "an approved $action waits while another task's command has the lease, unless it is stopped",
  async (change) => {
    const run = await codingRun();
    const { outcomeOf, textOf } = await run.toolWith().prepare();
    const lease = await run.leaseElsewhere();
    const changing = outcomeOf(change);
    // One request has reached the broker while the lease is held elsewhere. Releasing that lease
    // must be enough for the waiting change to be made, without another approval.
    await expect.poll(run.brokerActions).toHaveLength(1);
    await run.standIn.update('editLeases', lease.id, { released: true });
    expect([await changing, textOf('src/a.js')]).toEqual(['done', 'new']);

    await run.leaseElsewhere();
    // Clears the count, so that the wait below sees the request of the new edit and not the
    // earlier ones.
    await run.standIn.clearRequests();
    const stopped = outcomeOf(edit('b.js', null, ''));
    await expect.poll(run.brokerActions).toHaveLength(1);
    // Stopping the run ends the wait. It gives a failure and not a refusal, since a lease had
    // already been asked for.
    run.stop.abort();
    expect(await stopped).toMatch(/^failed/);
  },
);

// Each row holds the trouble, the text then found in the file, and the start of the message. The
// words of the first column also choose what the broker wrapper does, so rewording a row can
// switch its trouble off.
test.each([
  ['is held elsewhere for two minutes', 'old', 'File ownership was not confirmed.'],
  ['is forgotten before the write', 'old', 'File ownership was not confirmed.'],
  ['cannot be asked for', 'old', ''],
  ['sees the file change', 'by hand', 'The file changed;'],
  ['is forgotten after the write', 'new', 'The file may have changed but its claim receipt is unconfirmed.'],
])('a lease that %s ends the changes of a run, but not its reads', async (trouble, text, sentence) => {
  const run = await codingRun();
  const { standIn, identity } = run;
  const { outcomeOf, textOf, root } = await run.toolWith().prepare();
  const { api } = identity;
  // Numbers the requests of the edit. The write lies between the second and the third: a lease
  // removed at request 2 leaves "old" in the file, one removed at request 3 finds "new" there.
  let requests = 0;
  identity.api = {
    async editBroker(...request) {
      requests++;
      if (trouble.includes('elsewhere') && requests === 1) await run.leaseElsewhere();
      if (trouble.includes('elsewhere') && requests === 2) {
        // Moves the clock 120,000 ms ahead, so the limit on waiting is reached without a wait of
        // two minutes.
        const later = performance.now() + 120_000;
        vi.spyOn(performance, 'now').mockReturnValue(later);
      }
      if (trouble.includes('asked')) await standIn.fault({ path: '/edit-guard', drop: true });
      if (trouble.includes('change')) writeFiles(root, { 'src/a.js': 'by hand' });
      if ((trouble.includes('before') && requests === 2) || (trouble.includes('after') && requests === 3)) {
        // The row is removed before the request is passed on, so the broker answers this very
        // request without knowing the lease.
        await standIn.remove('editLeases', (await standIn.read('editLeases'))[0]!.id);
      }
      return api.editBroker(...request);
    },
  };
  // Where the sentence is empty, this checks just that the outcome is a failure.
  expect(await outcomeOf(edit('src/a.js', 'old', 'new'))).toContain(`failed: ${sentence}`);
  // The listing of src shows that an edit broken off midway leaves no temporary file behind.
  expect([textOf('src/a.js'), readdirSync(join(root, 'src'))]).toEqual([text, ['a.js']]);
  // A lease whose state is uncertain is not given back, as that would tell others that the path is
  // settled.
  expect(await run.brokerActions()).not.toContain('release');
  expect(await run.brokerActions()).toHaveLength(requests);
  // Reading changes nothing, so it stays allowed. Both kinds of change below get the same refusal,
  // even for a path that had no trouble.
  expect(await outcomeOf({ action: 'read', path: 'src/a.js' })).toBe('done');
  expect([await outcomeOf(edit('b', null, '')), await outcomeOf(evaluate(''))]).toEqual([UNCERTAIN, UNCERTAIN]);
});

test('characters that hide or reorder code are shown as escapes', async () => {
  const run = await codingRun();
  const { act, root } = await run.toolWith().prepare();
  // U+202E turns the text after it around, so the name a, U+202E, sj.txt would look like atxt.js.
  // The content adds other direction marks, a line separator and characters that have no visible
  // form.
  const [path, content] = ['a\u202esj.txt', 'if (admin\u2066) \u202a // note\u2028run(\u3164, \u200b\u{e0041}\xad)'];
  await act(edit(path, null, content));
  await act(evaluate('// \u2069'));
  // Allowed are printable ASCII and the curly apostrophe of the fixed wording; anything else would
  // have reached the user unescaped.
  expect(JSON.stringify(run.user.asked)).not.toMatch(/[^ -~’]/);
  expect(JSON.parse(run.user.asked[1]!.detail)).toEqual({ root, path, expectedHash: null, content });
  // The escapes are for display. The file gets the characters themselves.
  expect(readFileSync(join(root, path), 'utf8')).toBe(content);
});

test('a folder is prepared once for a run, and continued by the next run of the conversation', async () => {
  const run = await codingRun();
  const first = await run.toolWith().prepare();
  const { record: previous } = first;
  await first.act(edit('src/a.js', 'old', 'new'));
  // A second prepare in the same run returns the same folder, and the count of questions below
  // shows that nobody was asked again.
  expect(await first.act({ action: 'prepare' })).toEqual({ root: previous.root, branch: previous.branch });

  const next = await run.toolWith({ runId: 'next', previous }).prepare();
  expect(next.record).toEqual(previous);
  // The first two questions were the folder and the edit of the first run. The next run asks once
  // more, but to continue.
  expect(run.user.asked.slice(2).map(({ summary }) => summary)).toEqual([expect.stringMatching(/^Continue editing/)]);
  expect(await next.outcomeOf(edit('src/a.js', 'new', 'newer'))).toBe('done');
  // A commit made by hand moves the branch away from the recorded starting commit, after which the
  // folder no longer counts as the one that was approved.
  git(previous.root, 'commit', '-am', 'By hand');
  const changed = /^refused: Previous coding folder changed; .* start a new task\.$/;
  expect(await next.outcomeOf(edit('src/a.js', 'newer', ''))).toMatch(changed);
  // Told to correct its arguments, the model would only ask again.
  await expect(next.act(edit('src/a.js', 'newer', ''))).rejects.toBeInstanceOf(ToolDeclined);
  // Folder, edit, continuation and edit make four. The two refused edits added none.
  expect(run.user.asked).toHaveLength(4);

  // This run id has no receipt, so the check falls on the previous folder, and must fail before
  // the user is asked to continue in it.
  const later = () => run.toolWith({ runId: 'later', previous }).outcomeOf({ action: 'prepare' });
  run.user.asked.length = 0;
  expect(await later()).toMatch(changed);
  git(run.repository, 'worktree', 'remove', previous.root);
  expect(await later()).toMatch(/^refused: .*needs review\. .* new task\.$/);
  expect(run.user.asked).toEqual([]);
});

test('a run that is executed again gets its folder back unasked, unless that is no longer as it was left', async () => {
  const run = await codingRun();
  const { record, root } = await run.toolWith().prepare();
  const read = { action: 'read', path: 'src/a.js' } as const;
  // A new tool with the same run id, as after a restart, reads without a prepare: the folder is
  // found through the receipt in the store.
  expect(await run.toolWith().outcomeOf(read)).toBe('done');
  expect([(await run.toolWith().prepare()).record, run.user.asked.length]).toEqual([record, 1]);

  const needsReview = /^refused: A previous coding workspace needs review/;
  // An empty commit changes no file, so it is the commit itself that is noticed.
  git(root, 'commit', '--allow-empty', '-m', 'By hand');
  expect(await run.toolWith().outcomeOf(read)).toMatch(needsReview);
  // This is the receipt of a run that stopped between announcing its folder and finishing it.
  // Whether the folder exists is unknown, so it is neither reused nor made anew.
  await run.store.write('coding-workspace:half-made', { state: 'creating' });
  for (const runId of ['run', 'half-made']) {
    expect(await run.toolWith({ runId }).outcomeOf({ action: 'prepare' })).toMatch(needsReview);
  }
});

test('what keeps a folder from being prepared is told to the model, and nothing is made', async () => {
  const run = await codingRun();
  const prepared = (changes = {}) => run.toolWith(changes).outcomeOf({ action: 'prepare' });
  const empty = join(run.repository, '..', 'empty');
  mkdirSync(empty);
  expect(await prepared({ repository: empty })).toBe('refused: Select the repository root.');
  expect(await prepared({ repository: join(run.repository, 'src') })).toBe('refused: Select the repository root.');
  // Now it is a repository root but has no commit, so HEAD names nothing to start from.
  git(empty, 'init');
  expect(await prepared({ repository: empty })).toBe('refused: Committed base unavailable.');
  // The earlier folder belongs to another repository. That is compared before its other fields are
  // used, so one field is enough here.
  expect(await prepared({ previous: { repository: empty } })).toBe('refused: Previous coding project changed.');
  writeFiles(empty, { '.git/HEAD': 'damaged' });
  expect(await prepared({ repository: empty })).toMatch('refused: Git does not open this repository.');
  // Git cannot keep a branch named codex beside branches named codex/something, since the one name
  // would have to be both a file and a folder.
  git(run.repository, 'branch', 'codex');
  expect(await prepared()).toMatch('refused: This repository has a branch named “codex”');
  git(run.repository, 'branch', '--delete', 'codex');
  // Up to here each obstacle was found without a question to the user. The next two cases stop at
  // the answer and at the identity.
  expect(run.user.asked).toEqual([]);
  run.user.answer = () => false;
  expect(await prepared()).toBe('refused: Coding permission was not granted.');
  run.identity.captureMode = 'read_only';
  expect(await prepared()).toBe('refused: Coding requires Normal mode.');
  // Not even the parent directory exists, so none of the refusals had begun to make something.
  expect(existsSync(run.parentDirectory)).toBe(false);
});

test('no program of a repository runs before the user has allowed the folder', async () => {
  const run = await codingRun();
  const [commit, mark] = [git(run.repository, 'rev-parse', 'HEAD'), join(run.parentDirectory, '..', 'mark')];
  // Removes the object folder that holds the HEAD commit, so that Git misses it and has a reason
  // to fetch it.
  rmSync(join(run.repository, '.git/objects', commit.slice(0, 2)), { recursive: true });
  // In a partial clone Git fetches missing objects from the promisor remote, which for a local
  // path runs the configured uploadpack program. Here that program creates the file "mark", so the
  // file tells whether it ran.
  const remote = `[extensions]\npartialClone = o\n[remote "o"]\npromisor = true\nurl = ${run.repository}\nuploadpack = touch ${mark}`;
  appendFileSync(join(run.repository, '.git/config'), `[core]\nrepositoryFormatVersion = 1\n${remote}\n`);
  expect(await run.toolWith().outcomeOf({ action: 'prepare' })).toBe('refused: Committed base unavailable.');
  expect([run.user.asked, existsSync(mark)]).toEqual([[], false]);
  // The counterpart: an ordinary Git command in the same repository does run the program. Without
  // this, the absence of the mark above would prove nothing.
  expect(() => git(run.repository, 'log')).toThrow();
  expect(existsSync(mark)).toBe(true);
});

// Giving files to another user takes root. Where the platform has no getuid, the optional call
// yields undefined and the test is skipped.
test.runIf(process.getuid?.() === 0)(
  'a repository that only a setting of the user opens is refused for that',
  async () => {
    const run = await codingRun();
    // With this setting the user's own Git opens the repository despite its foreign owner. The
    // tool must still refuse, and name safe.directory as the reason.
    writeFiles(homedir(), { '.gitconfig': '[safe]\n\tdirectory = *\n' });
    for (const path of [run.repository, join(run.repository, '.git')]) chownSync(path, 4321, 4321);
    expect(await run.toolWith().outcomeOf({ action: 'prepare' })).toMatch(
      /^refused: .* another user, .*safe\.directory/,
    );
    expect(run.user.asked).toEqual([]);
  },
);

test('an approval does not carry over to another identity, and calls come one at a time', async () => {
  const run = await codingRun();
  const { outcomeOf, textOf } = await run.toolWith().prepare();
  // The identity changes while the question is open, so it has to be compared again after the
  // answer.
  run.user.answer = () => {
    run.identity.subject = 'somebody else';
    return true;
  };
  // Both calls start together. The edit fails on the identity, the search because another call is
  // still under way.
  expect(await Promise.all([outcomeOf(edit('src/a.js', 'old', 'new')), outcomeOf({ action: 'search' })])).toEqual([
    'failed: Coding identity changed.',
    'failed: Coding operation is not available.',
  ]);
  expect([textOf('src/a.js'), await run.brokerActions()]).toEqual(['old', []]);
});
