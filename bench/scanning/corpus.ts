/**
 * The folders that are scanned: real sources from pinned npm packages, made-up ones of a chosen size, and small ones of
 * which everything is known.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';

/**
 * Takes the place of the packages' own configurations, so that all are read under the same
 * options. `allowJs` brings in the packages written in JavaScript, and TypeScript accepts
 * `allowImportingTsExtensions` here because of `noEmit`.
 */
export const TSCONFIG = JSON.stringify({
  compilerOptions: {
    target: 'es2022',
    module: 'esnext',
    moduleResolution: 'bundler',
    strict: true,
    skipLibCheck: true,
    noEmit: true,
    allowImportingTsExtensions: true,
    allowJs: true,
    lib: ['es2023', 'dom'],
  },
});

/** With what is left out: compiled files, and what would pass the limit of 1,200 scripts. */
const PACKAGES: [name: string, folder: string, leftOut: string[]][] = [
  ['effect@4.2.1', 'effect', ['dist', 'ai-docs', 'src/http-api/internal/httpApi{Scalar,Swagger}.ts']],
  ['viem@2.58.13', 'viem', ['_cjs', '_esm', '_types', 'chains/definitions/[m-z]*']],
  ['rxjs@7.8.2', 'rxjs', ['dist']],
  ['ethers@6.17.0', 'ethers', ['dist', 'lib.commonjs', 'lib.esm']],
  ['zod@4.6.7', 'zod', ['v3', 'v4', 'v4-mini', 'mini', 'locales', '*.{js,cjs,d.ts,d.cts}']],
  ['three@0.188.0', 'three', ['build', 'examples/jsm/{tsl,utils,webxr}']],
  ['@tanstack/query-core@5.108.9', 'query-core', ['build']],
  ['com.cysharp.unitask@2.2.5', 'UniTask', []],
  ['com.neuecc.unirx@7.1.0', 'UniRx', []],
];

/** Some 4,800 files of TypeScript, JavaScript and C#. Fetched once, into `build`. */
export function realCorpus(): string {
  const corpus = join(import.meta.dirname, '..', '..', 'build', 'scan-corpus');
  // The folder's existence is the whole check. After a change to `PACKAGES` or to what is removed
  // below, it has to be deleted by hand, or the old corpus goes on being used.
  if (existsSync(corpus)) return corpus;
  // Everything is put together under another name, so a run that breaks off never leaves half a
  // corpus where the check above would find it. What such a run left behind is cleared first.
  const unfinished = `${corpus}.part`;
  rmSync(unfinished, { recursive: true, force: true });
  for (const [name, folderName, leftOut] of PACKAGES) {
    const folder = join(unfinished, 'packages', folderName);
    mkdirSync(folder, { recursive: true });
    // `npm pack` saves the archive in the working folder, here the home, and prints its file name.
    // `--silent` keeps other output away from that name, and `trim` takes off the line break, so
    // the next step can find the file. `--ignore-scripts` keeps the packages' scripts from
    // running.
    const archive = execFileSync('npm', ['pack', name, '--silent', '--ignore-scripts'], {
      cwd: homedir(),
      encoding: 'utf8',
    });
    // An npm archive holds everything under one top folder; stripping it puts the sources directly
    // into `folder`, which the patterns of `PACKAGES` are relative to.
    execFileSync('tar', ['xzf', join(homedir(), archive.trim()), '-C', folder, '--strip-components=1']);
    // The matches can overlap: `dist` is removed whole, and a source map within it may be listed
    // as well. `force` lets the second removal pass over a path that is already gone. The
    // packages' own configurations go too, before the common one is written.
    for (const path of globSync([...leftOut, '**/*.map', '**/tsconfig*.json'], { cwd: folder })) {
      rmSync(join(folder, path), { recursive: true, force: true });
    }
    // The two packages whose names start with `com.` are C# and have no use for a TypeScript
    // configuration.
    if (!name.startsWith('com.')) writeFileSync(join(folder, 'tsconfig.json'), TSCONFIG);
  }
  // The last step, and a rename between neighbours in one folder: the corpus appears under its
  // final name all at once, or not at all.
  renameSync(unfinished, corpus);
  return corpus;
}

