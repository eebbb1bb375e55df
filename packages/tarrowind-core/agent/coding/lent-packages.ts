/**
 * Git brings no installed packages into a worktree, and without them a test there fails whatever the model wrote. So
 * while one runs, the worktree is lent those of the checkout: folders of links, beside its own packages.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile, readlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { copyFile, makeFolder, rename, symlink, write } from '@tarrowind/shared/files/disk.ts';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { fillNewFile, writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isCanonical } from '../project-files/open-inside.ts';
import { readGitOutput } from './git.ts';
import type { IsolatedWorktree } from './isolated-worktree.ts';

/** As `node_modules/.gitignore`, it hides the folder from Git, and tells it from packages of the worktree's own. */
const MARK = '# Lent by Tarrowind while a test runs, and removed afterwards.\n*\n';
/** Ends the name of a folder beside the worktree. That is there from before a loan until after it, so a start finds it. */
const LOAN = '.lent';
/**
 * These look for the project from where they really lie, as TypeORM does up to 0.3, by `app-root-path`. Linked, they would
 * lead a test to the checkout: to its code, its uploads, and the database that its settings name. So they are copied.
 */
const FINDS_PROJECT =
  /\/node_modules\/(\.prisma|@prisma\/client[^/]*|nestjs-prisma|app-root-path|rootpath|module-alias|(@nestjs\/)?typeorm)$/;
/** But not these parts, nearly all of their size. Other packages share them, and compare by their classes. */
const FINDS_NOTHING =
  /\/node_modules\/(@prisma\/client\/runtime|@nestjs\/typeorm\/dist\/(?!index|typeorm).+|typeorm\/(?!node_modules|(index\.m?js|globals\.js|connection(\/ConnectionOptionsReader\.js)?)$).+)$/;
const IS_PACKAGE = /\/node_modules\/(@[^/]+\/)?[^/@.][^/]*$/;
/** The project, and in an installer's store the folder that holds one package, and beside it what that needs. */
const IN_STORE = /^(.*?)\/node_modules\/\.[^/]+\/([^/]+)(?=\/node_modules\/)/;
/** In the script by which pnpm starts a program. */
const LEADS_TO_STORE = /exec .*\/node_modules\//;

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
  if ((await linkStatus(join(root, 'node_modules'))) && (await namesWorkspaces(root))) return;
  await assertDriveAnswers(repository);
  await ensureFolder(root + LOAN);
  const copies = new Map((await packageFolders(root)).map((folder) => [join(repository, folder), join(root, folder)]));
  // It grows on the way by folders of an installer's store.
  for (const [original, copy] of copies) {
    const [installed, place] = [join(original, 'node_modules'), join(copy, 'node_modules')];
    // Only where its project has been lent packages, too.
    if (copy.includes('/node_modules/')) {
      await makeFolder(copy).catch(() => {});
      // There pnpm has what packages need without naming it.
      await symlink(join(dirname(original), 'node_modules'), join(dirname(copy), 'node_modules')).catch(() => {});
    }
    if (!(await linkStatus(installed)) || !(await isInPlace(copy)) || (await linkStatus(place))) continue;
    const folder = join(root + LOAN, randomUUID());
    const laying = linkPackages(installed, folder, copies).then(async () => {
      await makeFolder(join(folder, LOAN));
      await writeFlushedFile(join(folder, '.gitignore'), MARK);
      await rename(folder, place);
    });
    // One that can't be read, such as a test's own fixture, keeps no other back.
    await laying.catch(() => {});
  }
}

/** Then what is installed at the root is meant for the packages further in, too, and older ones there would hide it. */
async function namesWorkspaces(root: string): Promise<boolean> {
  const textOf = (name: string) => readFile(join(root, name), 'utf8').catch(() => '');
  return (
    /"workspaces"\s*:/.test(await textOf('package.json')) || /^packages:/m.test(await textOf('pnpm-workspace.yaml'))
  );
}

/**
 * Links each package by itself, and one of the repository to its copy, which the model may have edited. Leaves out what
 * programs write to: caches, and lists of what is installed.
 */
async function linkPackages(from: string, to: string, copies: Map<string, string>): Promise<void> {
  await makeFolder(to);
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const { name } = entry;
    const [path, link] = [join(from, name), join(to, name)];
    const target = entry.isSymbolicLink() ? resolve(from, await readlink(path)) : '';
    const findsProject = FINDS_PROJECT.test(path);
    const copy = copies.get(target) ?? (findsProject && copyFromStore(target, copies));
    if (copy) await symlink(copy, link);
    // A copy would lack what lies beside it in a store that we don't know.
    else if (target && name === 'typeorm') await symlink(path, link);
    else if (findsProject || name === '.bin') await copyFolder(path, link);
    else if (name.startsWith('@') && entry.isDirectory()) await linkPackages(path, link, copies);
    else if (!(entry.isFile() || name.startsWith('.'))) await symlink(path, link);
  }
}

/**
 * Where such a package's copy will lie, for its folder of the store is now lent, too: as deep in the worktree, since Prisma
 * notes the way from there to the project, but not by the store's name, or pnpm would change the checkout's packages.
 */
function copyFromStore(path: string, copies: Map<string, string>): string | undefined {
  const [folder, project = '', name] = IN_STORE.exec(path) ?? [];
  if (!folder || !copies.has(project)) return undefined;
  const copy = `${copies.get(project)}/node_modules/${LOAN}/${name}`;
  copies.set(folder, copy);
  return copy + path.slice(folder.length);
}

/** Of packages inside it makes folders of links: through a link in their place, npm would empty those of the checkout. */
async function copyFolder(from: string, to: string): Promise<void> {
  await makeFolder(to);
  const isInside = IS_PACKAGE.test(from) && !FINDS_PROJECT.test(from);
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [path, copy] = [join(from, entry.name), join(to, entry.name)];
    if (FINDS_NOTHING.test(path) || (isInside && entry.name !== 'node_modules')) await symlink(path, copy);
    // A program's leads through that of its package.
    else if (entry.isSymbolicLink()) await symlink(await readlink(path), copy);
    else if (entry.isDirectory()) await copyFolder(path, copy);
    // The store is not lent, so such a script runs where it lies.
    else if (basename(from) === '.bin' && LEADS_TO_STORE.test(await readFile(path, 'utf8'))) {
      const script = `#!/bin/sh\nexec /bin/sh '${path.replaceAll("'", "'\\''")}' "$@"\n`;
      await fillNewFile(copy, 0o700, (file) => write(file, script));
    } else await copyFile(path, copy);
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
