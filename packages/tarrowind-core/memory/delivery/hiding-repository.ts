import { realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { prefixesOf } from './git-exclude.ts';
import { checkoutsOf, type ExcludeLocation, findCheckout, ownGitFolder, readPointer } from './git-queries.ts';
import { AGENTS_FILE } from './owned-files.ts';

/** A repository in which Git ignores an AGENTS.md because of us. */
export interface HidingRepository {
  /** What all its checkouts share. */
  gitFolder: string;
  checkouts: string[];
  /** One for each workspace. */
  hidden: ExcludeLocation[];
}

/**
 * Whether that of a folder is one. It starts no Git, since all that the person has are looked at, and fails where the
 * folder is not there: its drive may be away.
 */
export async function findHidingRepository(folder: string): Promise<HidingRepository | undefined> {
  const checkout = await findCheckout(await realpath(folder));
  if (!checkout) return undefined;
  const gitFolder = await gitFolderOf(checkout);
  const file = join(gitFolder, 'info', 'exclude');
  const prefixes = await prefixesOf(file, AGENTS_FILE);
  if (prefixes.length === 0) return undefined;
  // The Git folder of a submodule does not tell where that is checked out.
  const checkouts = [...new Set([checkout, ...(await checkoutsOf(gitFolder))])];
  const hidden = prefixes.map((prefix) => ({ file, prefix, roots: checkouts.map((top) => resolve(top, prefix)) }));
  return { gitFolder, checkouts, hidden };
}

async function gitFolderOf(checkout: string): Promise<string> {
  const own = await ownGitFolder(checkout);
  return resolve(own, await readPointer(join(own, 'commondir')));
}
