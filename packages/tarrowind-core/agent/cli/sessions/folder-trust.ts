/**
 * What a repository brings to Claude Code or Codex, such as hooks and tool servers, starts only where the person has
 * trusted it in that agent. Elsewhere a task begins without it.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { fieldsOf, parseAgentSettings, textsOf } from '@tarrowind/shared/json.ts';
import { isDecidedInCodex, isTrustedInClaudeCode } from '@tarrowind/shared/workspace/agent-trust.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { type GitWorkspaceIdentity, resolveGitWorkspaceIdentity } from '@tarrowind/shared/workspace/git-identity.ts';

const MAX_SETTINGS_BYTES = 1024 * 1024;
const NOTES = ['CLAUDE.md', '.claude/CLAUDE.md', 'CLAUDE.local.md', 'AGENTS.md', '.claude/AGENTS.md'];
const isAgentsFile = (path: string) => basename(path) === 'AGENTS.md';

export interface FolderTrust {
  args: string[];
  /** Sentences for the agent. */
  instructions: string[];
}

const NOTHING_TO_ADD: FolderTrust = { args: [], instructions: [] };

/** Whatever the folder holds now: Claude Code also starts what comes later, such as with the checkout of a branch. */
export async function claudeTrust(cwd: string): Promise<FolderTrust> {
  // What lies in the home folder itself is the person's own, and Claude Code never keeps their yes to it.
  const folder = await realpathOrResolved(cwd);
  const isHome = folder === (await realpathOrResolved(homedir()));
  if (isHome || (await isTrustedInClaudeCode(cwd))) return NOTHING_TO_ADD;

  // A worktree also has the settings of its main checkout.
  const git = await resolveGitWorkspaceIdentity(cwd);
  const folders = new Set([...(await broughtFolders(cwd)), git.repository_root]);
  const settings = [...folders].flatMap((folder) =>
    ['settings.json', 'settings.local.json'].map((name) => join(folder, '.claude', name)),
  );
  const permissions = await Promise.all(settings.map(permissionsIn));
  // What these forbid is no program, and may be what keeps the agent from a file of secrets.
  const rules = (kind: 'deny' | 'ask') => permissions.flatMap((found) => textsOf(found[kind])).map(fromFolder);
  const notes = await notesUpward(folder, git);
  const readable = await readableNotes(folder, notes);
  const above = readable.filter((file) => !isSameOrInside(file, folder));
  const ours = {
    // With it, `CLAUDE.md` is read from the folder that `--add-dir` names.
    env: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' },
    permissions: { deny: rules('deny'), ask: rules('ask'), allow: above.map((file) => `Read(/${file})`) },
  };
  // One other note, however far above, and Claude Code reads no `AGENTS.md` at all.
  const readsAgentsFiles = notes.every(isAgentsFile);
  const unread = readsAgentsFiles ? readable : above.filter((file) => !isAgentsFile(file));
  const named = unread.map((file) => `${JSON.stringify(file)}, `).join('');
  const below = `the CLAUDE.md files of the folders below${readsAgentsFiles ? ' (AGENTS.md where there is none)' : ''}`;
  return {
    args: ['--setting-sources', 'user', '--add-dir', cwd, '--settings', JSON.stringify(ours)],
    instructions: [noticeOf('Claude Code', `${named}CLAUDE.local.md and ${below}`)],
  };
}

/** Codex starts only what is there when it starts itself. */
export async function codexTrust(cwd: string): Promise<FolderTrust> {
  if (await isDecidedInCodex(cwd)) return NOTHING_TO_ADD;
  const found = await Promise.all((await broughtFolders(cwd)).map((folder) => holdsAny(join(folder, '.codex'))));
  // Without an answer, Codex would note its own trust for good. Told that there is none, it also leaves out `AGENTS.md`.
  const isUntrusted = found.includes(true);
  const level = isUntrusted ? 'untrusted' : 'trusted';
  return {
    args: ['-c', `projects={${tomlString(cwd)}={trust_level="${level}"}}`],
    instructions: isUntrusted ? [noticeOf('Codex', 'the AGENTS.md files')] : [],
  };
}

/** What is only text the agent can read by itself. The rest waits for its person. */
function noticeOf(agent: string, files: string): string {
  return `Where you work, read ${files} yourself, and when the task needs the project’s hooks, tool servers, commands or skills, say that starting ${agent} in this folder once, in a terminal, brings them.`;
}

/** The checkout's, on the way to this one. What lies in the home folder itself, or above it, no repository has brought. */
async function broughtFolders(cwd: string): Promise<string[]> {
  const { checkout_root } = await resolveGitWorkspaceIdentity(cwd);
  const home = await realpathOrResolved(homedir());
  const above = foldersUpward(await realpathOrResolved(cwd));
  return above.filter((folder) => isSameOrInside(folder, checkout_root) && !isSameOrInside(home, folder));
}

/** The notes that Claude Code itself would find, from the folder up to the disk's root. */
async function notesUpward(start: string, git: GitWorkspaceIdentity): Promise<string[]> {
  // The person's own, which Claude Code always reads.
  const ofPerson = join(await realpathOrResolved(homedir()), '.claude/CLAUDE.md');
  const notes = foldersUpward(start).flatMap((folder) => {
    // What its main checkout has committed, a worktree inside it has itself.
    const isOfMain = isSameOrInside(folder, git.repository_root) && !isSameOrInside(folder, git.checkout_root);
    return (isOfMain ? ['CLAUDE.local.md'] : NOTES).map((name) => join(folder, name));
  });
  // A link may lead to a drive that is away.
  const statusOf = (note: string) => assertDriveAnswers(note).then(() => stat(note));
  const found = await Promise.all(notes.map((note) => statusOf(note).catch(() => undefined)));
  return notes.filter((note, index) => note !== ofPerson && found[index]?.isFile());
}

/** Many a `CLAUDE.md` is a link to `AGENTS.md`. One that leads elsewhere could have any file read. */
async function readableNotes(folder: string, notes: string[]): Promise<string[]> {
  const isOwn = (path: string) => isSameOrInside(path, folder);
  // In a rule, these characters would also stand for other folders.
  const plain = notes.filter((note) => isOwn(note) || !/[*?[\]\\]/.test(note));
  const targets = await Promise.all(plain.map(realpathOrResolved));
  // A disk that takes `Claude.md` for `CLAUDE.md`, too, tells its own spelling.
  const known = plain.map((note) => note.toLowerCase());
  const areReadable = targets.map((target) => isOwn(target) || known.includes(target.toLowerCase()));
  return plain.filter((_, index) => areReadable[index]);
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
