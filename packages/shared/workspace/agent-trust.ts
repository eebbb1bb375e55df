/**
 * Whether the person has trusted a folder in a coding agent. In a terminal, Claude Code and Codex ask for that before they
 * start what a repository brings, such as hooks and tool servers. Started by a program, neither asks.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseJsonWithRests } from '../async/json-with-rests.ts';
import { isSameOrInside } from '../files/paths.ts';
import { realpathOrResolved } from '../files/real-path.ts';
import { fieldsOf } from '../json.ts';
import { foldersUpward } from './folders-upward.ts';
import { resolveGitWorkspaceIdentity } from './git-identity.ts';

/** It notes the main checkout, and also takes a folder on the way there; without Git, any folder above. */
export async function isTrustedInClaudeCode(folder: string): Promise<boolean> {
  const { checkout_root, repository_root, state } = await resolveGitWorkspaceIdentity(folder);
  const above = foldersUpward(await realpathOrResolved(folder));
  const onTheWay = state === 'none' ? above : above.filter((one) => isSameOrInside(one, checkout_root));
  return hasTrustedAny([...onTheWay, repository_root], homedir());
}

/**
 * Only trust in the very folder counts or, in a worktree, in its main checkout. That in a folder above says nothing of what
 * was unpacked there later.
 */
export async function isItselfTrustedInClaudeCode(folder: string, home: string): Promise<boolean> {
  const { repository_root, state } = await resolveGitWorkspaceIdentity(folder);
  const root = await realpathOrResolved(folder);
  return hasTrustedAny(state === 'worktree' ? [root, repository_root] : [root], home);
}

async function hasTrustedAny(roots: string[], home: string): Promise<boolean> {
  // It can be megabytes long.
  const notes = await readFile(join(process.env.CLAUDE_CONFIG_DIR || home, '.claude.json')).then(
    parseJsonWithRests,
    () => undefined,
  );
  const projects = fieldsOf(fieldsOf(notes).projects);
  return roots.some((root) => fieldsOf(projects[root]).hasTrustDialogAccepted === true);
}

/**
 * Whether Codex has noted the person's answer, be it yes or no, and so goes by that. It notes the main checkout, and also
 * takes the very folder.
 */
export async function isDecidedInCodex(folder: string): Promise<boolean> {
  const { parse } = await import('smol-toml');
  const file = join(process.env.CODEX_HOME || join(homedir(), '.codex'), 'config.toml');
  // A file that is no TOML keeps Codex from starting.
  const settings = await readFile(file, 'utf8')
    .then(parse)
    .catch(() => undefined);
  const projects = fieldsOf(fieldsOf(settings).projects);
  const { repository_root } = await resolveGitWorkspaceIdentity(folder);
  const roots = [folder, await realpathOrResolved(folder), repository_root];
  return roots.some((root) => fieldsOf(projects[root]).trust_level !== undefined);
}
