/** What the analysers of C# and Python share. Both know no types, so they match a call to its function by name. */
import type { Node } from 'web-tree-sitter';
import type { FolderTree } from '../folders/folder-tree.ts';
import type { Analysis, CodeFacts, ComponentAnalyzer, TableRef } from '../records.ts';
import { findTableRefs, looksLikeSql } from '../sql/table-refs.ts';

const MAX_FILES = 1500;
/** No statement fits into a shorter literal. */
const SHORTEST_SQL = 13;

/** What one file tells by itself, in the order of its text. */
export interface FileFacts {
  path: string;
  /** The names that it declares. */
  names: string[];
  imports: string[];
  calls: { callerName: string; calleeName: string; line: number }[];
  /** One `viaDbSet` counts only if some file of the component declares a DbSet of that name. */
  tableRefs: (Omit<TableRef, 'callerFile'> & { viaDbSet?: true })[];
  busRefs: Omit<CodeFacts['busRefs'][number], 'callerFile'>[];
  dbSets: string[];
}

export function noFacts(path: string): FileFacts {
  return { path, names: [], imports: [], calls: [], tableRefs: [], busRefs: [], dbSets: [] };
}

interface Visit {
  node: Node;
  type: string;
  /** The name of the innermost named function around the node; for such a function, its own. */
  caller: string | undefined;
}

/** The nodes of some types, depth first. The parser finds them, without recursion: generated code nests very deep. */
export function* visitNodes(root: Node, types: string[], functionTypes: string[]): Generator<Visit> {
  const around: { name: string; end: number }[] = [];
  for (const node of root.descendantsOfType([...functionTypes, ...types])) {
    while ((around.at(-1)?.end ?? Infinity) <= node.startIndex) around.pop();
    const { type } = node;
    const name = functionTypes.includes(type) && node.childForFieldName('name')?.text;
    if (name) around.push({ name, end: node.endIndex });
    yield { node, type, caller: around.at(-1)?.name };
  }
}

export function lineOf(node: Node): number {
  return node.startPosition.row + 1;
}

export function addSqlOfLiteral(facts: FileFacts, literal: Node, callerName: string): void {
  const { text } = literal;
  if (text.length < SHORTEST_SQL || !looksLikeSql(text)) return;
  // A string that stands by itself is documentation, and "Update it from Anna's list" names no table.
  if (literal.parent?.type === 'expression_statement') return;
  for (const use of findTableRefs(text)) {
    facts.tableRefs.push({ callerName, ...use, accessKnown: true, via: 'from', line: lineOf(literal) });
  }
}

interface Language {
  file: RegExp;
  skip: string[];
  read(path: string): Promise<FileFacts | undefined>;
}

export async function analyzeByName(
  tree: FolderTree,
  [folder, without]: Parameters<ComponentAnalyzer['analyzeComponent']>,
  { file, skip, read }: Language,
): Promise<Analysis> {
  const paths = tree
    .files(folder, { skip, without })
    .filter((path) => file.test(path))
    .take(MAX_FILES + 1)
    .toArray();
  if (paths.length === 0) return { status: 'empty', facts: null };
  if (paths.length > MAX_FILES) return { status: 'partial', facts: null };
  const files: FileFacts[] = [];
  for (const path of paths) files.push((await read(path)) ?? noFacts(path));
  return { status: 'analyzed', facts: joinFiles(files) };
}

function joinFiles(files: readonly FileFacts[]): CodeFacts {
  /** Null for a name that several files declare: a call of it could mean any. */
  const homeOf = new Map<string, string | null>();
  for (const { path, names } of files) {
    for (const name of new Set(names)) homeOf.set(name, homeOf.has(name) ? null : path);
  }
  const dbSets = new Set(files.flatMap((file) => file.dbSets));

  const facts: CodeFacts = { calls: [], imports: [], tableRefs: [], busRefs: [] };
  for (const { path, imports, calls, tableRefs, busRefs } of files) {
    for (const specifier of imports)
      facts.imports.push({ importerFile: path, specifier, resolvedFile: null, external: true });
    for (const { callerName, calleeName, line } of calls) {
      const calleeFile = homeOf.get(calleeName);
      if (!calleeFile || (calleeFile === path && calleeName === callerName)) continue;
      facts.calls.push({ callerFile: path, callerName, calleeFile, calleeName, line });
    }
    for (const { viaDbSet, ...ref } of tableRefs) {
      if (!viaDbSet || dbSets.has(ref.table)) facts.tableRefs.push({ callerFile: path, ...ref });
    }
    for (const ref of busRefs) facts.busRefs.push({ callerFile: path, ...ref });
  }
  return facts;
}
