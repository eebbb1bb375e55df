/*
 * Exercises workspace bindings on real folders, links, pipes and git repositories. A binding gets
 * there through `writeWorkspaceBinding`, with all its checks, or is planted straight on disk;
 * lookups are then asked from folders at, below or beside it. The tests share one variable for the
 * folder they work in, and it is replaced by a new temporary folder before each of them.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { projectFailures } from '../failures/projects.ts';
import { crashAtEveryEffect } from '../testing/crash-harness.ts';
import { readFiles, writeFiles } from '../testing/folder-contents.ts';
import { checkoutWithWorktree } from '../testing/git-worktree.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { readAuthRefusal, recordAuthRefusal } from './auth-refusals.ts';
import {
  clearWorkspaceBinding,
  findIgnoredBroadWorkspaceBinding,
  findWorkspaceBinding,
  writeWorkspaceBinding,
} from './binding.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

/**
 * Goes past the writer's checks, so an empty or numeric account can be stored too. The extra key
 * must not turn up in what a lookup returns.
 */
const plant = (root: string, account_id: unknown) =>
  writeFiles(root, { '.vextal/config.json': JSON.stringify({ account_id, other: 1 }) });
const accountOf = async (root: string) => (await findWorkspaceBinding(root))?.binding.account_id;

test('writes one well-formed file for its owner only, however many write at once', async () => {
  // Each write has a temporary file with a random name, so two at once don't share one. The third
  // write waits for both, which makes the final content certain.
  await Promise.all(['x', 'y'].map((account_id) => writeWorkspaceBinding(folder, { account_id })));
  const path = await writeWorkspaceBinding(folder, { account_name: 'Acme', account_id: 'a' });
  // Comparing the whole folder also shows that no temporary file stays behind and that no ignore
  // file is made outside Git.
  expect(readFiles(folder)).toEqual({
    '.vextal/config.json': '{\n  "account_id": "a",\n  "project_id": null,\n  "account_name": "Acme"\n}\n',
  });
  expect([dirname(path), path].map((entry) => statSync(entry).mode & 0o777)).toEqual([0o700, 0o600]);
});

test('"git add ." takes along what people keep beside a binding, and a binding only once it is committed', async () => {
  // Output ends in a newline, so the split leaves an empty last element; without it, no output
  // gives an empty list.
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: folder, encoding: 'utf8' }).split('\n').slice(0, -1);
  git('init', '--quiet');
  writeFiles(folder, { 'app/.vextal/notes.md': '' });
  await writeWorkspaceBinding(join(folder, 'app'), { account_id: 'a' });
  git('add', '.');
  expect(git('ls-files')).toEqual(['app/.vextal/notes.md']);

  // Git stops applying ignore rules to a file once it is tracked, so the plain `add` below stages
  // the change to account b.
  git('add', '--force', 'app/.vextal/config.json');
  await writeWorkspaceBinding(join(folder, 'app'), { account_id: 'b' });
  expect(git('diff', '--name-only')).toEqual(['app/.vextal/config.json']);
  git('add', '.');
  expect(git('diff', '--name-only')).toEqual([]);
});

test("a person's ignore file of a thousand lines gains ours, and a huge one is refused", async () => {
  execFileSync('git', ['init', '--quiet', folder]);
  const name = '.vextal/.gitignore';
  const own = '/notes/of/a/long/meeting.md\n'.repeat(1000);
  writeFiles(folder, { [name]: own });
  await writeWorkspaceBinding(folder, { account_id: 'a' });
  expect(readFileSync(join(folder, name), 'utf8')).toBe(`${own}/config.json\n/feryl-agents*\n/agent-memory*\n`);

  // This is 65,537 bytes, one more than 64 KiB. The ignore file is dealt with before the binding
  // is replaced, so account a stays.
  writeFiles(folder, { [name]: '\n'.repeat(64 * 1024 + 1) });
  await expect(writeWorkspaceBinding(folder, { account_id: 'b' })).rejects.toMatchObject({
    sentence: projectFailures.ignoreFileBlocked,
  });
  expect(await accountOf(folder)).toBe('a');
});

test('finds the nearest usable binding, at most 63 folders up', async () => {
  writeFiles(folder, { '.vextal/config.json': '{"account_id":"a","project_id":5,"account_name":null,"other":1}' });
  // The lookup has to climb past four unusable files: an empty account, a number, JSON that breaks
  // off, and an account of 64 KiB that the JSON around it takes over that size.
  plant(join(folder, 'd'), '');
  plant(join(folder, 'd/d'), 7);
  writeFiles(folder, { 'd/d/d/.vextal/config.json': '{"account_id' });
  plant(join(folder, 'd/d/d/d'), 'a'.repeat(64 * 1024));
  // A lookup visits 64 folders, the start included: from 63 levels down `folder` is the last of
  // them, from 64 down it would be the 65th. Levels that don't exist do no harm, as the climb
  // works on the path alone.
  expect(await findWorkspaceBinding(join(folder, 'd/'.repeat(63)))).toStrictEqual({
    binding: { account_id: 'a', project_id: null },
    workspaceRoot: folder,
  });
  expect(await accountOf(join(folder, 'd/'.repeat(64)))).toBeUndefined();
});

