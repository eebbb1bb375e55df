/*
 * Runs `withLentPackages` and `takeBackPackages` against real Git repositories, worktrees and
 * child processes in temporary folders. Some tests go through the tool that `codingRun` prepares;
 * the others lay out a checkout with a worktree beside it by `besideCheckout` and call the
 * functions directly. Most of them look at the worktree while the callback runs, and compare
 * pictures or listings of the folders afterwards, since a loan may neither stay behind nor change
 * the checkout. The last tests cover two loans at once and processes that die during one.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { pictureOf } from '@tarrowind/shared/testing/folder-picture.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { takeBackPackages, withLentPackages } from './lent-packages.ts';
import { codingRun, edit } from './testing/coding-run.ts';
import { git, repositoryWith } from './testing/repository.ts';

const PRICE_TEST = 'packages/shop/price.test.cjs';
/**
 * `...PROGRAM` is a placeholder that each case replaces by the arguments of `execFileSync`.
 * `mkdirSync` is not recursive here, so it throws if `.cache` is already there: npm's checkout has
 * one, and exit code 0 therefore also shows that it was not lent. The last step stages everything
 * from the root, as a careless test might, while the loan is in place.
 */
const PRICE_TEST_TEXT = `
  const { execFileSync } = require('node:child_process');
  const { mkdirSync, writeFileSync } = require('node:fs');
  const { join } = require('node:path');
  console.log('price', require('money') + require('@kiosk/tax'));
  console.log('program', String(execFileSync(...PROGRAM, { cwd: __dirname })));
  mkdirSync(join(__dirname, '../../node_modules/.cache'));
  writeFileSync(join(__dirname, '../../node_modules/.cache/prices'), '');
  execFileSync('git', ['add', '--all', '../..'], { cwd: __dirname });`;
/** Nothing in it keeps Git from taking in what is installed. */
const MONOREPO = {
  'package.json': '{ "workspaces": ["packages/*"] }',
  'packages/tax/package.json': '{ "name": "@kiosk/tax" }',
  'packages/tax/index.js': 'console.log(module.exports = 20)',
  'packages/shop/package.json': '{ "name": "@kiosk/shop" }',
};

function link(folder: string, links: Record<string, string>): void {
  for (const [path, target] of Object.entries(links)) {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    symlinkSync(target, join(folder, path));
  }
}

const INSTALLERS = {
  // A flat layout, in which `money` finds `coins` beside it. The program in `.bin` leads through
  // the link of its package, so in a worktree it reaches the edited `tax` only if that link does.
  npm(repository: string) {
    writeFiles(repository, {
      'node_modules/.package-lock.json': '{}',
      'node_modules/money/index.js': "module.exports = require('coins');",
      'node_modules/coins/index.js': 'module.exports = 100;',
      'node_modules/.cache/old': '',
    });
    link(repository, {
      'node_modules/@kiosk/tax': '../../packages/tax',
      'node_modules/.bin/tax': '../@kiosk/tax/index.js',
    });
  },
  // The packages lie in the store, and `packages/shop` has only links to them. Node resolves a
  // link to its real path first, so `money` finds the `coins` that is linked beside it there. The
  // `tax` script works out its folder by `readlink -f`: were it lent as a link, it would start the
  // checkout's `tax` and print 20.
  pnpm(repository: string) {
    const store = 'node_modules/.pnpm/money@1.0.0/node_modules';
    writeFiles(repository, {
      'node_modules/.modules.yaml': '',
      [`${store}/money/index.js`]: "module.exports = require('coins');",
      'node_modules/.pnpm/coins@1.0.0/node_modules/coins/index.js': 'module.exports = 100;',
      'packages/shop/node_modules/.bin/tax':
        'basedir=$(dirname "$(readlink -f "$0")"); exec node "$basedir"/\'../../../tax/index.js\'',
    });
    link(repository, {
      [`${store}/coins`]: '../../coins@1.0.0/node_modules/coins',
      'packages/shop/node_modules/money': `../../../${store}/money`,
      'packages/shop/node_modules/@kiosk/tax': '../../../tax',
    });
  },
};

