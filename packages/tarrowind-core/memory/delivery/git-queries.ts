/** What memory sync asks Git about a workspace. */
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { hasManagedSection, isOursAlone } from '@tarrowind/shared/memory-section/managed-section.ts';
import { askGit, type GitAnswer } from '@tarrowind/shared/workspace/ask-git.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { KeptValues } from '../host-files/kept-values.ts';
import { openRegularFile, type PathProbe, probeDeliveryPath, statusOf } from './file-text.ts';
import { exceptedPaths } from './git-exceptions.ts';
import { AGENTS_FILE } from './owned-files.ts';

/** The coarsest clock of a file system: what is younger can change again and keep its times. */
const SETTLED_MS = 2000;
const IS_BARE = /^\s*bare\s*=\s*true/im;

const answers = new KeptValues<GitAnswer>();

export interface AgentsMdTracking {
  enabled: boolean;
  promptUser: boolean;
  reason: 'agents_md_tracked' | 'agents_md_absent' | 'agents_md_untracked';
}

export interface ExcludeLocation {
  file: string;
  /** The root's place in the work tree, ending in "/"; empty at its top. */
  prefix: string;
  /** The root, and where it would lie in the repository's other worktrees: the same file counts in all. */
  roots: string[];
}

/** Whether others may have chosen what a file says, because Git shares it or a link in place of its folder. */
export async function mayBeTracked(file: string): Promise<boolean> {
  const folder = dirname(file);
  const isLinked = (await statusOf(folder))?.isSymbolicLink();
  return (isLinked && (await mayBeInIndex(folder))) || mayBeInIndex(file);
}

/** In doubt it may. */
async function mayBeInIndex(file: string): Promise<boolean> {
  return (await findInIndex(file)) !== '';
}

/** Whether Git has a file, or may just have brought it. Where Git fails, it has none. */
export async function isTracked(file: string): Promise<boolean> {
  return (await isIndexBehind(file)) || !!(await findInIndex(file));
}

/** What Git has of a file: null where it has none, and undefined in doubt. */
export async function textInIndex(file: string): Promise<string | null | undefined> {
  if (await isIndexBehind(file)) return undefined;
  const entry = await findInIndex(file);
  const [, blob] = /^\d+ (\w+)/.exec(entry ?? '') ?? [];
  if (!blob) return entry === '' ? null : undefined;
  return runGitQuery(dirname(file), ['cat-file', 'blob', blob]);
}

/** While Git checks a branch out, it has written files that it notes only at the end. */
async function isIndexBehind(file: string): Promise<boolean> {
  const checkout = await findCheckout(await realpathOrResolved(dirname(file)));
  return !!checkout && !!(await statusOf(join(await ownGitFolder(checkout), 'index.lock')).catch(() => undefined));
}

/** Empty where Git has none, and undefined in doubt. */
async function findInIndex(file: string): Promise<string | undefined> {
  const path = join(await realpathOrResolved(dirname(file)), basename(file));
  const checkout = await findCheckout(dirname(path));
  if (!checkout) return '';
  // Some file systems find a file under another spelling than the one that Git has.
  const pattern = `:(literal,icase)${posixRelative(checkout, path)}`;
  return runGitQuery(checkout, ['ls-files', '--stage', '--', pattern]);
}

/**
 * An AGENTS.md that Git tracks, or would with the next `git add .`, reaches the user's collaborators. So the index goes
 * there only once the user allows it. Git ignores one that is ours alone.
 */
export async function checkAgentsMdTracking(ferylRoot: string): Promise<AgentsMdTracking> {
  const exists = !!(await statusOf(join(ferylRoot, AGENTS_FILE)).catch(() => undefined));
  const exclude = await locateGitExclude(ferylRoot);
  const listed = await runGitQuery(ferylRoot, ['ls-files', '--', AGENTS_FILE]);
  if (listed ?? (await isPerhapsTheTeams(ferylRoot))) {
    return { enabled: false, promptUser: true, reason: 'agents_md_tracked' };
  }
  // An exclude file that is a link is left alone.
  const mayHide =
    exclude && (await isAgentsMdOurs(exclude.roots)) && (await probeDeliveryPath(exclude.file)).kind !== 'unusable';
  const isExcepted = exclude && (await exceptedPaths(exclude, [AGENTS_FILE])).length > 0;
  // Asked anew each time: what Git ignores stands in files anywhere. Before 2.26, its code may mean an exception.
  const isIgnored = async () =>
    /:\d+:[^!]/.test((await askGit(ferylRoot, ['check-ignore', '--verbose', AGENTS_FILE])).stdout);
  const isPublic = exclude !== null && (isExcepted || (!mayHide && (listed === undefined || !(await isIgnored()))));
  return { enabled: !isPublic, promptUser: isPublic, reason: exists ? 'agents_md_untracked' : 'agents_md_absent' };
}

