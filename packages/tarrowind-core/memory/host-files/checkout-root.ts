import { basename, dirname, join, resolve } from 'node:path';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { lookAt } from './file-access.ts';
import type { HostReader } from './host-reader.ts';

const POINTER_BYTES = 4096;

/**
 * The checkout that a folder lies in, or for a linked worktree the main one; null outside of Git. The agents name their
 * memory after this path as it is written, so no link is resolved.
 */
export async function findMainCheckoutRoot(folder: string, reader: HostReader): Promise<string | null> {
  for (const candidate of foldersUpward(resolve(folder))) {
    const dotGit = await lookAt(join(candidate, '.git')).catch(() => null);
    if (dotGit?.kind === 'dir') return candidate;
    if (dotGit?.kind === 'file') return (await ownerOfWorktree(candidate, reader)) ?? candidate;
  }
  return null;
}

async function ownerOfWorktree(checkout: string, reader: HostReader): Promise<string | null> {
  const read = async (path: string) => (await reader.readText(path, POINTER_BYTES, { countTowardBudget: false }))?.text;
  const named = (await read(join(checkout, '.git')))?.match(/^gitdir:(.+)$/m)?.[1]?.trim();
  if (!named) return null;
  const gitFolder = resolve(checkout, named);
  const common = await read(join(gitFolder, 'commondir'));
  if (common === undefined) return null;
  const commonFolder = resolve(gitFolder, common.trim());
  return basename(commonFolder) === '.git' ? dirname(commonFolder) : null;
}
