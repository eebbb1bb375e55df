import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { extensionOf, type FolderTree, nameOf } from '../folders/folder-tree.ts';
import { TEST_FOLDERS } from '../folders/ignored-names.ts';
import type { FunctionEntry } from '../records.ts';

const SOURCE_EXTENSIONS = new Set(['.ts', '.tsx', '.js', '.jsx', '.mts', '.cts', '.py', '.rs', '.go', '.cs']);

/** The first source files below a folder that are neither tests nor settings. */
export function listSourceFiles(
  tree: FolderTree,
  folder: string,
  cap: number,
  without: string[] = [],
): IteratorObject<string> {
  return tree
    .files(folder, { skip: TEST_FOLDERS, without })
    .filter((path) => SOURCE_EXTENSIONS.has(extensionOf(path)) && !/\.(test|spec|config)\./i.test(nameOf(path)))
    .take(cap);
}

/** Makes the entries of one file. */
export function entryMaker(path: string, text: string, slug: string | null) {
  // A copy, since a slice would keep the whole text in memory.
  const excerpt = Buffer.from(firstUnits(text, 500)).toString();
  return (kind: FunctionEntry['kind'], name: string, exports: string[], routePath?: string | null): FunctionEntry => ({
    name,
    file_path: path,
    kind,
    ...(routePath !== undefined && { route_path: routePath }),
    component_slug: slug,
    excerpt,
    exports,
  });
}
