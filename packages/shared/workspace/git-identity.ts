import { readdir, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { assertDriveAnswers } from '../files/drive-answers.ts';
import { type GuardedRead, readBoundedFileNoFollow, verifiedRealDirectory } from '../files/guarded-read.ts';
import { linkStatus } from '../files/link-status.ts';
import { isSameOrInside } from '../files/paths.ts';
import { realpathOrResolved } from '../files/real-path.ts';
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

/** For memories, a repository that holds the home counts as none: with dotfiles, all folders there would share theirs. */
export async function resolveMemoryIdentity(folder: string, home: string): Promise<GitWorkspaceIdentity> {
  const git = await resolveGitWorkspaceIdentity(folder);
  const holdsHome = isSameOrInside(await realpathOrResolved(home), git.repository_root);
  return holdsHome ? at(await realpathOrResolved(folder), 'none') : git;
}

/**
 * Fails as where a file can't be read, unless the drives answer that tell whose a folder is: its own and, for a worktree,
 * also that of its repository.
 */
export async function assertCheckoutAnswers(folder: string): Promise<void> {
  await assertDriveAnswers(folder);
  for (const level of foldersUpward(resolve(folder))) {
    const pointer = await readBoundedFileNoFollow(join(level, '.git'));
    const gitDir = pathNamedIn(pointer, GITDIR_LINE, level);
    if (gitDir) await assertDriveAnswers(gitDir);
    if (pointer.kind !== 'missing') return;
  }
}

export function checkoutAnswers(folder: string): Promise<boolean> {
  return assertCheckoutAnswers(folder).then(
    () => true,
    () => false,
  );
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

  const gitDir = await gitDirNamedBy(dotGit);
  if (!gitDir) return at(root, 'unknown');
  // A submodule keeps its git directory elsewhere and has no such pointer; a worktree without one is broken.
  if (!(await linkStatus(join(gitDir, 'commondir')))) {
    return at(root, isShapedLikeWorktree(gitDir) ? 'unknown' : 'main');
  }
  const commonDir = await commonDirOf(gitDir, dotGit);
  if (!commonDir || basename(commonDir) !== '.git') return at(root, 'unknown');
  return { checkout_root: root, repository_root: dirname(commonDir), state: 'worktree' };
}

/**
 * The bare clone that a worktree belongs to. It is no main checkout, so the worktree's state is "unknown", but Claude Code
 * notes by it what holds for all of them.
 */
export async function bareCloneOf({ checkout_root, state }: GitWorkspaceIdentity): Promise<string | undefined> {
  if (state !== 'unknown') return undefined;
  const dotGit = join(checkout_root, '.git');
  const gitDir = await gitDirNamedBy(dotGit);
  const clone = gitDir && (await commonDirOf(gitDir, dotGit));
  if (!clone) return undefined;
  // What was unpacked in a folder that is none could pose as its worktree.
  const [head, checkout] = await Promise.all(['HEAD', '.git'].map((name) => linkStatus(join(clone, name))));
  return head && !checkout ? clone : undefined;
}

/** Whether a folder is itself a worktree, of a checkout or a bare clone; undefined when that cannot be verified. */
export async function isLinkedWorktree(folder: string): Promise<boolean | undefined> {
  const git = await resolveGitWorkspaceIdentity(folder);
  const inWorktree = git.state === 'worktree' || (await bareCloneOf(git)) !== undefined;
  if (!inWorktree && git.state === 'unknown') return undefined;
  return inWorktree && git.checkout_root === folder;
}

async function gitDirNamedBy(dotGit: string): Promise<string | undefined> {
  return directoryNamedIn(await readBoundedFileNoFollow(dotGit), GITDIR_LINE, dirname(dotGit));
}

async function commonDirOf(gitDir: string, dotGit: string): Promise<string | undefined> {
  const pointer = await readBoundedFileNoFollow(join(gitDir, 'commondir'));
  const commonDir = await directoryNamedIn(pointer, PATH_LINE, gitDir);
  const isOwner = commonDir && (await ownsWorktree(commonDir, gitDir)) && (await pointsBack(gitDir, dotGit));
  return isOwner ? commonDir : undefined;
}

function isShapedLikeWorktree(gitDir: string): boolean {
  const parent = dirname(gitDir);
  return basename(parent) === 'worktrees' && basename(dirname(parent)) === '.git';
}

async function ownsWorktree(commonDir: string, gitDir: string): Promise<boolean> {
  const worktrees = join(commonDir, 'worktrees');
  if (gitDir === worktrees || !isSameOrInside(gitDir, worktrees)) return false;
  return (await verifiedRealDirectory(commonDir)) === commonDir;
}

/** Anyone can write a `.git` file that names another's repository; only the repository can name the worktree. */
async function pointsBack(gitDir: string, dotGit: string): Promise<boolean> {
  const named = pathNamedIn(await readBoundedFileNoFollow(join(gitDir, 'gitdir')), PATH_LINE, gitDir);
  return named !== undefined && (await realpathOrResolved(named)) === (await realpathOrResolved(dotGit));
}

async function directoryNamedIn(pointer: GuardedRead, line: RegExp, base: string): Promise<string | undefined> {
  const path = pathNamedIn(pointer, line, base);
  return path && verifiedRealDirectory(path);
}

function pathNamedIn(pointer: GuardedRead, line: RegExp, base: string): string | undefined {
  const path = pointer.kind === 'ok' ? line.exec(pointer.text)?.[1] : undefined;
  return path && resolve(base, path);
}
