/*
 * Makes real repositories in temporary folders and checks that a coding folder can be made from
 * them, and later continued, without running their programs or touching the user's checkout.
 * Programs that must not run are set to write to a log, so a missing log is the proof. Where the
 * calls to git matter, a small wrapper takes git's place and records them. The last two tests turn
 * to snapshots, which tell the files that changed between two looks at a folder.
 */
import {
  appendFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { pictureOf } from '@tarrowind/shared/testing/folder-picture.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { SYSTEM_GIT } from './git.ts';
import { createIsolatedWorktree, isIsolatedWorktree, revalidateWorktree } from './isolated-worktree.ts';
import { git, repositoryWith } from './testing/repository.ts';
import { snapshotWorktree } from './worktree-changes.ts';

/**
 * `.gitattributes` sends each `.js` file through the filter `Big`, which does nothing until a test
 * configures it. The parent folder does not exist yet, so creation has to make it.
 */
function checkout() {
  const folder = temporaryFolder();
  const repository = repositoryWith(folder, { 'src/a.js': 'committed', '.gitattributes': '*.js filter=Big\n' });
  return { folder, repository, order: { runId: 'run', repository, parentDirectory: join(folder, 'data', 'trees') } };
}

test("the user's checkout stays as it is, and none of the repository's programs runs", async () => {
  const { folder, repository, order } = checkout();
  const [log, program] = [join(folder, 'log'), join(folder, 'program')];
  for (const path of [
    program,
    ...['post-checkout', 'reference-transaction'].map((hook) => `${repository}/.git/hooks/${hook}`),
  ]) {
    writeFileSync(path, `#!/bin/sh\necho "$0" >> ${log}\n`, { mode: 0o700 });
  }
  for (const key of ['filter.Big.smudge', 'filter.Big.clean', 'filter.Big.process', 'core.fsmonitor']) {
    git(repository, 'config', key, program);
  }
  // Git fails a checkout when a required filter has no program. Emptying the commands is therefore
  // not enough: `required` has to be switched off as well.
  git(repository, 'config', 'filter.Big.required', 'true');
  writeFiles(repository, { 'src/a.js': 'uncommitted' });
  // What a new worktree and its branch add to `.git` by design: the worktree's entry, the branch
  // and its log. The rest must stay the same.
  const ours = /^\.git\/(worktrees|(logs\/)?refs\/heads\/codex)/;
  const before = pictureOf(repository, ours);

  const worktree = await createIsolatedWorktree(order);
  // Checking the folder again starts git too, so it belongs before the look at the log.
  await revalidateWorktree({ ...worktree, baseCommit: git(repository, 'rev-parse', 'HEAD') });
  const name = `vextal-${sha256Hex('run').slice(0, 20)}`;
  expect(worktree).toEqual({
    root: join(order.parentDirectory, name),
    repository,
    runId: 'run',
    branch: `codex/${name}`,
  });
  expect(readFileSync(join(worktree.root, 'src/a.js'), 'utf8')).toBe('committed');
  // Without a log this is `false`. With one it is the text, so a failure shows which program ran.
  expect(existsSync(log) && readFileSync(log, 'utf8')).toBe(false);
  expect(pictureOf(repository, ours)).toEqual(before);
  // The mark belongs to the object itself, so a copy with equal fields does not carry it.
  expect([worktree, { ...worktree }].map(isIsolatedWorktree)).toEqual([true, false]);
  // The folder's name comes from the run's id, so the same order meets its own folder.
  await expect(createIsolatedWorktree(order)).rejects.toThrow('This run already has a worktree');
});

test('a filter that is included for our branches alone does not run either', async () => {
  const { folder, repository, order } = checkout();
  writeFiles(repository, { '.git/more': `[filter "Big"]\nsmudge = "touch ${folder}/log; cat"\n` });
  // The user's checkout is on another branch, so the filter does not show there. It appears once
  // git is asked from inside the new folder, before the files are written.
  git(repository, 'config', 'includeIf.onbranch:codex/**.path', 'more');
  const { root } = await createIsolatedWorktree(order);
  expect(existsSync(join(folder, 'log'))).toBe(false);
  expect(git(root, 'status', '--porcelain')).toBe('');
});

test('a hook that settings name gets no event while the folder is made', async () => {
  const { folder, repository, order } = checkout();
  const [log, gitExecutable] = [join(folder, 'log'), join(folder, 'git')];
  // Notes its arguments, joined by spaces, and hands over to the real git.
  writeFileSync(gitExecutable, `#!/bin/sh\necho "$*" >> ${log}\nexec ${SYSTEM_GIT} "$@"\n`, { mode: 0o700 });
  writeFiles(repository, { '.git/more': '[hook "ours"]\nevent = post-index-change\ncommand = false\n' });
  git(repository, 'config', 'includeIf.onbranch:codex/**.path', 'more');
  for (const event of ['post-checkout', 'reference-transaction']) {
    // `--add` keeps both events. Without it the second would replace the first.
    git(repository, 'config', '--add', 'hook.Lint all.event', event);
  }
  await createIsolatedWorktree({ ...order, gitExecutable });
  const callOf = (command: RegExp) =>
    readFileSync(log, 'utf8')
      .split('\n')
      .find((call) => command.test(call));
  // The hook in the repository's own settings is known from the first step. The one included for
  // the branch shows in the second, inside the folder.
  expect(callOf(/ worktree add /)).toContain(' -c hook.Lint all.event= ');
  expect(callOf(/ reset --hard /)).toContain(' -c hook.ours.event= ');
});

test('nothing that is missing is fetched by a program of the repository', async () => {
  const { folder, repository, order } = checkout();
  const [log, program] = [join(folder, 'log'), join(folder, 'program')];
  writeFileSync(program, `#!/bin/sh\necho "$*" >> ${log}\n`, { mode: 0o700 });
  const blob = git(repository, 'rev-parse', 'HEAD:src/a.js');
  // A loose object whose id begins with "ab12" lies in `ab`, under the rest of its id. The commit
  // and its trees stay, so planning succeeds and the checkout alone misses something.
  rmSync(join(repository, '.git/objects', blob.slice(0, 2), blob.slice(2)));
  // Three remotes, each with another way to start the program: as the pack program, through
  // `ext::` and through ssh. Git heeds `extensions` from format version 1 on, and refuses `ext`
  // unless it is allowed.
  const settings = `
    [core]
      repositoryFormatVersion = 1
      sshCommand = ${program}
    [extensions]
      partialClone = here
    [protocol "ext"]
      allow = always
    [remote "here"]
      url = /
      uploadpack = ${program}
    [remote "any"]
      promisor = true
      url = ext::${program}
    [remote "far"]
      promisor = true
      url = ssh://host/a
  `;
  appendFileSync(join(repository, '.git/config'), settings);
  await expect(createIsolatedWorktree(order)).rejects.toThrow('Worktree creation did not complete.');
  expect(existsSync(log) && readFileSync(log, 'utf8')).toBe(false);
});

test('a partial, sparse clone has all that its folder needs', async () => {
  const { folder, repository: origin, order } = checkout();
  writeFiles(origin, { 'a.js': 'a' });
  git(origin, 'add', '--all');
  git(origin, 'commit', '-m', 'Add');
  git(origin, 'config', 'uploadpack.allowFilter', 'true');
  const repository = join(folder, 'clone');
  git(folder, 'clone', '--filter=blob:none', '--sparse', `file://${origin}`, repository);
  // A line with "?" is an object that the clone lacks. Without this check the test could pass on a
  // full clone.
  expect(git(repository, 'rev-list', '--objects', '--missing=print', 'HEAD')).toMatch(/^\?/m);
  const { root } = await createIsolatedWorktree({ ...order, repository });
  // The new folder is sparse like the clone: `src` is left out, and with it the file whose content
  // is missing.
  expect(readdirSync(root).sort()).toEqual(['.git', '.gitattributes', 'a.js']);
  expect(readFileSync(join(root, 'a.js'), 'utf8')).toBe('a');
});

test('a new branch is flushed', async () => {
  const { folder, order } = checkout();
  const [trace, gitExecutable] = [join(folder, 'trace'), join(folder, 'git')];
  // The variable is set inside the wrapper, because git is started without the environment of the
  // test.
  writeFileSync(gitExecutable, `#!/bin/sh\nGIT_TRACE2_EVENT=${trace} exec ${SYSTEM_GIT} "$@"\n`, { mode: 0o700 });
  await createIsolatedWorktree({ ...order, gitExecutable });
  expect(readFileSync(trace, 'utf8')).toContain('"fsync/hardware-flush"');
});

// A space is refused for filters alone; the test above has a hook named "Lint all" that passes.
test.each([
  ['filter', 'a b', 'smudge'],
  ['filter', 'a=b', 'smudge'],
  ['filter', 'a\xff', 'smudge'],
  ['hook', 'a=b', 'event'],
  ['hook', 'a\xff', 'event'],
])('refuses a %s named %j, which could not be switched off', async (kind, name, key) => {
  const { repository, order } = checkout();
  // As Latin-1, `\xff` becomes a single byte, which is not valid UTF-8. Written as UTF-8 it would
  // be an ordinary letter.
  appendFileSync(join(repository, '.git/config'), `[${kind} "${name}"]\n${key} = update\n`, 'latin1');
  await expect(createIsolatedWorktree(order)).rejects.toThrow('Repository checkout configuration needs review.');
});

test('refuses unfit orders, and takes a tag for its commit', async () => {
  const { repository, order } = checkout();
  // Each change spoils one part of a good order. 201 characters are one too many, and "--all" has
  // to be read as a name, not as an option of git.
  for (const [change, sentence] of [
    [{ runId: '   ' }, 'A run identifier is required.'],
    [{ runId: 'r'.repeat(201) }, 'A run identifier is required.'],
    [{ parentDirectory: 'trees' }, 'must be an absolute local path'],
    [{ gitExecutable: 'git' }, 'Configure the exact Git executable'],
    [{ repository: join(repository, 'src') }, 'Use a Git repository root.'],
    [{ baseRef: '--all' }, 'could not be verified'],
  ] as const) {
    await expect(createIsolatedWorktree({ ...order, ...change })).rejects.toThrow(sentence);
  }
  git(repository, 'tag', '-a', '-m', 'First', 'v1');
  // Moves HEAD past the tag, so that the new folder's commit tells whether `v1` was used or the
  // default. An annotated tag is an object with an id of its own, which must not be taken for the
  // commit's.
  git(repository, 'commit', '--allow-empty', '-m', 'Later');
  const { root } = await createIsolatedWorktree({ ...order, baseRef: 'v1' });
  expect(git(root, 'rev-parse', 'HEAD')).toBe(git(repository, 'rev-parse', 'HEAD~'));
});

test('an earlier folder is continued with its uncommitted work, and only as it was left', async () => {
  const { repository, order } = checkout();
  const worktree = await createIsolatedWorktree(order);
  const { root, branch } = worktree;
  const record = { ...worktree, runId: 'next', baseCommit: git(root, 'rev-parse', 'HEAD') };
  // Gives the verified folder, or the sentence of the refusal, so that both can be compared alike.
  const verdict = (change: object = {}) => revalidateWorktree({ ...record, ...change }).catch((error) => error.message);
  const [changed, review] = [expect.stringContaining('changed;'), expect.stringContaining('needs review.')];

  writeFiles(root, { 'src/a.js': 'edited' });
  // The uncommitted edit is no obstacle, and the folder now belongs to the later run.
  expect(await verdict()).toEqual({ ...worktree, runId: 'next' });
  expect(await verdict({ root: repository })).toEqual(review);
  expect(await verdict({ branch: 'main' })).toEqual(review);
  expect(await verdict({ repository: checkout().repository })).toEqual(changed);
  // A checkout of its own has a `.git` folder where a linked worktree has a file.
  expect(await verdict({ root: checkout().repository })).toMatch(
    /^Previous coding folder is not an isolated worktree\./,
  );
  git(root, 'switch', '--detach');
  expect(await verdict()).toEqual(review);
  // Still the same commit, but on another branch, which is enough to refuse it.
  git(root, 'switch', '-c', 'other');
  expect(await verdict()).toEqual(changed);
  git(root, 'switch', branch);
  // Now the branch is right again and its commit has moved past the recorded one.
  git(root, 'commit', '-am', 'Edit');
  expect(await verdict()).toEqual(changed);
});

test('a snapshot tells the new and changed files, but no deleted, linked or excluded ones', async () => {
  const root = temporaryFolder();
  writeFiles(root, { same: '', changed: '', gone: '', twin: '' });
  const compare = await snapshotWorktree(root);
  // Two changes that count, among files that do not: one in `.git`, one in `node_modules`, and one
  // that lies 21 folders deep.
  writeFiles(root, { changed: 'x', 'a/b/new': '', '.git/x': '', 'a/node_modules/x': '', [`${'d/'.repeat(21)}x`]: '' });
  rmSync(join(root, 'gone'));
  symlinkSync('changed', join(root, 'link'));
  // The second name makes `twin` a file with two links, and neither name may be reported.
  linkSync(join(root, 'twin'), join(root, 'second'));
  expect(await compare?.()).toEqual(['changed', 'a/b/new']);
});

test('there is no snapshot of a missing folder, or of more than 20,000 entries', async () => {
  const root = temporaryFolder();
  expect(await snapshotWorktree(join(root, 'none'))).toBeUndefined();
  writeFiles(root, { file: '' });
  // Hard links fill the folder without new content: 19,999 of them and the file itself make
  // exactly 20,000 entries, which is still allowed.
  for (let n = 1; n < 20_000; n++) linkSync(join(root, 'file'), join(root, `${n}`));
  const compare = await snapshotWorktree(root);
  // Entry 20,001 is a folder, so folders count too. The limit holds for the second look as well as
  // the first.
  mkdirSync(join(root, 'one-more'));
  expect(await compare!()).toBeUndefined();
});
