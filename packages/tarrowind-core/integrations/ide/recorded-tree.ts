import type { FileIdentity } from '../files/entry-identity.ts';
import type { ManifestFileEntry } from '../files/file-trees.ts';

/** A pinned folder, with the files that a journal says belong in it. Not all of them need be there. */
export interface RecordedTree {
  root: string;
  identity: FileIdentity;
  files: readonly ManifestFileEntry[];
}

/** Asked before a change, which it stops by failing. Usually: is the journal still the one that covers this work? */
export type Guard = () => Promise<void>;

/** Cursor loads a plugin's folder from the moment this file is in it. */
export const ACTIVATION_MANIFEST = '.cursor-plugin/plugin.json';

export function findManifest(files: readonly ManifestFileEntry[]): ManifestFileEntry | undefined {
  return files.find(({ relativePath }) => relativePath === ACTIVATION_MANIFEST);
}

/** A plugin's files in the order of their publication: all the others, then the manifest. */
export function splitManifest(files: readonly ManifestFileEntry[]) {
  const manifest = findManifest(files);
  if (!manifest) throw new Error('Cursor activation manifest descriptor is unavailable');
  return { payload: files.filter((entry) => entry !== manifest), manifest };
}

/**
 * The folders on the way to a file of a tree, the outermost first.
 *
 * @example foldersAbove('dist/cli/main.js') // ['dist', 'dist/cli']
 */
export function foldersAbove(relativePath: string): string[] {
  const names = relativePath.split('/');
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join('/'));
}