/** A new folder in the home, of `count` files. */
export function madeFolder(
  name: string,
  count: number,
  fileOf: (index: number) => [path: string, text: string],
): string {
  // The files pass through an object keyed by path, so `fileOf` must give every index a path of
  // its own. Two alike would leave one file, and the folder would hold fewer than `count`.
  const folder = join(homedir(), name);
  writeFiles(folder, Object.fromEntries(Array.from({ length: count }, (_, index) => fileOf(index))));
  return folder;
}

/**
 * The first 40 indexes become the `go.mod` of 40 services, and later ones are spread over these: 7
 * gives service7/go.mod, and 1234 gives service34/part1/f1234.go. With fewer than 40 files there
 * is no Go source at all. The text is made for a `go.mod` too.
 */
export function goFile(index: number): [string, string] {
  const path = `service${index % 40}/${index < 40 ? 'go.mod' : `part${Math.floor(index / 1000)}/f${index}.go`}`;
  return [path, `func Step${index}(total int) int {\n${'\ttotal += total / 7 // interest\n'.repeat(100)}}\n`];
}

/**
 * Each file is one class of thirty methods, where step 0 calls step 1, step 1 calls step 2 and so
 * on, which gives a scan calls to follow within the class. The index in the names keeps files from
 * sharing any method name: 45 gives p5/m45.py with `step_45_0` as its first.
 */
export function pythonFile(index: number): [string, string] {
  const method = (step: number) => `    def step_${index}_${step}(self, rows):
        """Adds up what the rows of one day hold."""
        total = sum(row["cents"] * 2 for row in rows if row.get("paid") and row["cents"] > ${step})
        return self.step_${index}_${step + 1}([{"cents": total, "paid": True}])\n\n`;
  return [
    `p${index % 20}/m${index}.py`,
    `import os\n\nclass Ledger${index}:\n${Array.from({ length: 30 }, (_, step) => method(step)).join('')}`,
  ];
}

/** The corpus's C# files, over and over. */
export function csharpFiles(corpus: string): (index: number) => [string, string] {
  // Sorted, because the order of a glob is not promised: the same index then gives the same text
  // on each run. The texts are read once and kept, so making many files costs no further reading.
  const texts = globSync(join(corpus, '**/*.cs'))
    .sort()
    .map((file) => readFileSync(file, 'utf8'));
  // Goes round the list: with 700 texts, F700.cs repeats F0.cs under another path. The corpus has
  // to hold at least one C# file, as an index modulo 0 finds no text.
  return (index) => [`p${index % 20}/F${index}.cs`, texts[index % texts.length]!];
}

/**
 * The paths of `files` are relative to the repository. As `facts` is meant to be complete, a fact
 * too many is as wrong as one that is lacking, and a change to a file may call for a change here.
 */
export interface SmallRepository {
  name: string;
  files: FolderContents;
  /** All that a scan should tell of it, worded by `factsOf`. */
  facts: string[];
}

/**
 * What the small repositories with TypeScript have in common. Those that need JSX or path aliases
 * spread it and add their own.
 */
const MODULES = { target: 'es2022', module: 'esnext', moduleResolution: 'bundler', noEmit: true };

/**
 * Each repository is as small as its name allows, and what is absent from its facts matters too.
 * The Go server lists neither `Driver` nor `temp_pq`, since both lie under `vendor`. In the
 * ASP.NET one, `Load` joins the base class's `api/v1/[controller]` with its own `{id:int}` into
 * /api/v1/orders/:param, while the base of `AccountController` is not among the files, so the path
 * of `Close` is null instead of a guess. A component is named after its folder with dashes for
 * slashes, or `root`.
 */