// Both programs are started from `packages/shop`: npm has put its one at the root, pnpm in the
// package itself.
test.each([
  ['npm', "'node', ['../../node_modules/.bin/tax']"],
  ['pnpm', "'sh', ['node_modules/.bin/tax']"],
] as const)(
  'a model’s test finds what %s has installed, judges the edited package, and leaves nothing',
  async (installer, program) => {
    const run = await codingRun({ ...MONOREPO, [PRICE_TEST]: PRICE_TEST_TEXT.replace('...PROGRAM', program) });
    INSTALLERS[installer](run.repository);
    const checkout = pictureOf(run.repository, /^\.git/);
    const { act, root } = await run.toolWith().prepare();
    // Changes the tax from 20 to 7 in the worktree alone. The test must then print 100 + 7 = 107;
    // 120 would mean that it had loaded the checkout's package.
    await act(edit('packages/tax/index.js', MONOREPO['packages/tax/index.js'], 'console.log(module.exports = 7)'));

    expect(await act({ action: 'command', args: ['--test', PRICE_TEST], files: [PRICE_TEST] })).toMatchObject({
      exitCode: 0,
      stdout: expect.stringMatching(/price 107\n(.*\n)*program 7\n/),
    });
    // `--ignored` matters, for the lent folder hides itself by its own `.gitignore`, and a plain
    // status would not show one that was left. What remains is the edit, staged by the test's `git
    // add`.
    expect(git(root, 'status', '--short', '--ignored')).toBe('M  packages/tax/index.js');
    // The one entry is the worktree, so the loan's folder beside it is gone, too.
    expect(readdirSync(run.parentDirectory)).toHaveLength(1);
    expect(pictureOf(run.repository, /^\.git/)).toEqual(checkout);
  },
);

test('a script is lent packages if its name says that it is a test, for others may install some', async () => {
  // Read as a glob pattern, `[id]` would stand for a single letter, `i` or `d`, and not match this
  // folder.
  const [price, install] = ['app/[id]/price.test.cjs', 'app/install.cjs'];
  const run = await codingRun({ [price]: "require('money')", [install]: "require('money')" });
  writeFiles(run.repository, { 'node_modules/money/index.js': '' });
  const { act } = await run.toolWith().prepare();
  expect(await act({ action: 'command', args: [price], files: [price] })).toMatchObject({ exitCode: 0 });
  // Without a loan `require('money')` throws, and Node exits with 1.
  expect(await act({ action: 'command', args: [install], files: [install] })).toMatchObject({ exitCode: 1 });
});

/** With packages in the checkout that no Git ignores, and a worktree beside it. */
function besideCheckout(folder = temporaryFolder()) {
  const repository = repositoryWith(folder, MONOREPO);
  // The worktree has the folder `trees` to itself, so a loan's folder, `trees/worktree.lent`, lies
  // in there as well.
  const root = join(folder, 'trees/worktree');
  git(repository, 'worktree', 'add', '--detach', root);
  // Written after the worktree was added, and only to the checkout: once at the root, once in the
  // package `shop`.
  for (const place of ['', 'packages/shop/']) writeFiles(repository, { [`${place}node_modules/money/index.js`]: '' });
  return { repository, root };
}

