/*
 * Turns C# files into facts about their classes, names, calls, imports, tables and bus topics.
 * CSharpFiles parses a path when it is first asked for and keeps the result. One pass over the
 * chosen node types then hands each node to the helper for its type, which appends to the file's
 * facts. Table uses by member access are only candidates here: they count once the component's
 * files are joined and a DbSet of that name is known.
 */
import type { Node } from 'web-tree-sitter';
import type { FolderTree } from '../folders/folder-tree.ts';
import { type CSharpClass, readClass } from './controller-routes.ts';
import { addSqlOfLiteral, type FileFacts, lineOf, noFacts, visitNodes } from './file-facts.ts';
import { csharpParser, readTree } from './parsers.ts';

const FUNCTIONS = ['method_declaration', 'constructor_declaration', 'local_function_statement'];
const PLAIN_STRINGS = ['string_literal', 'verbatim_string_literal', 'raw_string_literal'];
const USES = [
  'using_directive',
  'property_declaration',
  'invocation_expression',
  'member_access_expression',
  'interpolated_string_expression',
  ...PLAIN_STRINGS,
];
const BUS_METHODS = new Map<string, 'publish' | 'consume'>([
  ['CreateSender', 'publish'],
  ['CreateProcessor', 'consume'],
  ['CreateReceiver', 'consume'],
]);
/**
 * Anchored at both ends: "AddRangeAsync" is a write, "AddOrder" is not.
 */
const WRITE_METHOD =
  /^(?:Add(?:Range)?(?:Async)?|(?:Update|Remove)(?:Range)?|Attach|Execute(?:Update|Delete)(?:Async)?)$/;
const BUS_TRIGGER = /ServiceBusTrigger\(\s*[@$]*"([^"]+)"/;

export interface CSharpFile extends FileFacts {
  classes: CSharpClass[];
}

/** The C# files of a scan. The listing of names, that of routes and the analyser share one parse of each. */
export class CSharpFiles {
  readonly #tree: FolderTree;
  readonly #types: string[];
  /**
   * Undefined is kept as well, so a file that gave no result isn't tried again.
   */
  readonly #files = new Map<string, CSharpFile | undefined>();

  /** Without `withUses` only names and classes are taken, which is far less work. */
  constructor(tree: FolderTree, withUses: boolean) {
    this.#tree = tree;
    // Fixed for the life of the object: one made without uses never yields calls, imports or
    // tables, whoever asks.
    this.#types = ['class_declaration', ...(withUses ? USES : [])];
  }

  /** Fails only when there is no parser. Whoever has the text already passes it. */
  async get(path: string, text?: string): Promise<CSharpFile | undefined> {
    // A text passed for a path that is already kept is ignored.
    if (!this.#files.has(path)) {
      const take = (root: Node) => csharpFile(path, root, this.#types);
      this.#files.set(path, readTree(await csharpParser(), text ?? this.#tree.read(path) ?? '', take));
    }
    return this.#files.get(path);
  }
}

function csharpFile(path: string, root: Node, types: string[]): CSharpFile {
  const file: CSharpFile = { ...noFacts(path), classes: [] };
  /** The ids of the nodes on which a write method is called. An access is visited before the one inside it. */
  const written = new Set<number | undefined>();
  // The order of the branches matters. Classes, usings and properties stand outside functions and
  // must be taken before nodes without a caller are dropped. Whatever is left at the end is a
  // string.
  for (const { node, type, caller } of visitNodes(root, types, FUNCTIONS)) {
    if (type === 'class_declaration') file.classes.push(readClass(node));
    else if (type === 'using_directive') file.imports.push(...(node.lastNamedChild ? [node.lastNamedChild.text] : []));
    else if (type === 'property_declaration') addDbSet(file, node);
    else if (!caller) continue;
    else if (type === 'member_access_expression') addMemberAccess(file, node, caller, written);
    else if (type === 'invocation_expression') addInvocation(file, node, caller);
    else if (FUNCTIONS.includes(type)) addFunction(file, node, caller);
    else addSqlOfLiteral(file, node, caller);
  }
  return { ...file, names: [...new Set(file.names)] };
}

function addFunction(file: FileFacts, declaration: Node, name: string): void {
  file.names.push(name);
  // Attributes come first in a declaration's text, so its beginning is enough and a long body
  // isn't searched.
  const topic = declaration.type === 'method_declaration' && BUS_TRIGGER.exec(declaration.text.slice(0, 1200))?.[1];
  if (topic) file.busRefs.push({ callerName: name, topic, direction: 'consume', line: lineOf(declaration) });
}

function addDbSet(file: FileFacts, property: Node): void {
  const type = property.childForFieldName('type');
  const name =
    type?.type === 'generic_name' && simpleName(type) === 'DbSet' && property.childForFieldName('name')?.text;
  if (name) file.dbSets.push(name);
}

/**
 * In "db.Orders.Add(order)" the outer access is named Add, so the id of "db.Orders" is noted. When
 * that inner access comes next, it is recorded as a write of Orders. Visiting the inner one first
 * would make it a read.
 */
function addMemberAccess(file: FileFacts, access: Node, callerName: string, written: Set<number | undefined>): void {
  const table = access.childForFieldName('name')?.text;
  if (!table) return;
  if (WRITE_METHOD.test(table)) written.add(access.childForFieldName('expression')?.id);
  const writes = written.has(access.id);
  // Every named access lands here, even "Add" itself. One that isn't a known write counts as a
  // read with accessKnown false, since the entity may be changed elsewhere.
  file.tableRefs.push({
    callerName,
    table,
    access: writes ? 'write' : 'read',
    accessKnown: writes,
    via: 'from',
    line: lineOf(access),
    viaDbSet: true,
  });
}

function addInvocation(file: FileFacts, invocation: Node, callerName: string): void {
  const target = invocation.childForFieldName('function');
  // "store.Load<Order>(…)" gives "Load": the receiver and the type arguments are dropped. A target
  // of another form gives no name and no call.
  const calleeName = simpleName(
    target?.type === 'member_access_expression' ? target.childForFieldName('name') : target,
  );
  if (!calleeName) return;
  const line = lineOf(invocation);
  const direction = BUS_METHODS.get(calleeName);
  // A topic needs a plain literal; with a variable or an interpolated string only the call is
  // recorded.
  const topic = direction && firstStringArgument(invocation);
  if (direction && topic) file.busRefs.push({ callerName, topic, direction, line });
  file.calls.push({ callerName, calleeName, line });
}

function simpleName(node: Node | null): string | undefined {
  if (node?.type === 'generic_name') return node.firstNamedChild?.text;
  return node?.type === 'identifier' ? node.text : undefined;
}

function firstStringArgument(invocation: Node): string | undefined {
  // The value is an argument's last child, since its name may stand before it.
  const values = invocation.childForFieldName('arguments')?.namedChildren.map((argument) => argument.lastNamedChild);
  // The first plain literal wins, even when other arguments stand before it.
  const literal = values?.find((value) => value && PLAIN_STRINGS.includes(value.type));
  if (literal?.type === 'raw_string_literal') return literal.text.replace(/^"+|"+$/g, '').trim();
  // Takes off the prefix and the outer quotes, then halves doubled quotes: @"a""b" becomes a"b.
  return literal?.text
    .replace(/^[@$]*"|"$/g, '')
    .replaceAll('""', '"')
    .trim();
}
