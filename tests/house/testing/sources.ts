import { globSync, readFileSync } from 'node:fs';
import { join, posix, sep } from 'node:path';
import { type ESTree, parseSync, Visitor } from 'vite';

const REPOSITORY = join(import.meta.dirname, '../../..');

const WORKSPACE_FOLDERS = {
  '@tarrowind/shared/': 'packages/shared/',
  '@tarrowind/core/': 'packages/tarrowind-core/',
  '@tarrowind/platform/': 'platform/',
  '@tarrowind/app/': 'app/',
  '@tarrowind/stand-ins/': 'stand-ins/',
};

/** The text of source files by their path in the repository. */
export type Sources = Record<string, string>;

export interface Import {
  /** A path in the repository, or the name of a package or of a module of Node. */
  target: string;
  /** Whether it is gone at run time. `import { type A }` is not: it still loads the module. */
  typeOnly: boolean;
  /** Whether it is an `import()`, which loads nothing until it is reached. */
  lazy: boolean;
  /** The exported names that it takes, each with its name in the importing file; "*" for the whole module. */
  names: { exported: string; local?: string }[];
}

export function isForTests(path: string): boolean {
  return /\.test\.tsx?$|(^|\/)testing\/|^(tests|bench)\//.test(path);
}

/** All that is shipped or stands in for a platform: no tests and none of their helpers. */
export function readProductSources(): Sources {
  const paths = globSync('{app,packages,platform,stand-ins}/**/*.{ts,tsx,js,mjs}', {
    cwd: REPOSITORY,
    exclude: ['**/node_modules', '**/dist'],
  });
  return Object.fromEntries(
    paths
      .map((path) => path.replaceAll(sep, '/'))
      .filter((path) => !isForTests(path))
      .map((path) => [path, readFileSync(join(REPOSITORY, path), 'utf8')]),
  );
}

export function parse(path: string, text: string): ESTree.Program {
  const { program, errors } = parseSync(path, text);
  if (errors[0]) throw new Error(`${path} does not parse: ${errors[0].message}`);
  return program;
}

/** Every import of a file: static, dynamic, re-exported or inside a type. */
export function importsOf(path: string, text: string): Import[] {
  const imports: Import[] = [];
  const whole = [{ exported: '*' }];
  const add = (specifier: string, typeOnly: boolean, names: Import['names'], lazy = false) =>
    imports.push({ target: targetOf(specifier, path), typeOnly, lazy, names });

  new Visitor({
    ImportDeclaration: (node) => add(node.source.value, node.importKind === 'type', node.specifiers.flatMap(takenName)),
    ExportAllDeclaration: (node) => add(node.source.value, node.exportKind === 'type', whole),
    ExportNamedDeclaration(node) {
      const names = node.specifiers.map(({ local }) => ({ exported: nameOf(local) }));
      if (node.source) add(node.source.value, node.exportKind === 'type', names);
    },
    ImportExpression({ source }) {
      if (source.type === 'Literal') add(String(source.value), false, whole, true);
    },
    TSImportType: (node) => add(node.source.value, true, whole),
  }).visit(parse(path, text));
  return imports;
}

function takenName(specifier: ESTree.ImportDeclarationSpecifier): Import['names'] {
  if (specifier.type !== 'ImportSpecifier') return [{ exported: '*' }];
  return specifier.importKind === 'type' ? [] : [{ exported: nameOf(specifier.imported), local: specifier.local.name }];
}

function nameOf(name: ESTree.ModuleExportName): string {
  return name.type === 'Literal' ? name.value : name.name;
}

function targetOf(specifier: string, importer: string): string {
  if (specifier.startsWith('.')) return posix.join(posix.dirname(importer), specifier);
  const workspace = Object.entries(WORKSPACE_FOLDERS).find(([name]) => specifier.startsWith(name));
  return workspace ? specifier.replace(...workspace) : specifier;
}