// Each case fills a place where a loan would go. The link to `/nowhere` is there because a check
// that follows links would take its place for free. In the first three, the root's `node_modules`
// is taken and `package.json` names workspaces, so nothing is lent at all; in the last, the root
// still gets its loan.
test.each<[string, (root: string, elsewhere: string) => void]>([
  ['packages of its own', (root) => writeFiles(root, { 'node_modules/own/index.js': '' })],
  ['a link in their place', (root, elsewhere) => symlinkSync(elsewhere, join(root, 'node_modules'))],
  ['a link that leads nowhere', (root) => symlinkSync('/nowhere', join(root, 'node_modules'))],
  [
    'a link in place of a package',
    (root, elsewhere) => {
      // Git's index still lists `packages/shop/package.json` after this, so lending does come to
      // the folder and has to notice that it now leads out of the worktree.
      rmSync(join(root, 'packages/shop'), { recursive: true });
      symlinkSync(elsewhere, join(root, 'packages/shop'));
    },
  ],
])('a worktree keeps %s, and nothing is changed where links lead', async (_, layOut) => {
  const worktree = besideCheckout();
  const elsewhere = temporaryFolder();
  writeFiles(elsewhere, { 'package.json': '{}', 'mine/index.js': '' });
  layOut(worktree.root, elsewhere);
  const picture = () => [worktree.root, worktree.repository, elsewhere].map((folder) => pictureOf(folder, /^\.git/));
  const before = picture();
  await withLentPackages(worktree, async () => {
    expect(pictureOf(elsewhere)).toEqual(before[2]);
    for (const place of ['node_modules', 'packages/shop/node_modules']) {
      const lent = join(worktree.root, place);
      // Only a lent folder holds `money`. Taking the loan back must remove this link itself and
      // not empty the folder that it leads to.
      if (existsSync(join(lent, 'money'))) symlinkSync(elsewhere, join(lent, 'linked-by-the-test'));
    }
  });
  expect(picture()).toEqual(before);
});

/** Each tells the project that it finds from where it lies, and then writes there, as `prisma generate` does. */
const finding = (way: string) =>
  `module.exports = require('node:path').join(__dirname, '${way}'); require('node:fs').writeFileSync(__filename, '');`;

test.each([
  ['npm', '', '', '..'],
  ['pnpm', 'packages/shop', '.pnpm/one@1.0.0/node_modules/', '../../../..'],
])('what %s has installed finds the worktree, where it looks for the project', async (_, place, store, up) => {
  const { repository, root } = besideCheckout();
  const packages = join(repository, 'node_modules');
  const others = ['nestjs-prisma', 'app-root-path', 'rootpath', 'module-alias'];
  const names = ['@prisma/client-orders', '@prisma/client', 'typeorm', ...others];
  // `typeorm` has an `app-root-path` of its own inside, which Node prefers to the one beside it.
  // `unsaid` is needed without being named as a dependency: with pnpm it lies in
  // `.pnpm/node_modules`, which Node reaches by climbing up from the package.
  writeFiles(packages, {
    '@prisma/client-orders/index.js': finding('../../..'),
    [`${store}.prisma/client/index.js`]: finding(`../../${up}`),
    [`${store}@prisma/client/index.js`]: "require('./runtime/client.js'); module.exports = require('.prisma/client');",
    [`${store}@prisma/client/runtime/client.js`]: "require('beside')",
    [`${store}beside/index.js`]: '',
    [`${store}typeorm/index.js`]: "module.exports = require('./connection/ConnectionOptionsReader.js');",
    [`${store}typeorm/connection/ConnectionOptionsReader.js`]: "module.exports = require('app-root-path');",
    [`${store}typeorm/connection/ConnectionManager.js`]: '',
    ...Object.fromEntries(others.map((name) => [`${store}${name}/index.js`, finding(`../${up}`)])),
    [`${store}typeorm/node_modules/app-root-path/index.js`]: finding(`../../../${up}`),
    [`${store}nestjs-prisma/index.js`]: `require('further'); require('unsaid'); ${finding(`../${up}`)}`,
    [`${store}nestjs-prisma/node_modules/further/index.js`]: '',
    [`${store && '.pnpm/node_modules/'}unsaid/index.js`]: '',
  });
  // The first name is left out, for it lies directly in the root's `node_modules` in both cases
  // and is found from further in by climbing.
  const links = names.slice(1).map((name) => [name, join(packages, store, name)]);
  if (store) link(join(repository, place, 'node_modules'), Object.fromEntries(links));
  const before = pictureOf(repository, /^\.git/);
  await withLentPackages({ root, repository }, async () => {
    const code = `console.log(JSON.stringify(${JSON.stringify(names)}.map((name) => require(name))))`;
    // A process of its own resolves the names from the worktree, with no modules loaded before.
    const found = execFileSync(process.execPath, ['-e', code], { cwd: join(root, place), encoding: 'utf8' });
    // A package that was merely linked would export the checkout's path instead, and its write
    // would show in the picture below.
    expect(JSON.parse(found)).toEqual(names.map(() => root));
    const inside = 'nestjs-prisma/node_modules/further';
    const shared = ['@prisma/client/runtime', 'typeorm/connection/ConnectionManager.js', `${inside}/index.js`];
    for (const part of shared) {
      expect(lstatSync(join(root, place, 'node_modules', part)).isSymbolicLink()).toBe(true);
    }
    // Through a link, npm would empty the checkout's.
    expect(lstatSync(join(root, place, 'node_modules', inside)).isDirectory()).toBe(true);
  });
  // Each `finding` module has emptied the file it was loaded from, so an unchanged checkout proves
  // that these were copies.
  expect(pictureOf(repository, /^\.git/)).toEqual(before);
});

