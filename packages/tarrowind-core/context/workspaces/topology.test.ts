/*
 * Compares the rows of workspaceRowOf with real checkouts, worktrees and binding files below the
 * home directory. The steps of a test build on each other, as each row is read from the files
 * written so far.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { expect, test } from 'vitest';
import { newRecord } from './records.ts';
import { checkoutAtHome, folderAtHome } from './testing/folders.ts';
import { workspaceRowOf } from './topology.ts';

/**
 * The record is made anew for each call, so a binding in the row comes from the disk and not from
 * an earlier row.
 */
const rowOf = (root: string, project_id: string | null = null) =>
  workspaceRowOf({ ...newRecord(root, 'codex'), project_id });

test('a family of checkouts shares its owner, and each shows the binding that applies now', async () => {
  const { main, worktree } = checkoutWithWorktree(homedir());
  expect(await rowOf(main)).toMatchObject({ binding_mode: 'none', git_topology: 'main' });
  expect(await rowOf(main, 'found')).toMatchObject({ binding_mode: 'automatic', project_id: 'found' });

  await writeWorkspaceBinding(main, { account_id: 'a', project_id: 'p' });
  const shared = { owner_root: main, binding_root: main, explicitly_bound: true, account_id: 'a', project_id: 'p' };
  // The file wins over the record: the row says 'p', although 'found' was recorded.
  expect(await rowOf(main, 'found')).toMatchObject({ ...shared, binding_mode: 'owner', is_owner: true });
  expect(await rowOf(folderAtHome('main', 'src'))).toMatchObject({ ...shared, binding_mode: 'inherited' });
  expect(await rowOf(worktree)).toMatchObject({ ...shared, binding_mode: 'inherited', is_git_worktree: true });

  // This file names no project, and the row then says null instead of falling back to the recorded
  // 'found'. The main checkout still owns the worktree, which makes the mode 'worktree-local' and
  // not 'owner'.
  await writeWorkspaceBinding(worktree, { account_id: 'b' });
  expect(await rowOf(worktree, 'found')).toMatchObject({
    binding_mode: 'worktree-local',
    owner_root: main,
    is_owner: false,
    account_id: 'b',
    project_id: null,
  });

  // As where Git keeps the links of a repository's parts.
  const part = folderAtHome('trees/feature/web');
  await writeWorkspaceBinding(part, { account_id: 'a', project_id: 'web' });
  expect(await rowOf(part)).toMatchObject({ binding_mode: 'owner', owner_root: part, project_id: 'web' });
});

test('a bound folder owns the checkouts inside it', async () => {
  const checkout = checkoutAtHome('code/app');
  const code = folderAtHome('code');
  await writeWorkspaceBinding(code, { account_id: 'a', project_id: 'p' });
  // The repository stays the checkout itself, while the owner is the folder above it that holds
  // the link.
  expect(await rowOf(checkout)).toMatchObject({
    repository_root: checkout,
    owner_root: code,
    binding_mode: 'inherited',
  });
});

test('a missing folder has a row too', async () => {
  // The false shows that the disk was asked, since a row made from the record alone says
  // root_exists true.
  expect(await rowOf(join(homedir(), 'gone'))).toMatchObject({ root_exists: false, git_topology: 'unknown' });
});

test('on a drive that does not answer, a folder is shown as it was last seen', async () => {
  const { main, worktree } = checkoutWithWorktree(homedir());
  await writeWorkspaceBinding(main, { account_id: 'a', project_id: 'p' });
  const link = { explicitly_bound: true, binding_root: main, account_id: 'a', project_id: 'p' };
  // Once the drive is silent, the records are the sole source, so they carry the same link as the
  // file. Without seen_as_worktree the second would come out as a 'main' checkout that is its own
  // repository.
  const records = [
    { ...newRecord(main, 'codex'), ...link },
    { ...newRecord(worktree, 'codex'), ...link, seen_as_worktree: true },
  ];
  const before = await Promise.all(records.map(workspaceRowOf));
  silence(homedir());
  expect(await Promise.all(records.map(workspaceRowOf))).toEqual(before);
});
