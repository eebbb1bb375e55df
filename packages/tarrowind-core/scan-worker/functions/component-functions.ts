/*
 * The files of one component are listed up to a limit, sorted by their time of change and turned
 * into entries until there are enough. Each file is taken as a route, a page, a hook or a source
 * of declared names, and the first that fits decides.
 */
import { componentDirectory } from '../discovery/component-folders.ts';
import type { FolderTree } from '../folders/folder-tree.ts';
import type { FunctionEntry, ScanComponent } from '../records.ts';
import type { CSharpFiles } from '../syntax-trees/csharp-file.ts';
import { extractDeclaredNames } from './declared-names.ts';
import { apiRouteName, COMPONENT_PAGE, exportedHttpMethods, pageName, ROUTE_FILE } from './next-routes.ts';
import { entryMaker, listSourceFiles } from './source-files.ts';

/**
 * Applied before the sorting, so "newest" means newest among the files listed.
 */
const LISTED_FILES = 480;
const MAX_ENTRIES = 120;
const NAMES_OF_A_FILE = 8;

/** What one component offers, from the files that were changed last. */
export async function collectComponentFunctions(
  tree: FolderTree,
  component: ScanComponent,
  foldersOfOthers: string[],
  csharp: CSharpFiles,
): Promise<FunctionEntry[]> {
  // A file whose status cannot be had gets the time 0 and goes to the end.
  const newestFirst = listSourceFiles(tree, componentDirectory(component), LISTED_FILES, foldersOfOthers)
    .map((path) => ({ path, changed: tree.status(path)?.mtimeMs ?? 0 }))
    .toArray()
    .sort((a, b) => b.changed - a.changed);
  const entries: FunctionEntry[] = [];
  for (const { path } of newestFirst) {
    const text = tree.read(path);
    if (text) entries.push(...(await entriesOfFile(path, text, component.slug, csharp)));
    // Checked after a whole file, so the list may overshoot: 118 entries and 8 more make 126,
    // which the final `slice` cuts to 120.
    if (entries.length >= MAX_ENTRIES) break;
  }
  return entries.slice(0, MAX_ENTRIES);
}

async function entriesOfFile(path: string, text: string, slug: string, csharp: CSharpFiles): Promise<FunctionEntry[]> {
  const entry = entryMaker(path, text, slug);
  if (ROUTE_FILE.test(path)) {
    const methods = exportedHttpMethods(text);
    // A route file that exports GET and POST gives two entries, and each carries both methods.
    return methods.map((method) => entry('api_route', `${method} ${apiRouteName(path)}`, methods));
  }
  if (COMPONENT_PAGE.test(path)) return [entry('page', pageName(path), ['default'])];
  // Matches only lower-case names with hyphens, directly in a `hooks` folder:
  // `web/hooks/use-cart.ts` gives "use-cart". Others, such as `useCart.ts`, go on to the declared
  // names.
  const hook = /\/hooks\/([a-z-]+)\.[tj]s$/.exec(path)?.[1];
  if (hook) return [entry('hook', hook, ['default'])];

  const names = path.endsWith('.cs')
    ? ((await csharp.get(path, text).catch(() => undefined))?.names ?? [])
    : extractDeclaredNames(text, path);
  // Only the first eight names become entries, but each entry is given the full list.
  return names.slice(0, NAMES_OF_A_FILE).map((name) => entry('function', name, names));
}
