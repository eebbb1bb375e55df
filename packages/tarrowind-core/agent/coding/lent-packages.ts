/**
 * Git brings no installed packages into a worktree, and without them a test there fails whatever the model wrote. So
 * while one runs, the worktree is lent those of the checkout: folders of links, beside its own packages.
 */
import { readdir, readFile, readlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { linkTo, makeFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isCanonical } from '../project-files/open-inside.ts';
import { readGitOutput } from './git.ts';
import type { IsolatedWorktree } from './isolated-worktree.ts';

/** As `node_modules/.gitignore`, it hides the folder from Git, and tells what a kill has left from own packages. */
const MARK = '# Lent by Tarrowind while a test runs, and removed afterwards.\n*\n';

/** By the worktree's root, how many tests run there. */
const running = new Map<string, number>();
const turns = new KeyedQueue();

export async function withLentPackages<Result>(
  { root, repository }: Pick<IsolatedWorktree, 'root' | 'repository'>,
  test: () => Promise<Result>,
): Promise<Result> {
  await turns.run(root, async () => {
    if (!running.has(root)) await lend(repository, root);
    running.set(root, (running.get(root) ?? 0) + 1);
  });
  try {
    return await test();
  } finally {
    const others = (running.get(root) ?? 0) - 1;
    if (others > 0) running.set(root, others);
    else running.delete(root);
    await takeBackPackages(root);
  }
}

/** Also what a kill has left, before anybody works there again. Does nothing while a test needs them. */
export function takeBackPackages(root: string): Promise<void> {
  return turns.run(root, async () => {
    if (!running.has(root)) await takeBack(root, await packageFolders(root));
  });
}

/** Where a loan is put together and taken apart: wherever we die, the worktree has all of it or nothing. */
const workshopOf = (root: string) => `${root}.lent`;

/** The root, and each package that the repository itself holds. */
async function packageFolders(root: string): Promise<string[]> {
  const patterns = [':(glob)**/package.json', ':(exclude,glob)**/node_modules/**'];
  const files = await readGitOutput(root, ['ls-files', '-z', '--with-tree=HEAD', '--', ...patterns]);
  return ['.', ...files.split('\0').filter(Boolean).map(dirname)];
}

async function lend(repository: string, root: string): Promise<void> {
  const folders = await packageFolders(root);
  await takeBack(root, folders);
  await assertDriveAnswers(repository);
  const workshop = workshopOf(root);
  const copies = new Map(folders.map((folder) => [join(repository, folder), join(root, folder)]));
  for (const [original, copy] of copies) {
    const [installed, place] = [join(original, 'node_modules'), join(copy, 'node_modules')];
    if ((await isMissing(installed)) || !(await isInPlace(copy)) || (await linkStatus(place))) continue;
    await linkPackages(installed, workshop, copies);
    await writeFlushedFile(join(workshop, '.gitignore'), MARK);
    await rename(workshop, place);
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

async function takeBack(root: string, folders: string[]): Promise<void> {
  const workshop = workshopOf(root);
  await removeTree(workshop);
  for (const folder of folders) {
    const place = join(root, folder, 'node_modules');
    const mark = (await isInPlace(place)) && (await readFile(join(place, '.gitignore'), 'utf8').catch(() => ''));
    if (mark !== MARK) continue;
    await rename(place, workshop);
    await removeTree(workshop);
  }
}

/** Whether it is there, and no link on the way leads out of the worktree. */
function isInPlace(path: string): Promise<boolean> {
  return isCanonical(path).catch(() => false);
}