test('a worktree follows its own binding, else its main checkout, never the folder around it', async () => {
  const { main, worktree } = checkoutWithWorktree(folder);
  // Lies above the worktree but outside its checkout, so this binding is dropped and the search
  // starts again at the main checkout.
  plant(dirname(worktree), 'around');
  expect(await accountOf(worktree)).toBeUndefined();
  plant(main, 'main');
  expect(await accountOf(worktree)).toBe('main');
  plant(worktree, 'own');
  // The root found this way is the link's path. Only its real path lies inside the checkout;
  // compared as it stands, it would give way to main's binding.
  symlinkSync(worktree, join(folder, 'shortcut'));
  expect([await accountOf(worktree), await accountOf(join(folder, 'shortcut'))]).toEqual(['own', 'own']);
});

test('the home folder and those above it, by either name, can not be bound', async () => {
  const realHome = join(folder, 'disk/ann');
  mkdirSync(join(realHome, 'project'), { recursive: true });
  process.env.HOME = join(folder, 'home');
  symlinkSync(realHome, process.env.HOME);
  for (const root of [process.env.HOME, realHome, folder]) {
    await expect(writeWorkspaceBinding(root, { account_id: 'a' })).rejects.toThrow(
      'it is your home folder or above it',
    );
  }
  expect(await findIgnoredBroadWorkspaceBinding()).toBeUndefined();
  // Only the home's real path leads up through `disk`; from the link `home` the next folder is
  // `folder`. A lookup from the project stops at `ann` and never gets here.
  plant(join(folder, 'disk'), 'broad');
  expect(await accountOf(join(realHome, 'project'))).toBeUndefined();
  expect(await findIgnoredBroadWorkspaceBinding()).toBe(join(folder, 'disk/.vextal/config.json'));
});

test.each([
  ['.vextal', 'an unsafe Vextal workspace directory', 'an unsafe Vextal workspace directory'],
  ['.vextal/config.json', 'to replace an unsafe workspace binding', 'to remove an unsafe workspace binding'],
])('neither writes nor removes through a link at %s', async (name, onWrite, onClear) => {
  // Holds a valid binding, so a check that followed the link would find nothing wrong.
  const other = temporaryFolder();
  plant(other, 'other');
  const before = readFiles(other);
  const link = join(folder, name);
  mkdirSync(dirname(link), { recursive: true });
  symlinkSync(join(other, name), link);
  await expect(writeWorkspaceBinding(folder, { account_id: 'a' })).rejects.toThrow(`Refusing ${onWrite} at ${link}`);
  await expect(clearWorkspaceBinding(folder)).rejects.toThrow(`Refusing ${onClear} at ${link}`);
  expect(readFiles(other)).toEqual(before);
});

test('passes over a binding file that is a link to a pipe, without reading it', async () => {
  plant(folder, 'parent');
  mkdirSync(join(folder, 'clone/.vextal'), { recursive: true });
  // Reading a pipe that nobody writes to would hang. `stat` follows the link without opening the
  // pipe and shows that it is no regular file.
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  symlinkSync(join(folder, 'pipe'), join(folder, 'clone/.vextal/config.json'));
  expect(await accountOf(join(folder, 'clone'))).toBe('parent');
});

test('refuses a binding without account, and a root that is no folder', async () => {
  writeFiles(folder, { file: '' });
  await expect(writeWorkspaceBinding(folder, { account_id: '' })).rejects.toThrow('account_id is required.');
  await expect(clearWorkspaceBinding(join(folder, 'file'))).rejects.toThrow('Workspace root must be a directory.');
  await expect(writeWorkspaceBinding(join(folder, 'gone'), { account_id: 'a' })).rejects.toThrow('ENOENT');
});

test('clears only a binding of the folder itself; any change lifts the refusals', async () => {
  mkdirSync(join(folder, 'child'));
  await recordAuthRefusal('a', null, 'not_member');
  await writeWorkspaceBinding(folder, { account_id: 'a' });
  expect(await readAuthRefusal('a')).toBeUndefined();

  await recordAuthRefusal('a', null, 'not_member');
  // Nothing was removed here, so the refusal has to stay.
  expect(await clearWorkspaceBinding(join(folder, 'child'))).toBe(false);
  expect(await readAuthRefusal('a')).toBeDefined();
  expect([await clearWorkspaceBinding(folder), await clearWorkspaceBinding(folder)]).toEqual([true, false]);
  expect(await readAuthRefusal('a')).toBeUndefined();
});

test('wherever a write is killed, the folder has its old binding or the new, never that of its parent', async () => {
  const outcomes = await crashAtEveryEffect({
    async prepare(home) {
      // Would be the outcome if `app` were ever left without a usable binding, because the lookup
      // would climb on to `work`.
      plant(join(home, 'work'), 'parent');
      plant(join(home, 'work/app'), 'old');
      await recordAuthRefusal('old', null, 'not_member');
    },
    work: (home) => writeWorkspaceBinding(join(home, 'work/app'), { account_id: 'new' }),
    outcome: (home) => accountOf(join(home, 'work/app')),
    allowed: ['old', 'new'],
  });
  expect(outcomes).toHaveLength(2);
});
