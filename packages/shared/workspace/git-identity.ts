import { readdir, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { type GuardedRead, readBoundedFileNoFollow, verifiedRealDirectory } from '../files/guarded-read.ts';
import { linkStatus } from '../files/link-status.ts';
import { isSameOrInside } from '../files/paths.ts';
import { foldersUpward } from './folders-upward.ts';

const GITDIR_LINE = /^gitdir:[ \t]*([^\r\n]+)(?:\r?\n)?$/;
const PATH_LINE = /^([^\r\n]+)(?:\r?\n)?$/;

export interface GitWorkspaceIdentity {
  /** The real path of the folder that holds `.git`; without one, of the folder asked about. */
  checkout_root: string;
  /** For a worktree the main checkout that owns it, else the same as `checkout_root`. */
  repository_root: string;
  /** "none": in no checkout. "unknown": something could not be verified. */
  state: 'main' | 'worktree' | 'none' | 'unknown';
}

/** Finds the checkout that a folder lies in, without running git. Never fails. */
export async function resolveGitWorkspaceIdentity(folder: string): Promise<GitWorkspaceIdentity> {
  const start = await realpath(resolve(folder)).catch(() => undefined);
  if (!start) return at(resolve(folder), 'unknown');
  const status = await stat(start).catch(() => undefined);
  if (!status?.isDirectory()) return at(start, 'unknown');

  /** One with an empty `.git` counts only where none is found above it. */
  let guarded: GitWorkspaceIdentity | undefined;
  for (const candidate of foldersUpward(start)) {
    const identity = await identifyCheckout(candidate).catch(() => at(candidate, 'unknown'));
    if (identity && !(identity.state === 'main' && (await isEmptyGit(join(candidate, '.git'))))) return identity;
    guarded ??= identity;
    if (dirname(candidate) === candidate) return guarded ?? at(start, 'none');
  }
  return guarded ?? at(start, 'unknown');
}

/**
 * While Codex runs a command, it guards each folder that the command may write to by an empty `.git`. Git takes that for
 * no repository, and a prompt or a task at that moment must not lose its project.
 */
export async function isEmptyGit(dotGit: string): Promise<boolean> {
  return (await readdir(dotGit).catch(() => undefined))?.length === 0;
}

function at(root: string, state: GitWorkspaceIdentity['state']): GitWorkspaceIdentity {
  return { checkout_root: root, repository_root: root, state };
}

/** What the `.git` entry of this very folder makes it, or undefined when it has none. */
async function identifyCheckout(root: string): Promise<GitWorkspaceIdentity | undefined> {
  const dotGit = join(root, '.git');
  const entry = await linkStatus(dotGit);
  if (!entry) return undefined;
  if (entry.isDirectory()) return at(root, (await verifiedRealDirectory(dotGit)) ? 'main' : 'unknown');

  const gitDir = await directoryNamedIn(await readBoundedFileNoFollow(dotGit), GITDIR_LINE, root);
  if (!gitDir) return at(root, 'unknown');

  const commonPointer = await readBoundedFileNoFollow(join(gitDir, 'commondir'));
  // A submodule keeps its git directory elsewhere and has no such pointer; a worktree without one is broken.
  if (commonPointer.kind === 'missing') return at(root, isShapedLikeWorktree(gitDir) ? 'unknown' : 'main');

  const commonDir = await directoryNamedIn(commonPointer, PATH_LINE, gitDir);
  if (!commonDir || !(await ownsWorktree(commonDir, gitDir)) || !(await pointsBack(gitDir, dotGit))) {
    return at(root, 'unknown');
  }
  return { checkout_root: root, repository_root: dirname(commonDir), state: 'worktree' };
}

function isShapedLikeWorktree(gitDir: string): boolean {
  const parent = dirname(gitDir);
  return basename(parent) === 'worktrees' && basename(dirname(parent)) === '.git';
}

async function ownsWorktree(commonDir: string, gitDir: string): Promise<boolean> {
  const worktrees = join(commonDir, 'worktrees');
  if (basename(commonDir) !== '.git' || gitDir === worktrees || !isSameOrInside(gitDir, worktrees)) return false;
  return (await verifiedRealDirectory(commonDir)) === commonDir;
}

/** Anyone can write a `.git` file that names another's repository; only the repository can name the worktree. */
async function pointsBack(gitDir: string, dotGit: string): Promise<boolean> {
  const named = pathNamedIn(await readBoundedFileNoFollow(join(gitDir, 'gitdir')), PATH_LINE, gitDir);
  return named !== undefined && (await realpath(named)) === (await realpath(dotGit));
}

async function directoryNamedIn(pointer: GuardedRead, line: RegExp, base: string): Promise<string | undefined> {
  const path = pathNamedIn(pointer, line, base);
  return path && verifiedRealDirectory(path);
}

function pathNamedIn(pointer: GuardedRead, line: RegExp, base: string): string | undefined {
  const path = pointer.kind === 'ok' ? line.exec(pointer.text)?.[1] : undefined;
  return path && resolve(base, path);
}
