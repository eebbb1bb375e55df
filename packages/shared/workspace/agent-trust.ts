/**
 * Whether the person has trusted a folder in a coding agent. In a terminal, Claude Code and Codex ask for that before they
 * start what a repository brings, such as hooks and tool servers. Started by a program, neither asks.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, sep } from 'node:path';
import { parseJsonWithRests } from '../async/json-with-rests.ts';
import { isSameOrInside } from '../files/paths.ts';
import { realpathOrResolved } from '../files/real-path.ts';
import { fieldsOf } from '../json.ts';
import { foldersUpward } from './folders-upward.ts';
import { bareCloneOf, type GitWorkspaceIdentity, resolveGitWorkspaceIdentity } from './git-identity.ts';

/** It also takes a folder on the way to the checkout; without Git, any folder above. */
export async function isTrustedInClaudeCode(folder: string): Promise<boolean> {
  const git = await resolveGitWorkspaceIdentity(folder);
  const above = foldersUpward(await realpathOrResolved(folder));
  const onTheWay = git.state === 'none' ? above : above.filter((one) => isSameOrInside(one, git.checkout_root));
  return hasTrustedAny([...onTheWay, ...(await notedForWorktree(git))], homedir());
}

/**
 * Only trust in the very folder counts or, in a worktree, in its repository. That in a folder above says nothing of what was
 * unpacked there later.
 */
export async function isItselfTrustedInClaudeCode(folder: string, home: string): Promise<boolean> {
  const git = await resolveGitWorkspaceIdentity(folder);
  return hasTrustedAny([await realpathOrResolved(folder), ...(await notedForWorktree(git))], home);
}

/** What Claude Code notes for all worktrees of a repository: the main checkout, or a bare clone's own folder. */
async function notedForWorktree(git: GitWorkspaceIdentity): Promise<string[]> {
  if (git.state === 'worktree') return [git.repository_root];
  const clone = await bareCloneOf(git);
  if (!clone) return [];
  // Any other folder may have been trusted for itself, and what was unpacked in it could pose as its worktree.
  const isNamedByGit = clone.endsWith('.git') || basename(clone) === '.bare' || clone.split(sep).includes('.git');
  return [isNamedByGit ? clone : `worktrees:${clone}`];
}

async function hasTrustedAny(roots: string[], home: string): Promise<boolean> {
  const projects = fieldsOf((await claudeNotes(home)).projects);
  return roots.some((root) => fieldsOf(projects[root]).hasTrustDialogAccepted === true);
}

/** What Claude Code has noted of its person's answers, and of much else: it can be megabytes long. */
export async function claudeNotes(home: string): Promise<Record<string, unknown>> {
  const file = join(process.env.CLAUDE_CONFIG_DIR || home, '.claude.json');
  return fieldsOf(await readFile(file).then(parseJsonWithRests, () => undefined));
}

/** Where Codex notes its person's answers, too. */
export function codexSettingsFile(): string {
  return join(process.env.CODEX_HOME || join(homedir(), '.codex'), 'config.toml');
}

/**
 * Whether Codex has noted the person's answer, be it yes or no, and so goes by that. It notes the main checkout, and also
 * takes the very folder.
 */
export async function isDecidedInCodex(folder: string): Promise<boolean> {
  const { parse } = await import('smol-toml');
  // A file that is no TOML keeps Codex from starting.
  const settings = await readFile(codexSettingsFile(), 'utf8')
    .then(parse)
    .catch(() => undefined);
  const projects = fieldsOf(fieldsOf(settings).projects);
  const { repository_root } = await resolveGitWorkspaceIdentity(folder);
  const roots = [folder, await realpathOrResolved(folder), repository_root];
  return roots.some((root) => fieldsOf(projects[root]).trust_level !== undefined);
}
