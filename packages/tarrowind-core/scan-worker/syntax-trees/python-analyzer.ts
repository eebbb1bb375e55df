/*
 * Gathers facts from the syntax tree of a Python file: its imports, the classes it names, and the
 * calls and SQL strings inside its functions. The returned analyzer hands its read function to
 * analyzeByName, and read has pythonFacts walk the tree inside readTree, which frees the tree as
 * soon as the facts are taken. Names are kept as written, since nothing here resolves them to a
 * file.
 */
import type { Node } from 'web-tree-sitter';
import type { FolderTree } from '../folders/folder-tree.ts';
import type { ComponentAnalyzer } from '../records.ts';
import { addSqlOfLiteral, analyzeByName, type FileFacts, lineOf, noFacts, visitNodes } from './file-facts.ts';
import { pythonParser, readTree } from './parsers.ts';

const VISITED = ['class_definition', 'import_statement', 'import_from_statement', 'call', 'string'];

export function pythonAnalyzer(tree: FolderTree): ComponentAnalyzer {
  const read = async (path: string) =>
    readTree(await pythonParser(), tree.read(path) ?? '', (root) => pythonFacts(path, root));
  return {
    name: 'tree-sitter-python',
    analyzeComponent: (...area) => analyzeByName(tree, area, { file: /\.py$/i, skip: ['env'], read }),
  };
}

function pythonFacts(path: string, root: Node): FileFacts {
  const facts = noFacts(path);
  for (const { node, type, caller } of visitNodes(root, VISITED, ['function_definition'])) {
    if (type === 'call') {
      const calleeName = caller && calledName(node);
      if (caller && calleeName) facts.calls.push({ callerName: caller, calleeName, line: lineOf(node) });
    } else if (type === 'string') {
      if (caller) addSqlOfLiteral(facts, node, caller);
    } else if (type === 'import_statement') {
      // With an alias, the name is one level further down: "import a.b as c, d" yields a.b and d.
      facts.imports.push(
        ...node.childrenForFieldName('name').map((name) => (name.childForFieldName('name') ?? name).text),
      );
    } else if (type === 'import_from_statement') {
      // Only the module counts, with its leading dots: "from ..a import b" yields ..a.
      const module = node.childForFieldName('module_name')?.text;
      if (module) facts.imports.push(module);
    } else {
      const name = node.childForFieldName('name')?.text;
      if (name) facts.names.push(name);
    }
  }
  return facts;
}

function calledName(call: Node): string | undefined {
  // For db.session.execute() this is execute; handlers[0]() has no plain name and yields nothing.
  const target = call.childForFieldName('function');
  if (target?.type === 'attribute') return target.childForFieldName('attribute')?.text;
  return target?.type === 'identifier' ? target.text : undefined;
}
