import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import { liesIn } from '../discovery/component-folders.ts';
import { extensionOf, type FolderTree, pathIn } from '../folders/folder-tree.ts';
import { isExcludedPath } from '../folders/ignored-names.ts';
import type { Analysis, CodeFacts, ComponentAnalyzer } from '../records.ts';
import type { Compiler } from './project.ts';

export const SCRIPT_EXTENSIONS = new Set(['.ts', '.tsx', '.mts', '.cts', '.js', '.jsx']);
const MAX_FILES = 1200;
const MAX_BUILD_MS = 25_000;
const FOLDERS_SEARCHED_FOR_TSCONFIG = 24;

/** Follows imports and calls with the compiler's own symbols. The compiler starts only when there is a script. */
export function typeScriptAnalyzer(tree: FolderTree): ComponentAnalyzer & Disposable {
  let compiler: Compiler | undefined;
  const closeCompiler = () => {
    compiler?.close();
    compiler = undefined;
  };

  async function analyzeComponent(folder: string, foldersOfOthers: readonly string[]): Promise<Analysis> {
    const listed = tree
      .files(folder, { without: foldersOfOthers })
      .filter((path) => SCRIPT_EXTENSIONS.has(extensionOf(path)) && !path.endsWith('.d.ts'))
      .take(MAX_FILES + 1)
      .toArray();
    if (listed.length > MAX_FILES) return { status: 'partial', facts: null };
    const tsconfig = findTsconfig(tree, folder);
    if (listed.length === 0 && !tsconfig) return { status: 'empty', facts: null };

    const [{ Compiler }, { extractTsFacts }] = await Promise.all([import('./project.ts'), import('./facts.ts')]);
    compiler ??= new Compiler(tree.root);
    const project = compiler.buildTsProject(
      tsconfig && tree.absolute(tsconfig),
      listed.map((path) => tree.absolute(path)),
      // A tsconfig above a workspace often names all files of all packages, which have their own.
      foldersOfOthers.filter((other) => findTsconfig(tree, other) !== tsconfig).map((other) => tree.absolute(other)),
    );
    const kept = project.sourceFiles.filter((file) => {
      const path = relativePath(tree, file);
      const isOwn = liesIn(path, folder) && !foldersOfOthers.some((other) => liesIn(path, other));
      return isOwn && !isExcludedPath(path) && tree.isFile(path);
    });
    if (kept.length === 0) return { status: 'empty', facts: null };
    if (project.buildMs > MAX_BUILD_MS) return { status: 'partial', facts: null };
    return { status: 'analyzed', facts: relativizeFacts(extractTsFacts(project, kept), tree) };
  }

  return {
    name: 'typescript',
    analyzeComponent: (...area) =>
      analyzeComponent(...area).catch((error) => {
        // The compiler may have died of this component; the next one gets a new one.
        closeCompiler();
        throw error;
      }),
    [Symbol.dispose]: closeCompiler,
  };
}

function findTsconfig(tree: FolderTree, folder: string): string | undefined {
  const names = folder ? folder.split('/') : [];
  return Array.from({ length: names.length + 1 }, (_, up) => names.slice(0, names.length - up).join('/'))
    .slice(0, FOLDERS_SEARCHED_FOR_TSCONFIG)
    .map((above) => pathIn(above, 'tsconfig.json'))
    .find((path) => tree.isFile(path));
}

function relativePath(tree: FolderTree, file: string): string {
  return posixRelative(tree.root, file);
}

/** The compiler follows imports and links out of the scanned folder. Nothing that it finds there is told. */
function relativizeFacts({ calls, imports, tableRefs }: CodeFacts, tree: FolderTree): CodeFacts {
  // A few hundred files are named a hundred thousand times.
  const known = new Map<string, string>();
  const pathOf = (file: string): string => {
    const path = known.get(file) ?? relativePath(tree, file);
    known.set(file, path);
    return path;
  };
  const isOwn = (file: string) => tree.isFile(pathOf(file));
  return {
    calls: calls
      .filter(({ calleeFile }) => isOwn(calleeFile))
      .map((call) => ({ ...call, callerFile: pathOf(call.callerFile), calleeFile: pathOf(call.calleeFile) })),
    imports: imports.map((entry) => ({
      ...entry,
      importerFile: pathOf(entry.importerFile),
      resolvedFile: entry.resolvedFile && isOwn(entry.resolvedFile) ? pathOf(entry.resolvedFile) : null,
    })),
    tableRefs: tableRefs.map((ref) => ({ ...ref, callerFile: pathOf(ref.callerFile) })),
    busRefs: [],
  };
}
