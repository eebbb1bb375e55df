import { type FolderTree, pathIn } from '../folders/folder-tree.ts';
import { isIgnoredName, WITHOUT_COMPONENTS } from '../folders/ignored-names.ts';

const MAX_DEPTH = 8;

/** The folders below the root that hold a package's manifest, sorted. */
export function findComponentRoots(tree: FolderTree): string[] {
  return foldersBelow(tree, '', 1)
    .filter((folder) => tree.holdsManifest(folder))
    .toArray()
    .sort();
}

function* foldersBelow(tree: FolderTree, parent: string, depth: number): Generator<string, undefined> {
  if (depth > MAX_DEPTH) return;
  for (const [name, kind] of tree.entries(parent)) {
    if (kind !== 'folder' || isIgnoredName(name) || WITHOUT_COMPONENTS.has(name)) continue;
    // Deeper down, this is where .NET keeps what it has downloaded.
    if (name === 'packages' && depth > 1) continue;
    const folder = pathIn(parent, name);
    if (tree.isNestedRepository(folder)) continue;
    yield folder;
    yield* foldersBelow(tree, folder, depth + 1);
  }
}
