/** A coding run never touches the user's checkout: it works in a linked worktree on a branch of its own. */
import { access, constants, realpath } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { askGit } from '@tarrowind/shared/workspace/ask-git.ts';
import { runBoundedProcess } from './bounded-process.ts';
import { askBareGit, isCommitId, SYSTEM_GIT } from './git.ts';

const CHECKOUT_TIMEOUT_MS = 30_000;
const BRANCH = /^codex\/vextal-[0-9a-f]{20}$/;
/** A `-c` could not switch off a filter or hook whose name is not UTF-8, or holds the "=" at which git ends the key. */
const PROGRAM_KEY = /^(filter\.[^\p{Cc} =\ufffd]+|hook\.[^\p{Cc}=\ufffd]+)\.\w+$/u;
/** The user may have committed the work, and Tarrowind has nothing to review it with. */
export const WHAT_HELPS = 'To have files edited again, start a new task.';
const NEEDS_REVIEW = `Previous coding folder needs review. ${WHAT_HELPS}`;

/** A folder that this process has made or verified. Its paths are canonical. */
export interface IsolatedWorktree {
  readonly root: string;
  readonly repository: string;
  readonly runId: string;
  readonly branch: string;
}

/** What is stored of a run's coding folder, for a later run of the same conversation. */
export interface CodingWorkspaceRecord {
  root: string;
  repository: string;
  branch: string;
  baseCommit: string;
}

export interface WorktreeOrder {
  runId: string;
  repository: string;
  parentDirectory: string;
  gitExecutable?: string;
  baseRef?: string;
}

const verified = new WeakSet<IsolatedWorktree>();

/** False for a record that was copied or read back from the disk. */
export function isIsolatedWorktree(worktree: IsolatedWorktree): boolean {
  return verified.has(worktree);
}

function marked(worktree: IsolatedWorktree): IsolatedWorktree {
  verified.add(Object.freeze(worktree));
  return worktree;
}

/** A linked worktree has a pointer file where a checkout has its `.git` folder. */
export async function hasWorktreePointer(root: string): Promise<boolean> {
  return (await linkStatus(join(root, '.git')))?.isFile() ?? false;
}

interface WorktreePlan {
  git: string;
  repository: string;
  commit: string;
  name: string;
  branch: string;
}

/**
 * Finds what would keep git from making the folder, and changes nothing. So the user is not asked for what cannot be, and
 * the model is told the real cause.
 */
export async function planWorktree(order: WorktreeOrder): Promise<WorktreePlan> {
  const { runId, parentDirectory, baseRef = 'HEAD' } = order;
  if (!runId.trim() || runId.length > 200) throw new Error('A run identifier is required.');
  const repository = await realpath(order.repository);
  if (!isAbsolute(parentDirectory)) throw new Error('The worktree parent must be an absolute local path.');
  const git = order.gitExecutable ?? (process.platform === 'win32' ? '' : SYSTEM_GIT);
  if (!isAbsolute(git)) throw new Error('Configure the exact Git executable on this computer.');

  const ask = async (...args: string[]) => {
    const { code, stdout } = await askBareGit(repository, args, git);
    return code === 0 ? stdout.trim() : undefined;
  };
  const top = await ask('rev-parse', '--show-toplevel');
  if (top === undefined && (await askGit(repository, ['rev-parse'], { program: git })).code === 0) {
    throw new Error(
      'This repository belongs to another user, and only your own safe.directory setting lets Git open it. Change its owner to let a model edit it.',
    );
  }
  if (!top || (await realpath(top)) !== repository) throw new Error('Use a Git repository root.');
  const commit = await ask('rev-parse', '--verify', '--end-of-options', `${baseRef}^{commit}`);
  if (!commit || !isCommitId(commit)) throw new Error('The requested starting commit could not be verified.');

  const name = `vextal-${sha256Hex(runId).slice(0, 20)}`;
  const branch = `codex/${name}`;
  if (await linkStatus(join(parentDirectory, name))) {
    throw new Error('This run already has a worktree; reconcile it before retrying creation.');
  }
  // Git cannot keep a branch beside others that begin with its name and a slash.
  for (const taken of ['codex', branch]) {
    if (await ask('rev-parse', '--verify', '--quiet', `refs/heads/${taken}`)) {
      throw new Error(
        `This repository has a branch named “${taken}”, which keeps Git from making one for this task. Rename that branch first.`,
      );
    }
  }
  const common = resolve(repository, (await ask('rev-parse', '--git-common-dir')) ?? '.git');
  await access(common, constants.W_OK).catch(() => {
    throw new Error('Git cannot make a folder for this task, because the repository is read-only for you.');
  });
  await settingsAgainstPrograms(git, repository);
  return { git, repository, commit, name, branch };
}

