/*
 * Runs whole scans over small folders on disk and checks what the TypeScript analyzer makes of
 * them: which calls and imports it resolves, how tsconfigs decide what is read, and where its
 * limits on size and number set in. Most tests compare through factLines, which shows only the
 * first component in detail, or through callsOf, which shows every component in brief.
 */
import { linkSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FolderTree } from '../folders/folder-tree.ts';
import type { Scan } from '../records.ts';
import { runScan } from '../scan.ts';
import { factLines, folderWith, manyFiles, scanFiles } from '../testing/scan-files.ts';

test('follows a call through a typed field, a re-export and a default export, but not into libraries', async () => {
  const scan = await scanFiles({
    'node_modules/lib/index.d.ts': 'export function help(): void;',
    'effect.ts': 'console.log(1);',
    'index.ts': "export { tax as addTax } from './store';",
    'store.ts': `export class Store { save() {} }
      export class Other { save() {} }
      export function tax() { tax(); }
      export default function connect() {}`,
    'till.ts': `import open, { type Store } from './store'; import { addTax } from './index';
      import './effect'; import './gone'; import { help } from 'lib'; import 'absent';
      open();
      export class Till {
        store!: Store;
        pay() { this.store.save(); help(); }
      }
      export const start = () => [1].map(() => addTax(open()));`,
  });
  const { calls, imports } = factLines(scan);
  // The open() outside any function has no caller, help() leads into a library, and tax() calls
  // itself, so none of them is listed. The default import open appears under the name of its
  // declaration, connect.
  expect(calls).toEqual([
    'till.ts:6 pay → store.ts save',
    'till.ts:8 start → store.ts tax',
    'till.ts:8 start → store.ts connect',
  ]);
  // In the order of the import statements. Neither './gone' nor 'absent' can be resolved: the
  // leading dot makes the first a missing file of the project, and the second counts as a library.
  expect(imports.map((line) => line.split(' → ')[1])).toEqual([
    'store.ts',
    'index.ts',
    'effect.ts',
    'null',
    'external',
    'external',
  ]);
});

test('tells reads from writes in a query builder, also in a file that nests 20,000 deep', async () => {
  // The long sum nests one level for each plus sign, which would overflow the stack of a recursive
  // walk.
  const scan = await scanFiles({
    'a.js': `function work(db) {
      db.from('orders').select(); db.from('lines').eq(1).delete(); db.rpc('total');
      db.storage.from('pictures'); db.from(\`quoted\`); Array.from('abc');
      return ${'"a" + '.repeat(20_000)}"a";
    }`,
  });
  // The question mark means that the access is not known for certain. Storage buckets, template
  // strings and Array.from yield no table.
  expect(factLines(scan).tableRefs).toEqual(['work read from orders', 'work write from lines', 'work read? rpc total']);
});

test('a script that a package keeps in its vendor folder is a library, also where others import it', async () => {
  const scan = await scanFiles({
    'composer.json': '{}',
    'vendor/routes/index.js': 'export function route() { find(); } function find() {}',
    'resources/app.js':
      "import { route } from '../vendor/routes'; export function show() { route(); draw(); } function draw() {}",
  });
  // Of the two calls in show, only draw() stays. The call of find() within the vendor folder is
  // missing too, as that script is not read as the component's own.
  expect(callsOf(scan)).toEqual([['root', 'analyzed', ['show → resources/app.js']]]);
});

test('components share the tsconfig above them, the root too, and each gets the facts of its own files', async () => {
  const calling = (name: string) => `import { pay } from '@shop/pay'; export function ${name}() { pay(); }`;
  // The include leaves out b and d on purpose: b has a tsconfig of its own, though a broken one,
  // while for d the nearest is the one at the root.
  const scan = await scanFiles({
    'tsconfig.json': '{"compilerOptions": {"paths": {"@shop/pay": ["./pay.ts"]}}, "include": ["*.ts", "a", "c"]}',
    'package.json': '{}',
    'main.ts': calling('main'),
    'pay.ts': 'export function pay() {}',
    ...Object.fromEntries(
      ['a', 'b', 'c', 'd'].flatMap((name) => [
        [`${name}/package.json`, '{}'],
        [`${name}/main.ts`, calling(name)],
      ]),
    ),
    'b/tsconfig.json': '{ broken',
  });
  // Without the path mapping at the root, b is read but its import leads nowhere. The tsconfig
  // that d falls under does not include its script, hence empty.
  expect(callsOf(scan)).toEqual([
    ['root', 'analyzed', ['main → pay.ts']],
    ['a', 'analyzed', ['a → pay.ts']],
    ['b', 'analyzed', []],
    ['c', 'analyzed', ['c → pay.ts']],
    ['d', 'empty', undefined],
  ]);
});