test('TypeORM loads what lies beside it in a store that we don’t know', async () => {
  const worktree = besideCheckout();
  // This store has no dot folder under `node_modules`, so `IN_STORE` does not recognise it.
  // `typeorm` has to stay a link: from its real path Node finds `tslib` beside it, from a copy in
  // the worktree it would not.
  const store = temporaryFolder();
  writeFiles(store, { 'node_modules/typeorm/index.js': "require('tslib')", 'node_modules/tslib/index.js': '' });
  link(worktree.repository, { 'node_modules/typeorm': join(store, 'node_modules/typeorm') });
  // `execFileSync` throws if the process fails, so the test needs no `expect`.
  const load = async () => execFileSync(process.execPath, ['-e', "require('typeorm')"], { cwd: worktree.root });
  await withLentPackages(worktree, load);
});

// Each `way` ends the double quote that the script opens before it. `basedir` comes from the path
// by which the script was started, and the worktree has no `.pnpm`, so a plain copy would look for
// `tsc.js` in vain; the lent script runs the checkout's by its full path.
test.each([
  ['10, at the root', '', '$basedir/../.pnpm/tsc@5/node_modules/tsc/tsc.js"'],
  ['10, further in', 'packages/shop/', '$basedir/../../../../node_modules/.pnpm/tsc@5/node_modules/tsc/tsc.js"'],
  ['12', 'packages/shop/', `$basedir"/'../../../../node_modules/.pnpm/tsc@5/node_modules/tsc/tsc.js'`],
])('a program starts that was installed by pnpm %s', async (_, place, way) => {
  // Quotes, `$b`, backticks and a backslash mean something to a shell, so the path survives in the
  // lent script only if it is quoted.
  const folder = join(temporaryFolder(), 'a "$b" `c` \\');
  mkdirSync(folder);
  const { repository, root } = besideCheckout(folder);
  writeFiles(repository, {
    'node_modules/.pnpm/tsc@5/node_modules/tsc/tsc.js': "console.log('Version 5')",
    [`${place}node_modules/.bin/tsc`]: `basedir=\${0%/*}; exec node "${way}`,
  });
  const program = `${place}node_modules/.bin/tsc`;
  // As in a workflow's check, which has no other programs on its path.
  const env = { PATH: dirname(process.execPath) };
  // The shell is named in full because `PATH` holds nothing but Node's folder.
  const start = async () => execFileSync('/bin/sh', [program], { cwd: root, encoding: 'utf8', env });
  expect(await withLentPackages({ root, repository }, start)).toBe('Version 5\n');
});

test.each([
  ['npm names as workspaces', { 'package.json': '{ "workspaces": ["packages/*"] }' }, false],
  ['pnpm names as workspaces', { 'package.json': '{}', 'pnpm-workspace.yaml': 'packages: ["packages/*"]' }, false],
  ['are installed by themselves', { 'package.json': '{}', 'pnpm-workspace.yaml': 'autoInstallPeers: true' }, true],
])(
  'beside what a worktree has installed at its root, older packages are lent to those that %s',
  async (_, files, isLent) => {
    const { repository, root } = besideCheckout();
    // Replaces the `package.json` that the worktree got from the monorepo, so `{}` takes its
    // workspaces away. The root keeps its own packages in all cases; what differs is whether
    // `shop` gets the checkout's.
    writeFiles(root, { ...files, 'node_modules/money/index.js': '' });
    await withLentPackages({ root, repository }, async () => {
      expect(existsSync(join(root, 'packages/shop/node_modules'))).toBe(isLent);
    });
  },
);

