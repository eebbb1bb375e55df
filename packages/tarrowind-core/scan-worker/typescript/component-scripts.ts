/** Which scripts a component has, and which components are read together. */
import { liesIn } from '../discovery/component-folders.ts';
import { extensionOf, type FolderTree, pathIn } from '../folders/folder-tree.ts';

export const SCRIPT_EXTENSIONS = new Set(['.ts', '.tsx', '.mts', '.cts', '.js', '.jsx']);
export const MAX_FILES = 1200;
const FOLDERS_SEARCHED_FOR_TSCONFIG = 24;

export interface ComponentScripts {
  folder: string;
  /** Folders in it that belong to other components. */
  without: readonly string[];
  /** At most one more than may be read. */
  paths: readonly string[];
  tsconfig: string | undefined;
}

export function holds({ folder, without }: ComponentScripts, path: string): boolean {
  return liesIn(path, folder) && !without.some((other) => liesIn(path, other));
}

export function scriptsOf(tree: FolderTree, folder: string, without: readonly string[]): ComponentScripts {
  const paths = tree
    .files(folder, { without })
    .filter((path) => SCRIPT_EXTENSIONS.has(extensionOf(path)) && !path.endsWith('.d.ts'))
    .take(MAX_FILES + 1)
    .toArray();
  return { folder, without, paths, tsconfig: findTsconfig(tree, folder) };
}

function findTsconfig(tree: FolderTree, folder: string): string | undefined {
  const names = folder ? folder.split('/') : [];
  return Array.from({ length: names.length + 1 }, (_, up) => names.slice(0, names.length - up).join('/'))
    .slice(0, FOLDERS_SEARCHED_FOR_TSCONFIG)
    .map((above) => pathIn(above, 'tsconfig.json'))
    .find((path) => tree.isFile(path));
}

/** Those of the others that share a component's tsconfig, as many as there is room for beside it. */
export function neighbours(component: ComponentScripts, others: readonly ComponentScripts[]): ComponentScripts[] {
  const together = [component];
  let count = component.paths.length;
  for (const other of others) {
    if (!component.tsconfig || other.tsconfig !== component.tsconfig) continue;
    // A package within another is read with it anyway.
    const added = together.some((earlier) => holds(earlier, other.folder)) ? 0 : other.paths.length;
    if (count + added > MAX_FILES) continue;
    count += added;
    together.push(other);
  }
  return together.slice(1);
}
