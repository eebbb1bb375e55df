/**
 * What a repository brings to Claude Code or Codex, such as hooks and tool servers, starts only where the person has
 * trusted it in that agent. Elsewhere these arguments have a task begin without it.
 */
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { fieldsOf, parseAgentSettings, textsOf } from '@tarrowind/shared/json.ts';
import { isDecidedInCodex, isTrustedInClaudeCode } from '@tarrowind/shared/workspace/agent-trust.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { resolveGitWorkspaceIdentity } from '@tarrowind/shared/workspace/git-identity.ts';

const MAX_SETTINGS_BYTES = 1024 * 1024;

export async function claudeTrustArguments(cwd: string): Promise<string[]> {
  const { checkout_root, repository_root, state } = await resolveGitWorkspaceIdentity(cwd);
  const above = await withoutOwn([...new Set([...foldersUpward(await realpathOrResolved(cwd)), repository_root])]);
  const isLookedThrough = (folder: string) =>
    state === 'none' || folder === repository_root || isSameOrInside(folder, checkout_root);
  const folders = above.filter(isLookedThrough).map((folder) => join(folder, '.claude'));
  // Not only settings start programs: a command or skill may hold some, and a schedule gives the agent tasks.
  const found = await Promise.all([
    ...folders.map(holdsAny),
    ...above.map((folder) => linkStatus(join(folder, '.mcp.json'))),
  ]);
  if (!found.some(Boolean) || (await isTrustedInClaudeCode(cwd))) return [];

  const settings = folders.flatMap((folder) =>
    ['settings.json', 'settings.local.json'].map((name) => join(folder, name)),
  );
  const permissions = await Promise.all(settings.map(permissionsIn));
  // What these forbid is no program, and may be what keeps the agent from a file of secrets.
  const rules = (kind: 'deny' | 'ask') => permissions.flatMap((found) => textsOf(found[kind])).map(fromFolder);
  const ours = {
    // With it, `CLAUDE.md` is read from the folder that `--add-dir` names.
    env: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' },
    permissions: { deny: rules('deny'), ask: rules('ask') },
  };
  return ['--setting-sources', 'user', '--add-dir', cwd, '--settings', JSON.stringify(ours)];
}

export async function codexTrustArguments(cwd: string): Promise<string[]> {
  if (await isDecidedInCodex(cwd)) return [];
  const { checkout_root } = await resolveGitWorkspaceIdentity(cwd);
  const above = await withoutOwn(foldersUpward(await realpathOrResolved(cwd)));
  const folders = above.filter((folder) => isSameOrInside(folder, checkout_root));
  // Without an answer, Codex would note its own trust for good. Told that there is none, it also leaves out `AGENTS.md`.
  const found = await Promise.all(folders.map((folder) => holdsAny(join(folder, '.codex'))));
  const level = found.includes(true) ? 'untrusted' : 'trusted';
  return ['-c', `projects={${tomlString(cwd)}={trust_level="${level}"}}`];
}

/** What lies in the home folder itself, or above it, was not brought by a repository. */
async function withoutOwn(folders: string[]): Promise<string[]> {
  const home = await realpathOrResolved(homedir());
  return folders.filter((folder) => !isSameOrInside(home, folder));
}

/** An empty folder is the guard that Codex puts up while it runs a command. One that we may not list can hold anything. */
function holdsAny(folder: string): Promise<boolean> {
  return readdir(folder).then(
    (names) => names.length > 0,
    (error) => errorCode(error) === 'EACCES',
  );
}

async function permissionsIn(file: string): Promise<Record<string, unknown>> {
  // A link may lead to anything, such as a device that never ends.
  const read = await readBoundedFileNoFollow(await realpathOrResolved(file), MAX_SETTINGS_BYTES);
  if (read.kind !== 'ok') return {};
  try {
    return fieldsOf(fieldsOf(parseAgentSettings(read.text)).permissions);
  } catch {
    return {};
  }
}

/** A path with one slash starts at the folder in the folder's own settings, but not in those of an argument. */
function fromFolder(rule: string): string {
  return rule.replace(/^(Read|Edit)\(\/(?!\/)/, '$1(./');
}

function tomlString(text: string): string {
  return JSON.stringify(text).replaceAll('\x7f', '\\u007f');
}
