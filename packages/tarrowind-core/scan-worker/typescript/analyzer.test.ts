import { expect, test } from 'vitest';
import { factLines, manyFiles, scanFiles } from '../testing/scan-files.ts';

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
  expect(calls).toEqual([
    'till.ts:6 pay → store.ts save',
    'till.ts:8 start → store.ts tax',
    'till.ts:8 start → store.ts connect',
  ]);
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
  const scan = await scanFiles({
    'a.js': `function work(db) {
      db.from('orders').select(); db.from('lines').eq(1).delete(); db.rpc('total');
      db.storage.from('pictures'); db.from(\`quoted\`); Array.from('abc');
      return ${'"a" + '.repeat(20_000)}"a";
    }`,
  });
  expect(factLines(scan).tableRefs).toEqual(['work read from orders', 'work write from lines', 'work read? rpc total']);
});

test('components share the tsconfig above them, the root too, and each gets the facts of its own files', async () => {
  const calling = (name: string) => `import { pay } from '@shop/pay'; export function ${name}() { pay(); }`;
  const { componentFacts } = await scanFiles({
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
  expect(
    componentFacts.map(({ status, facts }) => [
      status,
      facts?.calls.map((call) => `${call.callerName} → ${call.calleeFile}`),
    ]),
  ).toEqual([
    ['analyzed', ['main → pay.ts']],
    ['analyzed', ['a → pay.ts']],
    ['analyzed', []],
    ['analyzed', ['c → pay.ts']],
    ['empty', undefined],
  ]);
});

test.each([
  [1200, 'analyzed'],
  [1201, 'partial'],
])('a component of %i scripts is %s', async (count, status) => {
  const { componentFacts } = await scanFiles({ ...manyFiles(count, (number) => `${number}.ts`), 'a.d.ts': '' });
  expect(componentFacts[0]?.status).toBe(status);
});
