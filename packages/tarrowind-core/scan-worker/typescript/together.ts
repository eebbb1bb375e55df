/*
 * Takes the components of one tsconfig through the compiler, project by project, and sorts the
 * facts found by component. Scripts are first claimed by the projects that name them; then each
 * project is built, and claims what else it pulled in by imports. The claims live in one map
 * shared by all projects, so a script's facts are extracted once even where projects overlap. At
 * the end the parts of each component are joined into one analysis, with paths relative to the
 * scanned folder.
 */
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import type { FolderTree } from '../folders/folder-tree.ts';
import { isExcludedPath } from '../folders/ignored-names.ts';
import type { Analysis, CodeFacts } from '../records.ts';
import { type ComponentScripts, holds } from './component-scripts.ts';
import { extractTsFacts } from './facts.ts';
import { type Compiler, isLibraryFile, PLAIN_OPTIONS, type ProjectFiles } from './project.ts';

/** Reads components under one tsconfig. Fails where several are too much for the compiler together. */
export function analyzeTogether(
  compiler: Compiler,
  tree: FolderTree,
  components: readonly ComponentScripts[],
): Map<ComponentScripts, Analysis> {
  const pathOf = relativePaths(tree);
  const isScript = (file: string) => !isLibraryFile(file) && !isExcludedPath(pathOf(file)) && isOwn(tree, pathOf(file));
  // A script is told once: for the first project that names it, or else for the first that imports it.
  const told = new Map<string, ProjectFiles>();
  // The first claim stands, and a project may ask again for what it holds. If one project names
  // `a.ts` and `b.ts`, and the next `b.ts` and `c.ts`, the second gets only `c.ts`. Files that are
  // no scripts of the folder are claimed too, but not returned.
  const claim = (project: ProjectFiles, files: readonly string[]) => {
    for (const file of files) if (!told.has(file)) told.set(file, project);
    return files.filter((file) => told.get(file) === project && isScript(file));
  };

  const facts = new Map(components.map((component) => [component, [] as CodeFacts[]]));
  // All projects claim their named files before the loop builds the first. Claimed inside the
  // loop, a script that an early project merely imports would be taken from the later one that
  // names it.
  const projects = projectsOf(compiler, tree, components).map((files) => ({
    files,
    named: claim(files, files.fileNames),
  }));
  for (const { files, named } of projects) {
    // A project may name scripts of components that were not asked for; those are no starting
    // points for the build.
    const own = named.filter((file) => components.some((component) => holds(component, pathOf(file))));
    if (own.length === 0) continue;
    // `using` disposes of the project at the end of each round, so the facts must be extracted
    // within it.
    using project = compiler.buildTsProject([...files.fileNames.filter(isLibraryFile), ...own], files.options);
    if (!project && components.length > 1) throw new Error('The compiler cannot take these components together.');
    // A lone component cannot be split further. It ends as partial, and facts from projects built
    // before are dropped with it.
    if (!project) return new Map(components.map((component) => [component, { status: 'partial', facts: null }]));
    const kept = claim(files, project.sourceFiles);
    for (const [component, parts] of facts) {
      // An imported script that belongs to none of these components passes no filter here, and is
      // left out.
      const scripts = kept.filter((file) => holds(component, pathOf(file)));
      if (scripts.length > 0) parts.push(relativizeFacts(extractTsFacts(project, scripts), tree, pathOf));
    }
  }
  return new Map(facts.entries().map(([component, parts]) => [component, analysisOf(parts)]));
}

function projectsOf(compiler: Compiler, tree: FolderTree, components: readonly ComponentScripts[]): ProjectFiles[] {
  // Only the first component is asked, so all that are passed in must share its tsconfig.
  const tsconfig = components[0]?.tsconfig;
  const projects = tsconfig ? compiler.projectsOf(tree.absolute(tsconfig)) : [];
  if (projects.length > 0) return projects;
  return [
    { fileNames: components.flatMap(({ paths }) => paths).map((path) => tree.absolute(path)), options: PLAIN_OPTIONS },
  ];
}

/** A few hundred files are named a hundred thousand times. */
function relativePaths(tree: FolderTree): (file: string) => string {
  const known = new Map<string, string>();
  return (file) => {
    const path = known.get(file) ?? posixRelative(tree.root, file);
    known.set(file, path);
    return path;
  };
}

/** The compiler follows imports and links also out of the scanned folder, and to the code of others in it. */
function isOwn(tree: FolderTree, path: string): boolean {
  return tree.isFile(path) && !tree.isDependency(path);
}

/** Nothing is told of what is not the folder's own. */
function relativizeFacts(
  { calls, imports, tableRefs }: CodeFacts,
  tree: FolderTree,
  pathOf: (file: string) => string,
): CodeFacts {
  // A call to code that is not the folder's own is dropped, while such an import stays, with
  // `resolvedFile` null.
  return {
    calls: calls
      .filter(({ calleeFile }) => isOwn(tree, pathOf(calleeFile)))
      .map((call) => ({ ...call, callerFile: pathOf(call.callerFile), calleeFile: pathOf(call.calleeFile) })),
    imports: imports.map((entry) => ({
      ...entry,
      importerFile: pathOf(entry.importerFile),
      resolvedFile: entry.resolvedFile && isOwn(tree, pathOf(entry.resolvedFile)) ? pathOf(entry.resolvedFile) : null,
    })),
    tableRefs: tableRefs.map((ref) => ({ ...ref, callerFile: pathOf(ref.callerFile) })),
    busRefs: [],
  };
}

function analysisOf(parts: readonly CodeFacts[]): Analysis {
  // No parts means that no script was kept for the component. Scripts without any calls or imports
  // still give `analyzed`, with empty lists.
  if (parts.length === 0) return { status: 'empty', facts: null };
  const facts = {
    calls: parts.flatMap(({ calls }) => calls),
    imports: parts.flatMap(({ imports }) => imports),
    tableRefs: parts.flatMap(({ tableRefs }) => tableRefs),
    busRefs: [],
  };
  return { status: 'analyzed', facts };
}
