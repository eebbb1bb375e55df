/** Finds, proves and deletes what a journal names. */
import { join } from 'node:path';
import { readDirectoryIdentity } from '../../../files/entry-identity.ts';
import { type ManifestFileEntry, verifyArchivedTree } from '../../../files/file-trees.ts';
import { resolveAntigravityLegacyPath } from '../../../files/home-paths.ts';
import { removeProvenTree } from '../../proven-removal.ts';

interface Place {
  path: string;
  isTaken: boolean;
}

/** Fails if a link lies on the way. */
export async function locate(realHome: string, relativeHome: string): Promise<Place> {
  const status = await resolveAntigravityLegacyPath(realHome, relativeHome);
  return { path: join(realHome, relativeHome), isTaken: status !== null };
}

/** The very same bytes prove a plugin's owner and version as well. */
export async function assertRecordedTree(root: string, files: ManifestFileEntry[], label: string): Promise<void> {
  await readDirectoryIdentity(root, label);
  await verifyArchivedTree(root, files, label);
}

/** Takes any part of the recorded files, since an earlier removal may have been cut short, and nothing else. */
export async function removeRecordedTree(root: string, files: ManifestFileEntry[], label: string): Promise<void> {
  const identity = await readDirectoryIdentity(root, label);
  await removeProvenTree({ root, identity, files }, undefined, { label, mayHoldEmptyFolders: true });
}
