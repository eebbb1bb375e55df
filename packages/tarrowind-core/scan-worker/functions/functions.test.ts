import { utimesSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { FolderTree } from '../folders/folder-tree.ts';
import type { ScanComponent } from '../records.ts';
import { CSharpFiles } from '../syntax-trees/csharp-file.ts';
import { manyFiles, treeOf } from '../testing/scan-files.ts';
import { collectFunctions } from './collect.ts';
import { extractDeclaredNames } from './declared-names.ts';

const WEB = { slug: 'web', path_pattern: 'apps/web/**' } as ScanComponent;
const WHOLE = { slug: 'root', path_pattern: '**' } as ScanComponent;
const HANDLERS = 'export async function POST() {}\nexport function GET() {}\nexport function GETTER() {}';

async function entriesOf(tree: FolderTree, ...components: ScanComponent[]): Promise<string[]> {
  const entries = await collectFunctions(tree, components, new CSharpFiles(tree, false));
  return entries.map(({ kind, name, component_slug }) => `${kind} ${name} (${component_slug})`);
}

test.each([
  [
    'apps/web/app/api/users/[id]/route.ts',
    HANDLERS,
    ['api_route GET /api/users/<id> (web)', 'api_route POST /api/users/<id> (web)'],
  ],
  ['apps/web/app/api/files/[...path]/route.js', 'export function GET() {}', ['api_route GET /api/files/:rest (web)']],
  ['apps/web/app/api/a/route.ts', 'export const GET = () => 1', []],
  ['apps/web/app/api/a/sub-route.ts', 'export function find() {}', ['function find (web)']],
  ['apps/web/app/(shop)/[team]/app/page.tsx', 'x', ['page /(shop)/<team>/app (web)']],
  ['apps/web/app/page.tsx', 'x', ['page / (web)']],
  ['apps/web/app/login/login-page.tsx', 'export function LoginPage() {}', ['function LoginPage (web)']],
  ['site/app/about/page.js', 'x', ['page /about (root)']],
  ['apps/web/app/vendor/page.tsx', 'x', ['page /vendor (web)']],
  ['site/webapp/page.js', 'x', []],
  ['apps/web/src/hooks/use-auth.ts', 'export function useAuth() {}', ['hook use-auth (web)']],
  ['apps/web/src/hooks/useAuth.ts', 'export function useAuth() {}', ['function useAuth (web)']],
  ['apps/web/vite.config.ts', HANDLERS, []],
  ['apps/web/tests/a.ts', HANDLERS, []],
  ['supabase/migrations/01_orders.sql', 'x', ['migration 01_orders (null)']],
])('%s', async (path, text, entries) => {
  expect(await entriesOf(treeOf({ [path]: text }), WEB)).toEqual(entries);
});

test.each([
  ['a.py', 'class Till:\n  def open(self): pass\ndef main(): pass', ['main', 'Till']],
  ['a.go', 'func (t Till) Open() {}\ntype Till struct {}\n func New() {}', ['New', 'Till']],
  ['a.rs', 'pub enum Coin {}\nfn hidden() {}\n  pub async fn pay() {}', ['pay', 'Coin']],
  [
    'a.ts',
    'export class C {}\nexport const b=async (x,\n y)=>1\nexport const n = (1)\nexport function a() {}',
    ['a', 'b', 'C'],
  ],
  ['a.rs', '\n'.repeat(2_000_000), []],
])('names declared in %s', (path, text, names) => {
  expect(extractDeclaredNames(text, path)).toEqual(names);
});

test('an app lists what its database runs, and no scripts of others that its pages load', async () => {
  const files = {
    'supabase/functions/pay/index.ts': 'export function pay() {}',
    'public/vendor/chart/chart.js': 'export function draw() {}',
    'public/vendor/chart/LICENSE': '',
    'src/vendor/license.js': 'export function license() {}',
  };
  const database = { slug: 'supabase', path_pattern: 'supabase/**' } as ScanComponent;
  expect((await entriesOf(treeOf(files), WHOLE, database)).sort()).toEqual([
    'function license (root)',
    'function pay (root)',
    'function pay (supabase)',
  ]);
});

test('a large component shows what was changed last', async () => {
  const twelve = Array.from({ length: 12 }, (_, index) => `export function f${index}() {}`).join('\n');
  const tree = treeOf({ ...manyFiles(20, (number) => `${number}.ts`, twelve), 'z.ts': 'export function newest() {}' });
  utimesSync(tree.absolute('z.ts'), new Date(), new Date(Date.now() + 60_000));
  const entries = await entriesOf(tree, WHOLE);
  expect([entries.length, entries[0]]).toEqual([120, 'function newest (root)']);
  expect(entries).not.toContain('function f8 (root)');
});
