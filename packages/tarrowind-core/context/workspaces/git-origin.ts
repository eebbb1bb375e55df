/** Finds checkouts and their origin remotes by reading Git's files, without running git. */
import { lstat, readdir, stat } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { isEmptyGit } from '@tarrowind/shared/workspace/git-identity.ts';
import { normaliseGitRemote } from './git-remote.ts';

const MAX_METADATA_BYTES = 65_536;
const MAX_CHILDREN = 64;
const USUAL_MAX_DEPTH = 64;

const GITDIR_LINE = /^gitdir:(.+)$/m;
const SECTION_HEADER = /^\s*\[/;
const ORIGIN_HEADER = /^\s*\[remote\s+"origin"\]\s*(?:[#;].*)?$/;
const URL_LINE = /^\s*url\s*=(.*)$/;

/** The nearest folder at or above this one that holds `.git`; without one, the folder itself. */
export async function findGitRoot(folder: string): Promise<string> {
  const start = resolve(folder);
  for (const level of foldersUpward(start)) {
    const dotGit = join(level, '.git');
    // A link may lead to a silent drive.
    const entry = await lstat(dotGit).catch(() => undefined);
    if (entry && !(entry.isDirectory() && (await isEmptyGit(dotGit)))) return level;
  }
  return start;
}

/** The normalised origin of the repository that holds a folder. Fails where that lies on a silent drive. */
export async function readOriginRemote(folder: string): Promise<string | null> {
  for (let level = await withoutMissingDepths(resolve(folder)); ; level = dirname(level)) {
    const checkout = await readCheckout(level);
    if (checkout || dirname(level) === level) return checkout?.origin ?? null;
  }
}

/**
 * A folder's own origin or, when it has none, those of the repositories directly inside it, in listing order. Fails where any
 * of it lies on a silent drive: without its remote, the folder would seem to be another project's.
 */
export async function collectGitRemotes(folder: string): Promise<string[]> {
  await assertDriveAnswers(folder);
  const own = await readOriginRemote(folder);
  if (own) return [own];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const children = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
    .slice(0, MAX_CHILDREN);
  const folders = children.map(({ name }) => resolve(folder, name));
  await Promise.all(folders.map(assertDriveAnswers));
  const checkouts = await Promise.all(folders.map(readCheckout));
  return [...new Set(checkouts.flatMap((checkout) => checkout?.origin ?? []))];
}

/** A caller can name a folder thousands of levels deep. Where its levels cease to exist is found by halving. */
async function withoutMissingDepths(folder: string): Promise<string> {
  const names = folder.split(sep);
  const atDepth = (depth: number) => names.slice(0, depth).join(sep);
  let low = USUAL_MAX_DEPTH;
  let high = names.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (await stat(atDepth(middle)).catch(() => undefined)) low = middle;
    else high = middle - 1;
  }
  return atDepth(high);
}

/** Undefined when this very folder has no `.git`. */
async function readCheckout(root: string): Promise<{ origin: string | null } | undefined> {
  const dotGit = join(root, '.git');
  const entry = await lstat(dotGit).catch(() => undefined);
  if (!entry || (entry.isDirectory() && (await isEmptyGit(dotGit)))) return undefined;
  const gitDir = entry.isDirectory() ? dotGit : await followGitFile(dotGit);
  const config = gitDir && (await readConfig(gitDir));
  return { origin: config ? originIn(config) : null };
}

async function followGitFile(dotGit: string): Promise<string | undefined> {
  const pointer = await readBoundedFileNoFollow(dotGit, MAX_METADATA_BYTES);
  const path = pointer.kind === 'ok' ? GITDIR_LINE.exec(pointer.text)?.[1]?.trim() : undefined;
  const gitDir = path && resolve(dirname(dotGit), path);
  if (gitDir) await assertDriveAnswers(gitDir);
  return gitDir;
}

/** A worktree shares the configuration of the repository that its `commondir` names. */
async function readConfig(gitDir: string): Promise<string | undefined> {
  const common = await readBoundedFileNoFollow(join(gitDir, 'commondir'), MAX_METADATA_BYTES);
  if (common.kind === 'invalid') return undefined;
  const owner = common.kind === 'ok' ? resolve(gitDir, common.text.trim()) : gitDir;
  const config = await readBoundedFileNoFollow(join(owner, 'config'), MAX_METADATA_BYTES);
  return config.kind === 'ok' ? config.text : undefined;
}

function originIn(config: string): string | null {
  let inOrigin = false;
  for (const line of config.split(/\r?\n/)) {
    if (SECTION_HEADER.test(line)) inOrigin = ORIGIN_HEADER.test(line);
    const url = inOrigin ? URL_LINE.exec(line)?.[1] : undefined;
    if (url !== undefined) return normaliseGitRemote(url.trim().replace(/^"(.*)"$/, '$1'));
  }
  return null;
}
