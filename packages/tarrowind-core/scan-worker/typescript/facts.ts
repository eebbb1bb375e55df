/** What files import, call and do to tables. All questions of one kind about a file go to the compiler in one request. */
import type { CallExpression, Node, SourceFile } from 'typescript/ast';
import * as is from 'typescript/ast/is';
import { type Symbol as CodeSymbol, SymbolFlags } from 'typescript/sync';
import type { CodeFacts } from '../records.ts';
import { isLibraryFile, type TsProject } from './project.ts';
import { tableRefOfCall } from './table-calls.ts';

interface Call {
  node: CallExpression;
  callerName: string;
  line: number;
}

/** Its paths are absolute. */
export function extractTsFacts(project: TsProject, files: readonly string[]): CodeFacts {
  const facts: CodeFacts = { calls: [], imports: [], tableRefs: [], busRefs: [] };
  // Where the file system ignores case, a declaration names its file in lower case.
  const spellings = new Map(project.sourceFiles.map((file) => [project.api.getCanonicalFileName(file), file]));
  for (const callerFile of files) {
    // Else the trees of all files stay in memory.
    project.api.clearSourceFileCache();
    const file = project.program.getSourceFile(callerFile);
    if (!file) continue;
    facts.imports.push(...importsOf(project, file));
    const calls = callsInNamedFunctions(file);
    const symbols = calledSymbols(project, calls);
    for (const [index, { node, callerName, line }] of calls.entries()) {
      const table = tableRefOfCall(node);
      if (table) facts.tableRefs.push({ callerFile, callerName, ...table, line });
      const callee = resolveCallee(symbols[index], spellings);
      if (!callee || (callee.calleeFile === callerFile && callee.calleeName === callerName)) continue;
      facts.calls.push({ callerFile, callerName, ...callee, line });
    }
  }
  return facts;
}

function importsOf({ api, program }: TsProject, file: SourceFile): CodeFacts['imports'] {
  const specifiers = file.statements
    .filter(is.isImportDeclaration)
    .flatMap(({ moduleSpecifier }) =>
      is.isStringLiteral(moduleSpecifier) && moduleSpecifier.text ? moduleSpecifier : [],
    );
  // Not by the specifier's symbol, which a file without exports does not have.
  const modules = api.batch(...specifiers.map((each) => program.getResolvedModuleFromModuleSpecifier.gen(each)));
  return specifiers.map(({ text }, index) => {
    const target = modules[index]?.resolvedFileName;
    const external = target ? target.includes('/node_modules/') : !text.startsWith('.');
    return {
      importerFile: file.fileName,
      specifier: text,
      resolvedFile: target && !external ? target : null,
      external,
    };
  });
}

/** In the order of the text, and without recursion: generated files nest thousands deep. */
function callsInNamedFunctions(file: SourceFile): Call[] {
  const calls: Call[] = [];
  const waiting: [Node, string | undefined][] = [[file, undefined]];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [node, enclosingFunctionName] = next;
    const callerName = functionName(node) || enclosingFunctionName;
    if (callerName && is.isCallExpression(node)) {
      calls.push({ node, callerName, line: file.getLineAndCharacterOfPosition(node.getStart(file)).line + 1 });
    }
    const children: Node[] = [];
    node.forEachChild((child) => void children.push(child));
    for (const child of children.reverse()) waiting.push([child, callerName]);
  }
  return calls;
}

function functionName(node: Node): string | undefined {
  if (is.isFunctionDeclaration(node)) return node.name?.text;
  if (is.isMethodDeclaration(node)) return plainName(node.name);
  if (!is.isVariableDeclaration(node) || !node.initializer) return undefined;
  const holdsFunction = is.isArrowFunction(node.initializer) || is.isFunctionExpression(node.initializer);
  return holdsFunction ? plainName(node.name) : undefined;
}

/** A computed name or a pattern is code, with its strings and comments, and no name. */
function plainName(name: Node): string | undefined {
  return is.isIdentifier(name) || is.isPrivateIdentifier(name) || is.isStringLiteral(name) ? name.text : undefined;
}

/** The symbol that each call means, behind any import. */
function calledSymbols({ api, program }: TsProject, calls: readonly Call[]): (CodeSymbol | undefined)[] {
  const { checker } = program.getProject();
  const symbolsAt = (nodes: Node[]) => (nodes.length > 0 ? checker.getSymbolAtLocation(nodes) : []);
  const symbols = symbolsAt(calls.map(({ node }) => node.expression));

  const unknown = calls.flatMap(({ node: { expression } }, index) =>
    !symbols[index] && is.isPropertyAccessExpression(expression) ? { index, name: expression.name } : [],
  );
  const byName = symbolsAt(unknown.map(({ name }) => name));
  for (const [position, { index }] of unknown.entries()) symbols[index] = byName[position];

  const aliases = [...new Set(symbols)].flatMap((symbol) => (symbol && symbol.flags & SymbolFlags.Alias ? symbol : []));
  const targets = api.batch(...aliases.map((alias) => checker.getAliasedSymbol.gen(alias)));
  const targetOf = new Map(aliases.map((alias, index) => [alias, targets[index]]));
  return symbols.map((symbol) => symbol && (targetOf.get(symbol) ?? symbol));
}

function resolveCallee(symbol: CodeSymbol | undefined, spellings: ReadonlyMap<string, string>) {
  const declaration = symbol?.declarations[0];
  if (!symbol || !declaration || isLibraryFile(declaration.path)) return undefined;
  // Only a default export is named otherwise than its declaration.
  const ownName =
    symbol.name === 'default' && (declaration.resolve() as { name?: { text?: string } } | undefined)?.name?.text;
  const calleeName = ownName || symbol.name;
  const calleeFile = spellings.get(declaration.path);
  return calleeFile && calleeName && calleeName !== '__function' ? { calleeFile, calleeName } : undefined;
}
