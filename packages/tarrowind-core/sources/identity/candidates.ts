/** From the folder that the person chose to the sources that linking it would make. */
import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { LocalSourceCandidate } from '@tarrowind/shared/app-records/local-sources.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { findWorkspaceBinding, workspaceBindingPath } from '@tarrowind/shared/workspace/binding.ts';
import { realFolder } from '@tarrowind/shared/workspace/chosen-folder.ts';
import { hasGitMetadata, readOrigin } from './git-metadata.ts';
import { normalizeGitRemote } from './git-remote.ts';

const DISCOVERY_ENTRY_LIMIT = 500;

export async function resolveLocalSourceRoot(chosen: string): Promise<string> {
  if (!isAbsolutePath(chosen)) throw new Failure(UNEXPLAINED, 'Local source must be an absolute directory path.');
  return realFolder(chosen, { what: 'Local source' });
}

/** The checkouts directly inside a folder that is none itself; else the folder. `root` is a real path. */
export async function discoverLocalSourceCandidates(
  root: string,
  installationId: string,
): Promise<LocalSourceCandidate[]> {
  const inside = (await hasGitMetadata(root)) ? [] : await checkoutsIn(root);
  const folders = inside.length > 0 ? inside : [root];
  return Promise.all(folders.map((folder) => describeLocalSourceCandidate(folder, installationId)));
}

async function checkoutsIn(root: string): Promise<string[]> {
  const folders = (await readdir(root, { withFileTypes: true }))
    .slice(0, DISCOVERY_ENTRY_LIMIT)
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(root, name));
  const isCheckout = await Promise.all(folders.map(hasGitMetadata));
  return folders.filter((_, index) => isCheckout[index]).sort();
}

async function describeLocalSourceCandidate(root: string, installationId: string): Promise<LocalSourceCandidate> {
  const isGit = await hasGitMetadata(root);
  const remote = isGit ? normalizeGitRemote(await readOrigin(root)) : null;
  const binding = (await findWorkspaceBinding(root))?.binding;
  return {
    clientKey: randomUUID(),
    root,
    displayName: basename(root) || 'Local source',
    sourceType: isGit ? 'git' : 'directory',
    provider: remote?.provider ?? (isGit ? 'unknown' : 'no-vcs'),
    remoteIdentity: remote?.identity ?? null,
    // Checkouts of one remote are one source on every computer; any other folder is one of its own.
    fingerprint: sha256Hex(remote?.identity ?? `local\0${installationId}\0${root}`),
    bindingFile: workspaceBindingPath(root),
    existingBinding: isUuid(binding?.project_id)
      ? { accountId: binding.account_id, projectId: binding.project_id }
      : null,
  };
}