test('a tsconfig that names no file leads to those that it refers to, and each script is told once', async () => {
  const outside = folderWith({ 'tsconfig.json': '{"files": ["secret.ts"]}', 'secret.ts': 'export {};' });
  const solution = (...paths: string[]) => JSON.stringify({ files: [], references: paths.map((path) => ({ path })) });
  // Three ways for references to go: vite splits its scripts over two configs, nested leads back
  // to itself both directly and through lib, and unprepared points to a missing file and out of
  // the scanned folder.
  const scan = await scanFiles({
    'vite/package.json': '{}',
    'vite/tsconfig.json': solution('./tsconfig.node.json', './tsconfig.app.json'),
    'vite/tsconfig.node.json': '{"include": ["vite.config.ts"]}',
    'vite/tsconfig.app.json': '{"compilerOptions": {"paths": {"@/*": ["./src/*"]}}, "include": ["src"]}',
    'vite/vite.config.ts': "import { plugin } from './src/plugin'; export function configure() { plugin(); }",
    'vite/src/plugin.ts': "import { draw } from '@/draw'; export function plugin() { draw(); }",
    'vite/src/draw.ts': 'export function draw() {}',
    'nested/package.json': '{}',
    'nested/tsconfig.json': solution('lib', 'tsconfig.json'),
    'nested/lib/tsconfig.json': solution('..', './tsconfig.lib.json'),
    'nested/lib/tsconfig.lib.json': '{"include": ["*.ts"]}',
    'nested/lib/a.ts': 'export function a() { b(); } function b() {}',
    'unprepared/package.json': '{}',
    'unprepared/tsconfig.json': solution('./.generated/tsconfig.json', outside),
    'unprepared/a.ts': 'export function a() { b(); } function b() {}',
  });
  // The script plugin.ts belongs to the app config and is also imported from the node config, yet
  // its call is listed once. Only the app config maps '@/draw', so the call must come from there.
  // In unprepared, the script is read although no reference could be followed.
  expect(callsOf(scan)).toEqual([
    ['nested', 'analyzed', ['a → nested/lib/a.ts']],
    ['unprepared', 'analyzed', ['a → unprepared/a.ts']],
    ['vite', 'analyzed', ['configure → vite/src/plugin.ts', 'plugin → vite/src/draw.ts']],
  ]);
});

test('a component with too much text is partial, and one that imports too much is read without that', async () => {
  const root = folderWith({
    'tsconfig.json': '{}',
    'app/package.json': '{}',
    'app/a.ts': `import 'lib'; class Store { save() {} }
      async function open() { return new Store(); } export async function a() { (await open()).save(); }`,
    'long/package.json': '{}',
    'long/0.ts': '//',
    'node_modules/lib/index.d.ts': [0, 1, 2, 3, 4, 5].map((name) => `import './${name}';`).join(''),
  });
  const long = join(root, 'long/0.ts');
  // Exactly the largest size that is still read for one file. Six of them make 48 MiB, above the
  // 40 MiB allowed for a program, and hard links spare writing the text six times.
  truncateSync(long, 8 * 2 ** 20);
  for (const name of [0, 1, 2, 3, 4, 5]) {
    if (name > 0) linkSync(long, join(root, `long/${name}.ts`));
    linkSync(long, join(root, `node_modules/lib/${name}.d.ts`));
  }
  // For app, the library is what goes over the limit, so a second build without packages succeeds.
  // Its two calls are open() and save(), the latter found through the awaited promise. For long,
  // its own scripts are too much, and no smaller build can help.
  expect(callsOf(await runScan(new FolderTree(root), 'shop', false))).toEqual([
    ['app', 'analyzed', ['a → app/a.ts', 'a → app/a.ts']],
    ['long', 'partial', undefined],
  ]);
});

/**
 * Calls are undefined where a component has no facts, which differs from an empty list: that one
 * was read and no call was found.
 */
function callsOf({ componentFacts }: Scan) {
  return componentFacts.map(({ slug, status, facts }) => [
    slug,
    status,
    facts?.calls.map((call) => `${call.callerName} → ${call.calleeFile}`),
  ]);
}

test.each([
  [1200, 'analyzed'],
  [1201, 'partial'],
])('a component of %i scripts is %s', async (count, status) => {
  // The declaration file does not count as a script; otherwise 1200 would already be one too many.
  const { componentFacts } = await scanFiles({ ...manyFiles(count, (number) => `${number}.ts`), 'a.d.ts': '' });
  expect(componentFacts[0]?.status).toBe(status);
});