/** Runs none of the repository's own programs. What a failure leaves half made stays for the user to look at. */
export async function createIsolatedWorktree(order: WorktreeOrder): Promise<IsolatedWorktree> {
  const { git, repository, commit, name, branch } = await planWorktree(order);
  await ensureFolder(order.parentDirectory);
  const folder = join(await realpath(order.parentDirectory), name);
  // In two steps, since settings can be included for the new branch or folder alone and show only from inside it.
  await runWithoutPrograms(git, repository, ['worktree', 'add', '--no-checkout', '-b', branch, '--', folder, commit]);
  await runWithoutPrograms(git, folder, [
    '--git-dir=.git',
    '--work-tree=.',
    'reset',
    '--hard',
    '--no-recurse-submodules',
  ]);
  return marked({ root: await realpath(folder), repository, runId: order.runId, branch });
}

/** Nor does it fetch: the repository can name the program for that. A partial clone has all that is checked out. */
async function runWithoutPrograms(git: string, cwd: string, args: string[]): Promise<void> {
  const settings = (await settingsAgainstPrograms(git, cwd)).flatMap((setting) => ['-c', setting]);
  const env = { GIT_ALLOW_PROTOCOL: 'none' };
  const bounds = { cwd, timeoutMs: CHECKOUT_TIMEOUT_MS, maxOutputBytes: 65_536, env };
  const { exitCode, timedOut, stderr } = await runBoundedProcess(git, [...settings, ...args], bounds);
  if (exitCode !== 0 || timedOut) {
    const sentence = 'Worktree creation did not complete. Inspect existing worktrees before retrying.';
    throw new Error(sentence, { cause: stderr });
  }
}

/** Switches off hooks, the file system monitor and every checkout filter. */
async function settingsAgainstPrograms(git: string, cwd: string): Promise<string[]> {
  // Git's own "." would pass over a name that is not UTF-8.
  const question = ['config', '--name-only', '--get-regexp', String.raw`^(filter|hook)\.`];
  const { code, stdout } = await askBareGit(cwd, question, git);
  // 1 says that there is no such key.
  if (code !== 0 && code !== 1) throw new Error('Repository checkout configuration could not be verified.');
  const keys = stdout.split('\n').filter((key) => /\.(smudge|process|required|event)$/.test(key));
  if (!keys.every((key) => PROGRAM_KEY.test(key))) throw new Error('Repository checkout configuration needs review.');
  return [
    `core.hooksPath=${process.platform === 'win32' ? 'NUL' : '/dev/null'}`,
    'core.fsmonitor=false',
    // A power cut would else leave the new branch empty, which fails the person's own git.
    'core.fsync=reference',
    // From Git 2.54 on, settings name hooks as well, and an empty event takes back the hook's earlier ones.
    ...keys.map((key) => (key.endsWith('.required') ? `${key}=false` : `${key}=`)),
  ];
}

/** Passes a folder that is still on its branch at its commit, whatever uncommitted changes it holds. */
export async function revalidateWorktree(record: CodingWorkspaceRecord & { runId: string }): Promise<IsolatedWorktree> {
  const { runId, branch, baseCommit } = record;
  const [repository, root] = await Promise.all([realpath(record.repository), realpath(record.root)]).catch(() => []);
  if (
    !repository ||
    root === repository ||
    root !== record.root ||
    !runId ||
    !BRANCH.test(branch) ||
    !isCommitId(baseCommit)
  ) {
    throw new Error(NEEDS_REVIEW);
  }
  if (!(await hasWorktreePointer(root)))
    throw new Error(`Previous coding folder is not an isolated worktree. ${WHAT_HELPS}`);

  // Each start of a program stalls the event loop, and a lease asks all this every few seconds: one git, four answers.
  const ask = async (cwd: string, ...more: string[]) =>
    (await askBareGit(cwd, ['rev-parse', '--git-common-dir', ...more])).stdout.trim();
  const common = await ask(repository);
  const answers = await ask(root, '--show-toplevel', 'HEAD', '--symbolic-full-name', 'HEAD');
  const isDetached = answers.endsWith('\nHEAD');
  if (!common || !answers || isDetached) throw new Error(NEEDS_REVIEW);

  const lastThree = `\n${root}\n${baseCommit}\nrefs/heads/${branch}`;
  const isUnchanged =
    answers.endsWith(lastThree) &&
    (await realpath(resolve(root, answers.slice(0, -lastThree.length)))) ===
      (await realpath(resolve(repository, common)));
  if (!isUnchanged) throw new Error(`Previous coding folder changed; review it before continuing. ${WHAT_HELPS}`);
  return marked({ root, repository, runId, branch });
}
