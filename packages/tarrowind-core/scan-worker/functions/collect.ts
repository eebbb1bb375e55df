/** What a repository offers: its routes, pages, hooks, functions and migrations. */
import { componentForPath, foldersOfOthers } from '../discovery/component-folders.ts';
import { type FolderTree, pathIn } from '../folders/folder-tree.ts';
import { TEST_FOLDERS } from '../folders/ignored-names.ts';
import type { FunctionEntry, ScanComponent } from '../records.ts';
import { ControllerRoutes, type CSharpClass } from '../syntax-trees/controller-routes.ts';
import type { CSharpFiles } from '../syntax-trees/csharp-file.ts';
import { collectComponentFunctions } from './component-functions.ts';
import { ANY_PAGE, pageName } from './next-routes.ts';
import { entryMaker, listSourceFiles } from './source-files.ts';

/**
 * Counts source files of all languages, as the filter for C# comes after it.
 */
const FILES_SEARCHED_FOR_ROUTES = 6000;
/**
 * Counts only files that show a sign of routes, so the others do not use it up.
 */
const FILES_PARSED_FOR_ROUTES = 2000;
/** A controller's base class often has no attribute, and is at times only known by its own base. */
const SIGN_OF_ROUTES =
  /\[ApiController\]|\[Route\(|\[Http(?:Get|Post|Put|Delete|Patch|Head|Options)\b|\bclass\s[^{;]{0,400}Controller/;

/**
 * The components go first because `collectOtherPages` needs their entries to know which pages are
 * listed already.
 */
export async function collectFunctions(
  tree: FolderTree,
  components: readonly ScanComponent[],
  csharp: CSharpFiles,
): Promise<FunctionEntry[]> {
  const entries: FunctionEntry[] = [];
  for (const component of components) {
    entries.push(...(await collectComponentFunctions(tree, component, foldersOfOthers(component, components), csharp)));
  }
  return entries.concat(
    collectMigrations(tree),
    await collectCSharpApiRoutes(tree, components, csharp),
    collectOtherPages(tree, components, entries),
  );
}

function collectMigrations(tree: FolderTree): FunctionEntry[] {
  const folder = 'supabase/migrations';
  // Sorted by name, so that the result does not depend on the order in which the folder is listed.
  // A missing folder has no entries and gives no migrations.
  return [...tree.entries(folder).keys()].sort().flatMap((name) => {
    const path = pathIn(folder, name);
    // Another extension, an unreadable file and an empty one all end up falsy and give no entry.
    const text = name.endsWith('.sql') && tree.read(path);
    return text ? entryMaker(path, text, null)('migration', name.slice(0, -'.sql'.length), []) : [];
  });
}

async function collectCSharpApiRoutes(
  tree: FolderTree,
  components: readonly ScanComponent[],
  csharp: CSharpFiles,
): Promise<FunctionEntry[]> {
  // The chain is lazy: each file is read and tested only when the loop below asks for it, and
  // reading stops once enough files have matched. Only their texts go to the parser.
  const files = listSourceFiles(tree, '', FILES_SEARCHED_FOR_ROUTES)
    .filter((path) => path.endsWith('.cs'))
    .map((path) => ({ path, text: tree.read(path) ?? '' }))
    .filter(({ text }) => SIGN_OF_ROUTES.test(text))
    .take(FILES_PARSED_FOR_ROUTES);
  // Classes of all files are gathered before any route is worked out, since a controller's base
  // class may stand in another file. Each keeps the entry maker of its own file, so that its
  // routes are recorded under the right path and component.
  const found: { declared: CSharpClass; entry: ReturnType<typeof entryMaker> }[] = [];
  for (const { path, text } of files) {
    const entry = entryMaker(path, text, componentForPath(path, components));
    // A file that cannot be parsed adds no classes and does not end the scan.
    const file = await csharp.get(path, text).catch(() => undefined);
    for (const declared of file?.classes ?? []) found.push({ declared, entry });
  }
  const routes = new ControllerRoutes(found.map(({ declared }) => declared));
  return found.flatMap(({ declared, entry }) =>
    routes.of(declared).map(({ name, path }) => entry('api_route', name, [], path)),
  );
}

/** The pages that the rule for components misses, or that their limits cut off. */
function collectOtherPages(
  tree: FolderTree,
  components: readonly ScanComponent[],
  known: readonly FunctionEntry[],
): FunctionEntry[] {
  // Pages are told apart by their file, so one that a component has already given is not listed
  // twice.
  const listed = new Set(known.filter(({ kind }) => kind === 'page').map(({ file_path }) => file_path));
  const pages = tree.files('', { skip: TEST_FOLDERS }).filter((path) => ANY_PAGE.test(path) && !listed.has(path));
  return [...pages].flatMap((path) => {
    const text = tree.read(path);
    // A page outside all components is still looked up by its path; an empty or unreadable one is
    // left out.
    return text ? entryMaker(path, text, componentForPath(path, components))('page', pageName(path), ['default']) : [];
  });
}