test('packages that cannot be read keep back neither the others nor the test', async () => {
  const worktree = besideCheckout();
  rmSync(join(worktree.repository, 'node_modules'), { recursive: true });
  // A link to itself: it is there, but reading it fails. The loan for `packages/shop` must be made
  // all the same.
  symlinkSync('node_modules', join(worktree.repository, 'node_modules'));
  const lent = await withLentPackages(worktree, async () => readdirSync(join(worktree.root, 'packages/shop')));
  expect(lent).toContain('node_modules');
});

test('of two tests at once in one worktree, the first to end leaves the other its packages', async () => {
  const worktree = besideCheckout();
  const money = join(worktree.root, 'node_modules/money/index.js');
  // Each stands for a running test, which ends when its promise is resolved here.
  const ends = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const tests = ends.map(({ promise }) => withLentPackages(worktree, () => promise));
  // Lending takes a while after the call, so wait until the packages are there before ending the
  // first test.
  await expect.poll(() => existsSync(money)).toBe(true);
  ends[0]!.resolve();
  await tests[0];
  // The second test is still counted under this root, and only the last one to end takes the
  // packages back.
  expect(existsSync(money)).toBe(true);
  ends[1]!.resolve();
  await tests[1];
  expect(readdirSync(worktree.root)).not.toContain('node_modules');
});

test('wherever a kill cuts a loan off, Git sees none of it, and the next one is whole and goes again', async () => {
  // Each step gets only the folder, so the paths are worked out from it anew.
  const worktreeIn = (folder: string) => ({
    repository: join(folder, 'repository'),
    root: join(folder, 'trees/worktree'),
  });
  await crashAtEveryEffect({
    prepare(folder) {
      besideCheckout(folder);
      // Leaves the root's packages as the only ones to lend, and so fewer effects at which to cut.
      rmSync(join(folder, 'repository/packages/shop/node_modules'), { recursive: true });
    },
    work: (folder) => withLentPackages(worktreeIn(folder), async () => {}),
    async recover(folder) {
      const worktree = worktreeIn(folder);
      // Has to come before the next loan, which starts by clearing away what the last one left.
      expect(git(worktree.root, 'status', '--short', '--untracked-files=all')).toBe('');
      await withLentPackages(worktree, async () => {
        expect(readdirSync(join(worktree.root, 'node_modules'))).toContain('money');
      });
    },
    samplePairs: true,
    pairStride: 4,
    // `trees` holds both the worktree and the loan's folder, so files left in either would show
    // here.
    outcome: (folder) => Object.keys(readFiles(join(folder, 'trees'))),
  });
});

test('what an app that was killed in a test has left is gone after the next start', async () => {
  const run = await codingRun(MONOREPO);
  INSTALLERS.npm(run.repository);
  const { record, root } = await run.toolWith().prepare();
  // The loan needs a process of its own: SIGKILL cannot be caught, so the `finally` that takes
  // packages back does not run, and the count of running tests dies with the process.
  const code = `import { takeBackPackages, withLentPackages } from '${new URL('lent-packages.ts', import.meta.url)}';
    const test = () => new Promise(() => setInterval(console.log, 100, 'at work'));
    await withLentPackages(${JSON.stringify(record)}, test);`;
  const app = spawn(process.execPath, ['--input-type=module', '-e', code]);
  // The test prints only once it runs, which is after lending, so the first output means that the
  // loan is in place.
  await once(app.stdout, 'data');
  app.kill('SIGKILL');
  await once(app, 'exit');
  expect(readdirSync(root)).toContain('node_modules');
  git(root, 'add', '--all');
  // Although everything was added, nothing is staged: the mark in the `.gitignore` covers the
  // whole folder, itself included.
  expect(git(root, 'status', '--short')).toBe('');

  // Takes the folder that holds the worktrees, and finds the one to clear by the `.lent` folder
  // beside it.
  await takeBackPackages(run.parentDirectory);
  expect([readdirSync(root), readdirSync(run.parentDirectory)]).toEqual([
    ['.git', 'package.json', 'packages'],
    [basename(root)],
  ]);
});