/** For where Git fails. One with nothing but memories is taken for ours, which Git ignores, unless its index has it. */
async function isPerhapsTheTeams(root: string): Promise<boolean> {
  const found = await readAgentsMd(root);
  const isHidden = found?.kind === 'file' && hasManagedSection(found.text) && isOursAlone(found.text);
  // In a linked worktree ".git" is a file.
  const isInCheckout = async () => !!(await statusOf(join(root, '.git')).catch(() => undefined));
  if (found?.kind !== 'missing' && !isHidden && (await isInCheckout())) return true;
  return isNamedInIndex(join(root, AGENTS_FILE));
}

/** Reads the index without Git, unless that is packed or split, which few choose. */
export async function isNamedInIndex(file: string): Promise<boolean> {
  const folder = dirname(file);
  const checkout = (await findCheckout(await realpathOrResolved(folder))) ?? folder;
  const { prefix = '' } = (await locateGitExclude(folder)) ?? {};
  await using index = await openRegularFile(join(await ownGitFolder(checkout), 'index')).catch(() => undefined);
  const bytes = await index?.readFile();
  if (bytes?.[7] === 4 || bytes?.includes('link\0\0')) return mayBeInIndex(file);
  // A path stands there behind its length, or a zero that ends more flags.
  const path = Buffer.from(prefix + basename(file));
  return [path.length, 0].some((before) => bytes?.includes(Buffer.from([before, ...path, 0])));
}

/** Whether nobody but us has a line in it. What a person writes in one worktree is to come into the others. */
export async function isAgentsMdOurs(roots: string[]): Promise<boolean> {
  const found = await Promise.all(roots.map(readAgentsMd));
  return found.every((file) => !file || file.kind === 'missing' || (file.kind === 'file' && isOursAlone(file.text)));
}

/** Whether AGENTS.md has memories that are still to be kept out of Git. A colleague may have allowed them in theirs. */
export async function hasUncommittedMemories(root: string): Promise<boolean> {
  const found = await readAgentsMd(root);
  if (found?.kind !== 'file' || !hasManagedSection(found.text)) return false;
  return !hasManagedSection((await askGit(root, ['cat-file', 'blob', `HEAD:./${AGENTS_FILE}`])).stdout);
}

/** A checkout that cannot be read counts as one whose drive is away, and holds up no other. */
function readAgentsMd(root: string): Promise<PathProbe | undefined> {
  return probeDeliveryPath(join(root, AGENTS_FILE)).catch(() => undefined);
}

/**
 * Null outside a work tree, and where a path has a line break, which no pattern can hold. It starts no Git: where we find
 * none, an editor may still bring its own.
 */
export async function locateGitExclude(ferylRoot: string): Promise<ExcludeLocation | null> {
  const root = await realpathOrResolved(ferylRoot);
  const checkout = await findCheckout(root);
  const gitFolder = checkout && (await gitFolderOf(checkout));
  const top = gitFolder && (await workTreeOf(checkout));
  if (!top) return null;
  const onDisk = posixRelative(top, root);
  // On a Mac, Git composes the accents in a name, and the disk may not.
  const way = process.platform === 'darwin' ? onDisk.normalize() : onDisk;
  if (/^\.\.(\/|$)|\n/.test(way)) return null;
  const file = join(gitFolder, 'info', 'exclude');
  const prefix = way && `${way}/`;
  const others = await checkoutsOf(gitFolder);
  return { file, prefix, roots: [...new Set([root, ...others.map((other) => resolve(other, prefix))])] };
}

/** The main checkout of a repository, and the worktrees that are linked to it. */
export async function checkoutsOf(gitFolder: string): Promise<string[]> {
  const folder = join(gitFolder, 'worktrees');
  const linked = await readdir(folder).catch(() => []);
  const dotGits = await Promise.all(
    linked.map(async (name) => resolve(folder, name, await readPointer(join(folder, name, 'gitdir')))),
  );
  // That of a bare clone has no checkout beside it.
  return [gitFolder, ...dotGits].filter((path) => basename(path) === '.git').map((path) => dirname(path));
}

