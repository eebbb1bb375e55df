/**
 * Git brings no installed packages into a worktree, and without them a test there fails whatever the model wrote. So
 * while one runs, the worktree is lent those of the checkout: folders of links, beside its own packages.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile, readlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { linkTo, makeFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isCanonical } from '../project-files/open-inside.ts';
import { readGitOutput } from './git.ts';
import type { IsolatedWorktree } from './isolated-worktree.ts';

/** As `node_modules/.gitignore`, it hides the folder from Git, and tells it from packages of the worktree's own. */
const MARK = '# Lent by Tarrowind while a test runs, and removed afterwards.\n*\n';
/** Ends the name of a folder beside the worktree. That is there from before a loan until after it, so a start finds it. */
const LOAN = '.lent';

/** By the worktree's root, how many tests run there. */
const running = new Map<string, number>();
const turns = new KeyedQueue();

/** What can't be lent is missing in the test, as it would be without a loan. */
export async function withLentPackages<Result>(
  { root, repository }: Pick<IsolatedWorktree, 'root' | 'repository'>,
  test: () => Promise<Result>,
): Promise<Result> {
  await turns.run(root, async () => {
    if (!running.has(root)) await lend(repository, root).catch(() => {});
    running.set(root, (running.get(root) ?? 0) + 1);
  });
  try {
    return await test();
  } finally {
    const others = (running.get(root) ?? 0) - 1;
    if (others > 0) running.set(root, others);
    else running.delete(root);
    await takeBackUnused(root).catch(() => {});
  }
}

/** For the start after a kill: clears all worktrees in a folder of what was lent to them. */
export async function takeBackPackages(worktrees: string): Promise<void> {
  const names = await readdir(worktrees).catch(() => []);
  for (const name of names.filter((one) => one.endsWith(LOAN))) {
    await takeBackUnused(join(worktrees, name.slice(0, -LOAN.length))).catch(() => {});
  }
}

function takeBackUnused(root: string): Promise<void> {
  return turns.run(root, async () => {
    if (!running.has(root)) await takeBack(root);
  });
}

/** The root, and each package that the repository itself holds. */
async function packageFolders(root: string): Promise<string[]> {
  const patterns = [':(glob)**/package.json', ':(exclude,glob)**/node_modules/**'];
  const files = await readGitOutput(root, ['ls-files', '-z', '--with-tree=HEAD', '--', ...patterns]);
  return ['.', ...files.split('\0').filter(Boolean).map(dirname)];
}

/** Puts each folder together beside the worktree, so that wherever we die, that has all of it or nothing. */
async function lend(repository: string, root: string): Promise<void> {
  await takeBack(root);
  await assertDriveAnswers(repository);
  await ensureFolder(root + LOAN);
  const copies = new Map((await packageFolders(root)).map((folder) => [join(repository, folder), join(root, folder)]));
  for (const [original, copy] of copies) {
    const [installed, place] = [join(original, 'node_modules'), join(copy, 'node_modules')];
    if (!(await linkStatus(installed)) || !(await isInPlace(copy)) || (await linkStatus(place))) continue;
    const folder = join(root + LOAN, randomUUID());
    const laying = linkPackages(installed, folder, copies).then(async () => {
      await writeFlushedFile(join(folder, '.gitignore'), MARK);
      await rename(folder, place);
    });
    // One that can't be read, such as a test's own fixture, keeps no other back.
    await laying.catch(() => {});
  }
}

/**
 * Links each package by itself, and one of the repository to its copy, which the model may have edited. Leaves out what
 * programs write to: caches, and lists of what is installed.
 */
async function linkPackages(from: string, to: string, copies: Map<string, string>): Promise<void> {
  await makeFolder(to);
  const isBin = basename(from) === '.bin';
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const { name } = entry;
    const [path, link] = [join(from, name), join(to, name)];
    if (name === '.bin' || (name.startsWith('@') && entry.isDirectory())) await linkPackages(path, link, copies);
    else if (isBin || !(entry.isFile() || name.startsWith('.'))) {
      const target = entry.isSymbolicLink() ? await readlink(path) : path;
      // A program's own link leads through that of its package.
      await linkTo(isBin ? target : (copies.get(resolve(from, target)) ?? path), link);
    }
  }
}

/** Out of the worktree first: a program that the test has left behind may still write there. */
async function takeBack(root: string): Promise<void> {
  if (!(await linkStatus(root + LOAN))) return;
  for (const folder of (await linkStatus(root)) ? await packageFolders(root) : []) {
    const place = join(root, folder, 'node_modules');
    const mark = (await isInPlace(place)) && (await readFile(join(place, '.gitignore'), 'utf8').catch(() => ''));
    if (mark === MARK) await rename(place, join(root + LOAN, randomUUID()));
  }
  await removeTree(root + LOAN).catch(() => {});
}

/** Whether it is there, and no link on the way leads out of the worktree. */
function isInPlace(path: string): Promise<boolean> {
  return isCanonical(path).catch(() => false);
}
