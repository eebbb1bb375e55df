import { realpath, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { MAX_FOLDERS } from './settings.ts';

/** A linked folder that the user switched on. */
export interface CandidateWorkspace {
  root: string;
  accountId: string;
  projectId: string;
  name: string;
}

/** The service knows a folder by this id and its name, never by its path. */
export interface AllowedWorkspace extends CandidateWorkspace {
  id: string;
  /** Its drive, or that of its repository, does not answer, so nothing can begin there. What runs goes on. */
  isSilent: boolean;
}

export function remoteWorkspaceId({ accountId, projectId, root }: Omit<CandidateWorkspace, 'name'>): string {
  return sha256Hex(JSON.stringify([accountId, projectId, root]));
}

/** Those of the account that are still the folder which the user chose: none that a link has replaced. */
export async function allowedWorkspaces(
  candidates: CandidateWorkspace[],
  accountId: string,
): Promise<AllowedWorkspace[]> {
  const own = candidates
    .slice(0, MAX_FOLDERS)
    .filter((candidate) => candidate.accountId === accountId && Uuid.safeParse(candidate.projectId).success);
  const found = await Promise.all(
    own.map(async (candidate) => {
      const isSilent = !(await checkoutAnswers(candidate.root));
      const isInPlace = isSilent || (await isRealFolder(candidate.root).catch(() => false));
      return isInPlace ? [{ ...candidate, id: remoteWorkspaceId(candidate), isSilent }] : [];
    }),
  );
  return found.flat();
}

async function isRealFolder(root: string): Promise<boolean> {
  return isAbsolute(root) && (await realpath(root)) === root && (await stat(root)).isDirectory();
}
