/** What a checkout's own files tell of it. Git is not started: a repository's settings could make it run programs. */
import type { BigIntStats } from 'node:fs';
import { join, resolve } from 'node:path';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { isEmptyGit } from '@tarrowind/shared/workspace/git-identity.ts';

const MAX_GIT_METADATA_FILE_BYTES = 1_048_576;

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
  if (!gitFolder) return { remote: null, sha: null, branch: null };
  const commonFolder = await commonFolderOf(gitFolder);

  const head = await readTrimmed(gitFolder, 'HEAD');
  const named = /^ref:\s*refs\/heads\/([\w./-]+)$/.exec(head)?.[1];
  const branch = named && !named.split('/').includes('..') ? named : null;
  const commit = branch ? await commitOf(commonFolder, `refs/heads/${branch}`) : head;
  return {
    remote: originOf(await readTrimmed(commonFolder, 'config')),
    sha: /^[0-9a-f]{40,64}$/i.test(commit) ? commit : null,
    branch,
  };
}

export interface Head {
  /** The name of the branch, or the commit. */
  text: string;
  /** Empty before the first one. */
  commit: string;
}

/** Of the checkout that a folder lies in. */
export async function readHead(folder: string): Promise<Head | undefined> {
  for (const level of foldersUpward(folder)) {
    const gitFolder = await findGitFolder(level);
    if (!gitFolder) continue;
    const text = await readTrimmed(gitFolder, 'HEAD');
    // No name of Git's holds two dots, which could lead out of its folder.
    const ref = /^ref:\s*(refs\/(?!.*\.\.).+)$/.exec(text)?.[1];
    return { text, commit: ref ? await commitOf(await commonFolderOf(gitFolder), ref) : text };
  }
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
