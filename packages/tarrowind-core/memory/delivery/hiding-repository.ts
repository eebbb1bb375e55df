import { realpath } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { ageOf } from '@tarrowind/shared/age.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { statusOf } from './file-text.ts';
import { prefixesOf } from './git-exclude.ts';
import { checkoutsOf, type ExcludeLocation, findCheckout, gitFolderOf, isBare } from './git-queries.ts';
import { AGENTS_FILE } from './owned-files.ts';

/**
 * An editor still has the memories that have left its file, and may bring them back. Not for good: in a cloud folder they may
 * be those of another computer, which has the person's leave.
 */
const LOOKED_AFTER_MS = 60 * 60_000;

/** A repository in which Git ignores an AGENTS.md because of us, or did within the last hour. */
export interface HidingRepository {
  /** What all its checkouts share. */
  gitFolder: string;
  checkouts: string[];
  /** Git sees the AGENTS.md of a released one again, and is to see no memories there. */
  workspaces: (ExcludeLocation & { isReleased: boolean })[];
}

/** With the real path of the exclude file: where a link leads to a repository, its checkouts name that file differently. */
let releases: { file: string; prefix: string; at: number }[] = [];

export async function noteRelease({ file, prefix }: ExcludeLocation): Promise<void> {
  releases.push({ file: await realpathOrResolved(file), prefix, at: Date.now() });
}

/** From now on, memories there are meant to stay. */
export async function forgetRelease(exclude: ExcludeLocation): Promise<void> {
  const file = await realpathOrResolved(exclude.file);
  releases = releases.filter((release) => release.file !== file || release.prefix !== exclude.prefix);
}

/**
 * Whether that of a folder is one. It starts no Git, since all that the person has are looked at, and fails where the
 * folder is not there: its drive may be away.
 */
export async function findHidingRepository(folder: string): Promise<HidingRepository | undefined> {
  const checkout = await findCheckout(await realpath(folder));
  const gitFolder = checkout && (await gitFolderOf(checkout));
  if (!gitFolder) return undefined;
  const file = join(gitFolder, 'info', 'exclude');
  const ignored = await prefixesOf(file, AGENTS_FILE);
  const prefixes = [...new Set([...ignored, ...(await releasedPrefixes(file))])];
  if (prefixes.length === 0) return undefined;
  // The Git folder of a submodule does not tell where that is checked out.
  const checkouts = [...new Set([checkout, ...(await checkoutsOf(gitFolder))])];
  const workspaces = prefixes.map((prefix) => ({
    file,
    prefix,
    roots: checkouts.map((top) => resolve(top, prefix)),
    isReleased: !ignored.includes(prefix),
  }));
  return { gitFolder, checkouts, workspaces };
}

/** A worktree that isn't in its place may, or one that can't be read: it was moved by hand, or its drive is away. */
export async function mayHaveAgentsMd(
  { gitFolder, checkouts }: HidingRepository,
  { roots }: ExcludeLocation,
): Promise<boolean> {
  const look = (path: string) => statusOf(path).catch(() => null);
  for (const root of roots) if ((await look(join(root, AGENTS_FILE))) !== undefined) return true;
  for (const checkout of checkouts) if (!(await look(join(checkout, '.git')))) return true;
  // From its worktrees, nobody finds where a submodule is checked out. A bare clone is not.
  return basename(gitFolder) !== '.git' && !(await isBare(gitFolder));
}

async function releasedPrefixes(excludeFile: string): Promise<string[]> {
  releases = releases.filter(({ at }) => ageOf(at) < LOOKED_AFTER_MS);
  if (releases.length === 0) return [];
  const path = await realpathOrResolved(excludeFile);
  return releases.filter(({ file }) => file === path).map(({ prefix }) => prefix);
}
