/** The folders that are scanned: real sources from pinned npm packages, and made-up ones of a chosen size. */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';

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
  if (existsSync(corpus)) return corpus;
  const unfinished = `${corpus}.part`;
  rmSync(unfinished, { recursive: true, force: true });
  for (const [name, folderName, leftOut] of PACKAGES) {
    const folder = join(unfinished, 'packages', folderName);
    mkdirSync(folder, { recursive: true });
    const archive = execFileSync('npm', ['pack', name, '--silent', '--ignore-scripts'], {
      cwd: homedir(),
      encoding: 'utf8',
    });
    execFileSync('tar', ['xzf', join(homedir(), archive.trim()), '-C', folder, '--strip-components=1']);
    for (const path of globSync([...leftOut, '**/*.map', '**/tsconfig*.json'], { cwd: folder })) {
      rmSync(join(folder, path), { recursive: true, force: true });
    }
    if (!name.startsWith('com.')) writeFileSync(join(folder, 'tsconfig.json'), TSCONFIG);
  }
  renameSync(unfinished, corpus);
  return corpus;
}

/** A new folder in the home, of `count` files. */
export function madeFolder(
  name: string,
  count: number,
  fileOf: (index: number) => [path: string, text: string],
): string {
  const folder = join(homedir(), name);
  writeFiles(folder, Object.fromEntries(Array.from({ length: count }, (_, index) => fileOf(index))));
  return folder;
}

export function goFile(index: number): [string, string] {
  const path = `service${index % 40}/${index < 40 ? 'go.mod' : `part${Math.floor(index / 1000)}/f${index}.go`}`;
  return [path, `func Step${index}(total int) int {\n${'\ttotal += total / 7 // interest\n'.repeat(100)}}\n`];
}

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
  const texts = globSync(join(corpus, '**/*.cs'))
    .sort()
    .map((file) => readFileSync(file, 'utf8'));
  return (index) => [`p${index % 20}/F${index}.cs`, texts[index % texts.length]!];
}
