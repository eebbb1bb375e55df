/** What a checkout's own files tell of it. Git is started only where it alone knows what is checked out. */
import type { BigIntStats } from 'node:fs';
import { join, resolve } from 'node:path';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { askGit } from '@tarrowind/shared/workspace/ask-git.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { isEmptyGit } from '@tarrowind/shared/workspace/git-identity.ts';

const MAX_GIT_METADATA_FILE_BYTES = 1_048_576;
/** What HEAD says, whatever is checked out, where Git keeps its refs in tables. */
const REFS_IN_TABLES = 'ref: refs/heads/.invalid';

export interface GitMetadata {
  remote: string | null;
  sha: string | null;
  branch: string | null;
}

export async function hasGitMetadata(folder: string): Promise<boolean> {
  const status = await statusOfGit(folder);
  return status !== undefined && (status.isDirectory() || status.isFile());
}

/** Never fails: what cannot be read is null. */
export async function readGitMetadata(root: string): Promise<GitMetadata> {
  const gitFolder = await findGitFolder(root);
  const { text, commit } = gitFolder ? await headOf(root, gitFolder) : UNKNOWN_HEAD;
  const branch = /^ref:\s*refs\/heads\/(?!.*\.\.)([\w./-]+)$/.exec(text)?.[1] ?? null;
  const sha = branch ? commit : text;
  return { remote: await readOrigin(root), sha: /^[0-9a-f]{40,64}$/i.test(sha) ? sha : null, branch };
}

/** Null also for what cannot be read. */
export async function readOrigin(root: string): Promise<string | null> {
  const gitFolder = await findGitFolder(root);
  return gitFolder ? originOf(await readTrimmed(await commonFolderOf(gitFolder), 'config')) : null;
}

export interface Head {
  /** The name of the branch, or the commit. */
  text: string;
  /** Empty before the first one. */
  commit: string;
}

/** That of a checkout of which only Git could tell, and does not. */
export const UNKNOWN_HEAD: Head = { text: '', commit: '' };

/** Of the checkout that a folder lies in. */
export async function readHead(folder: string): Promise<Head | undefined> {
  for (const level of foldersUpward(folder)) {
    const gitFolder = await findGitFolder(level);
    if (gitFolder) return headOf(level, gitFolder);
  }
}

async function headOf(checkout: string, gitFolder: string): Promise<Head> {
  const text = await readTrimmed(gitFolder, 'HEAD');
  if (text === REFS_IN_TABLES) return askForHead(checkout);
  // No name of Git's holds two dots, which could lead out of its folder.
  const ref = /^ref:\s*(refs\/(?!.*\.\.).+)$/.exec(text)?.[1];
  return { text, commit: ref ? await commitOf(await commonFolderOf(gitFolder), ref) : text };
}

async function askForHead(checkout: string): Promise<Head> {
  const { code, stdout } = await askGit(checkout, ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD']);
  if (code !== 0) return UNKNOWN_HEAD;
  const [commit = '', ref] = stdout.split('\n');
  return { text: ref === 'HEAD' ? commit : `ref: ${ref}`, commit };
}

async function findGitFolder(root: string): Promise<string | undefined> {
  if ((await statusOfGit(root))?.isDirectory()) return join(root, '.git');
  const named = /^gitdir:(.+)$/m.exec(await readTrimmed(root, '.git'))?.[1];
  return named && resolve(root, named.trim());
}

async function commonFolderOf(gitFolder: string): Promise<string> {
  return resolve(gitFolder, await readTrimmed(gitFolder, 'commondir'));
}

async function commitOf(commonFolder: string, ref: string): Promise<string> {
  const loose = await readTrimmed(commonFolder, ref);
  if (loose) return loose;
  const packed = (await readTrimmed(commonFolder, 'packed-refs')).split(/\r?\n/);
  return packed.find((line) => line.endsWith(` ${ref}`))?.split(' ')[0] ?? '';
}

function originOf(config: string): string | null {
  let remote: string | null = null;
  let inOrigin = false;
  for (const line of config.split('\n').map((raw) => raw.trim())) {
    if (line.startsWith('[')) inOrigin = /^\[remote\s+"origin"\]\s*(?:[#;].*)?$/.test(line);
    else if (inOrigin) remote = /^url\s*=\s*(.+)$/.exec(line)?.[1]?.replace(/^"(.*)"$/, '$1') ?? remote;
  }
  return remote;
}

async function statusOfGit(folder: string): Promise<BigIntStats | undefined> {
  const dotGit = join(folder, '.git');
  const status = await linkStatus(dotGit).catch(() => undefined);
  return status?.isDirectory() && (await isEmptyGit(dotGit)) ? undefined : status;
}

async function readTrimmed(folder: string, name: string): Promise<string> {
  const read = await readBoundedFileNoFollow(join(folder, name), MAX_GIT_METADATA_FILE_BYTES);
  return read.kind === 'ok' ? read.text.trim() : '';
}