export const SMALL_REPOSITORIES: SmallRepository[] = [
  {
    name: 'one app, whose pnpm-workspace.yaml only holds settings',
    files: {
      'package.json': '{"name": "till", "type": "module", "scripts": {"start": "tsx src/server.ts"}}',
      'pnpm-lock.yaml': "lockfileVersion: '9.0'\n",
      'pnpm-workspace.yaml': 'onlyBuiltDependencies:\n  - esbuild\n',
      'tsconfig.json': JSON.stringify({ compilerOptions: MODULES, include: ['src'] }),
      'src/server.ts': `import { createServer } from 'node:http';
        import { payOrder } from './orders';

export function serve(port: number) {
  return createServer((request, response) => payOrder(request.url!).then(() => response.end())).listen(port);
}\n`,
      'src/orders.ts': `import { createClient } from '@supabase/supabase-js';
const database = createClient(process.env.DATABASE_URL!, process.env.DATABASE_KEY!);

export async function payOrder(id: string) {
  await database.from('orders').update({ paid: true }).eq('id', id);
}\n`,
    },
    facts: [
      'component root',
      'function serve of root',
      'function payOrder of root',
      'src/server.ts imports src/orders.ts',
      'serve calls payOrder in src/orders.ts',
      'payOrder writes orders',
    ],
  },
  {
    name: 'an app beside its end-to-end tests, which are a package of their own',
    files: {
      'package.json': '{"name": "shop", "scripts": {"dev": "next dev"}, "dependencies": {"next": "16", "react": "19"}}',
      'next.config.ts': 'export default {};\n',
      'next-env.d.ts': '/// <reference types="next" />\n',
      'tsconfig.json': JSON.stringify({
        compilerOptions: { ...MODULES, jsx: 'preserve', paths: { '@/*': ['./*'] } },
        include: ['next-env.d.ts', '**/*.ts', '**/*.tsx'],
        exclude: ['node_modules'],
      }),
      'app/orders/[id]/page.tsx': `import { totalOf } from '@/lib/orders';

export default async function OrderPage({ params }: { params: Promise<{ id: string }> }) {
  return <h1>{totalOf((await params).id)}</h1>;
}\n`,
      'lib/orders.ts': 'export function totalOf(id: string) {\n  return id.length;\n}\n',
      'e2e/package.json': '{"name": "shop-e2e", "devDependencies": {"@playwright/test": "1"}}',
      'e2e/checkout.spec.ts': "import { signIn } from './steps';\n",
      'e2e/steps.ts': 'export function signIn() {}\n',
    },
    facts: [
      'component root',
      'component e2e',
      'page /orders/<id> of root',
      'function totalOf of root',
      'function signIn of e2e',
      'app/orders/[id]/page.tsx imports lib/orders.ts',
      'e2e/checkout.spec.ts imports e2e/steps.ts',
      'OrderPage calls totalOf in lib/orders.ts',
    ],
  },
  {
    name: 'an app whose tsconfig.json only refers to others',
    files: {
      'package.json': '{"name": "cart", "type": "module", "scripts": {"build": "tsc -b && vite build"}}',
      'index.html': '<div id="root"></div><script type="module" src="/src/main.tsx"></script>\n',
      'vite.config.ts': "import { defineConfig } from 'vite';\n\nexport default defineConfig({});\n",
      'tsconfig.json':
        '{"files": [], "references": [{"path": "./tsconfig.app.json"}, {"path": "./tsconfig.node.json"}]}',
      'tsconfig.app.json': JSON.stringify({
        compilerOptions: { ...MODULES, jsx: 'react-jsx', allowImportingTsExtensions: true },
        include: ['src'],
      }),
      'tsconfig.node.json': JSON.stringify({ compilerOptions: MODULES, include: ['vite.config.ts'] }),
      'src/main.tsx': `import { createRoot } from 'react-dom/client';
import { Cart } from './Cart.tsx';

createRoot(document.getElementById('root')!).render(<Cart />);\n`,
      'src/Cart.tsx': `import { loadLines } from './lines.ts';

export function Cart() {
  return <button onClick={() => loadLines()}>Load</button>;
}\n`,
      'src/lines.ts': `import { database } from './database.ts';

export async function loadLines() {
  return database.from('order_lines').select();
}\n`,
      'src/database.ts': `import { createClient } from '@supabase/supabase-js';

export const database = createClient(import.meta.env.VITE_URL, import.meta.env.VITE_KEY);\n`,
    },
    facts: [
      'component root',
      'function Cart of root',
      'function loadLines of root',
      'src/main.tsx imports src/Cart.tsx',
      'src/Cart.tsx imports src/lines.ts',
      'src/lines.ts imports src/database.ts',
      'Cart calls loadLines in src/lines.ts',
      'loadLines reads order_lines',
    ],
  },
  {
    name: 'a server in Go with its dependencies, and its website',
    files: {
      'go.mod': 'module example.com/shop\n\ngo 1.24\n\nrequire github.com/lib/pq v1.10.9\n',
      'cmd/shopd/main.go': `package main

import "example.com/shop/internal/orders"

func main() { serve(orders.Open()) }

func serve(store *orders.Store) {}\n`,
      'internal/orders/store.go': 'package orders\n\ntype Store struct{}\n\nfunc Open() *Store { return &Store{} }\n',
      'internal/orders/schema.sql': 'CREATE TABLE orders (id bigint PRIMARY KEY);\n',
      'vendor/modules.txt': '# github.com/lib/pq v1.10.9\n',
      'vendor/github.com/lib/pq/conn.go': 'package pq\n\ntype Driver struct{}\n\nfunc Open(name string) {}\n',
      'vendor/github.com/lib/pq/testdata/schema.sql': 'CREATE TABLE temp_pq (a int);\n',
      'web/package.json': '{"name": "shop-web"}',
      'web/src/cart.js': 'export function openCart() {}\n',
    },
    facts: [
      'component root',
      'component web',
      'function main of root',
      'function serve of root',
      'function Open of root',
      'function Store of root',
      'function openCart of web',
      'table orders',
    ],
  },
  {
    name: 'a schema for MySQL',
    files: {
      'composer.json': '{"name": "example/shop"}',
      'public/index.php': "<?php require __DIR__ . '/../vendor/autoload.php';\n",
      'database/schema.sql': `DROP TABLE IF EXISTS \`orders\`;
CREATE TABLE \`orders\` (
  \`id\` bigint unsigned NOT NULL AUTO_INCREMENT,
  PRIMARY KEY (\`id\`)
) ENGINE=InnoDB;

CREATE TABLE IF NOT EXISTS \`shop\`.\`order_lines\` (
  \`order_id\` bigint unsigned NOT NULL,
  CONSTRAINT \`fk_order\` FOREIGN KEY (\`order_id\`) REFERENCES \`orders\` (\`id\`)
);

CREATE OR REPLACE VIEW \`open_orders\` AS SELECT * FROM \`orders\`;\n`,
    },
    facts: ['component root', 'table orders', 'table order_lines', 'view open_orders'],
  },
  {
    name: 'an ASP.NET API with a base controller',
    files: {
      'Shop.sln': 'Microsoft Visual Studio Solution File, Format Version 12.00\n',
      'src/Shop.Api/Shop.Api.csproj': '<Project Sdk="Microsoft.NET.Sdk.Web" />\n',
      'src/Shop.Api/Controllers/ApiControllerBase.cs': `namespace Shop.Api.Controllers;

[ApiController]
[Route("api/v1/[controller]")]
public abstract class ApiControllerBase : ControllerBase
{
}\n`,
      'src/Shop.Api/Controllers/OrdersController.cs': `namespace Shop.Api.Controllers;

public class OrdersController(OrderStore orders) : ApiControllerBase
{
    [HttpGet("{id:int}")]
    public Order Load(int id) => orders.Find(id);
}\n`,
      'src/Shop.Api/Controllers/AccountController.cs': `using Example.Identity.Web;

namespace Shop.Api.Controllers;

public class AccountController : IdentityControllerBase
{
    [HttpPost("close")]
    public void Close() {}
}\n`,
    },
    facts: [
      'component src-Shop.Api',
      'function Load of src-Shop.Api',
      'function Close of src-Shop.Api',
      'api_route GET /Orders/Load of src-Shop.Api at /api/v1/orders/:param',
      'api_route POST /Account/Close of src-Shop.Api at null',
    ],
  },
];