/** Whether all its checkouts are linked worktrees. */
export async function isBare(gitFolder: string): Promise<boolean> {
  return IS_BARE.test(await settingsIn(gitFolder));
}

/** Mostly the checkout itself, but its settings may name another folder, as for dotfiles. A bare clone has none. */
async function workTreeOf(checkout: string): Promise<string | undefined> {
  const own = await ownGitFolder(checkout);
  const settings = await settingsIn(own);
  if (IS_BARE.test(settings)) return undefined;
  const [, , named] = [...settings.matchAll(/^\s*worktree\s*=\s*("?)(.+?)\1\s*([#;].*)?$/gim)].at(-1) ?? [];
  return named ? realpathOrResolved(resolve(await realpathOrResolved(own), named.replace(/\\(.)/g, '$1'))) : checkout;
}

/**
 * Git's own, without those that other programs keep beside them. Git moves those of one checkout into the second file once
 * any has settings of its own.
 */
async function settingsIn(gitFolder: string): Promise<string> {
  const files = ['config', 'config.worktree'].map((name) => readBoundedFileNoFollow(join(gitFolder, name), 2 ** 20));
  const sections = (await Promise.all(files)).flatMap((read) => (read.kind === 'ok' ? read.text.split(/^\s*\[/m) : []));
  return sections.flatMap((section) => /^core\](.*)/is.exec(section)?.[1] ?? []).join('\n');
}

/** What all checkouts of a repository share. Undefined where that is gone, and fails while its drive is away. */
export async function gitFolderOf(checkout: string): Promise<string | undefined> {
  const own = await ownGitFolder(checkout);
  return (await statusOf(join(own, 'HEAD'))) && resolve(own, await readPointer(join(own, 'commondir')));
}

/** Where Git keeps the index of a checkout. Only a worktree or a submodule has a file in place of `.git`, or a link. */
async function ownGitFolder(checkout: string): Promise<string> {
  const dotGit = await realpathOrResolved(join(checkout, '.git'));
  const [, named = dotGit] = /^gitdir: (.+)/.exec(await readPointer(dotGit)) ?? [];
  return resolve(checkout, named);
}

/** What a file of Git's names. Empty without one. */
async function readPointer(path: string): Promise<string> {
  const read = await readBoundedFileNoFollow(path);
  return read.kind === 'ok' ? read.text.trimEnd() : '';
}

/**
 * Undefined where Git fails. Asks only once about a repository that stays as it is, so that a pass without news starts no
 * process.
 */
async function runGitQuery(folder: string, args: string[]): Promise<string | undefined> {
  const checkout = await findCheckout(await realpathOrResolved(folder));
  if (!checkout) return '';
  const stamp = await stampOfRepository(checkout);
  const question = JSON.stringify([stamp, folder, args]);
  const { code, stdout } = (stamp && answers.get(question)) || (await askGit(folder, args));
  // A Mac without Git has a program in its place that ends with 1, and may open a dialog each time.
  if (stamp && (code === 0 || code === 1)) answers.set(question, { code, stdout });
  return code === 0 ? stdout : undefined;
}

/** Git replaces its index and settings whole, which shows in their folder. */
async function stampOfRepository(checkout: string): Promise<string | undefined> {
  const folder = await ownGitFolder(checkout);
  const status = await statusOf(folder).catch(() => undefined);
  const isSettled = status && Date.now() - Number(status.ctimeMs) > SETTLED_MS;
  return isSettled && status.isDirectory() ? `${folder} ${status.ino} ${status.ctimeNs}` : undefined;
}

/**
 * The nearest folder above that holds `.git`. Starting a process holds up the whole app for some milliseconds, so Git is
 * asked only where it can know something.
 */
export async function findCheckout(realFolder: string): Promise<string | undefined> {
  for (const level of foldersUpward(realFolder)) {
    const dotGit = join(level, '.git');
    // Git passes over a folder without a repository, such as Codex makes. In a worktree it is a file.
    const hasHead = async () => (await readdir(dotGit).catch(() => ['HEAD'])).includes('HEAD');
    if ((await statusOf(dotGit).catch(() => true)) && (await hasHead())) return level;
  }
  return undefined;
}
