/*
 * The tests build a folder tree from paths and texts, collect its signals, and hand both to
 * component discovery. They then compare slugs, or the fields that describe a component, in the
 * order in which discovery returns them. The last test stops at the signals, since languages and
 * package managers need no components.
 */
import { mkdirSync } from 'node:fs';
import type { FolderContents } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test, vi } from 'vitest';
import { manyFiles, treeOf } from '../testing/scan-files.ts';
import { discoverComponents } from './components.ts';
import { collectSignals } from './signals.ts';

function componentsOf(files: FolderContents) {
  const tree = treeOf(files);
  return discoverComponents(tree, collectSignals(tree, 'shop'));
}

/**
 * The tree knows a manifest by its name alone, so an empty text is enough wherever only names and
 * places matter.
 */
const empty = (...paths: string[]) => Object.fromEntries(paths.map((path) => [path, '']));

// Each row gives a title, the paths and the slugs expected. Under "depth" a manifest eight folders
// down is found and one nine down is not. In "skipped folders" the plain file `c/.git` marks `c`
// as another repository, so its Gemfile does not count. In "equal slugs" both `a-b` and `a/b`
// would be called "a-b", which may appear only once.
test.each([
  ['one package', ['package.json'], ['root']],
  ['only what is ignored', ['.env', 'Dist/a.js', 'tests/a.ts'], []],
  [
    'nested packages',
    ['apps/web/package.json', 'apps/web/tools/go.mod', 'src/Api/Api.CSPROJ'],
    ['apps-web', 'apps-web-tools', 'src-Api'],
  ],
  [
    'skipped folders',
    ['packages/lib/Gemfile', 'a/packages/b/Gemfile', 'vendor/Gemfile', 'c/.git', 'c/Gemfile'],
    ['packages-lib'],
  ],
  ['depth', ['1/2/3/4/5/6/7/8/pom.xml', '1/2/3/4/5/6/7/8/9/pom.xml'], ['1-2-3-4-5-6-7-8']],
  [
    'a workspace without manifests',
    ['pnpm-workspace.yaml', 'services/mail/a.ts', 'apps/web/a.ts', 'apps/out/a.ts', 'apps/x.ts'],
    ['apps-web', 'services-mail'],
  ],
  ['an app whose workspace has settings only', ['pnpm-workspace.yaml', 'package.json', 'services/.keep'], ['root']],
  ['a program with its website', ['go.mod', 'main.go', 'web/package.json', 'web/a.ts'], ['root', 'web']],
  ['an app of pages with its tests', ['package.json', 'app/app.vue', 'e2e/package.json'], ['root', 'e2e']],
  [
    'a mere container',
    [
      'package.json',
      'jest.preset.js',
      'env.d.ts',
      'gulpfile.js',
      'scripts/release.js',
      'apps/a/package.json',
      'apps/a/a.ts',
      'vendor/a.js',
      'supabase/a.ts',
    ],
    ['apps-a', 'supabase'],
  ],
  ['an older package with its documentation', ['setup.py', 'shop/till.py', 'docs/requirements.txt'], ['root', 'docs']],
  ['a site in Python with its pages', ['Pipfile', 'manage.py', 'web/package.json'], ['root', 'web']],
  ['loose scripts beside a package', ['a.py', 'web/package.json'], ['web']],
  ['a database', ['supabase/config.toml'], ['root', 'supabase']],
  ['equal slugs', ['a-b/go.mod', 'a/b/go.mod', 'supabase/package.json'], ['a-b', 'supabase']],
])('components of %s', (_name, paths, slugs) => {
  expect(componentsOf(empty(...paths)).map(({ slug }) => slug)).toEqual(slugs);
});

test('a component is described by its README, else its manifest, else its folder', () => {
  const components = componentsOf({
    'a/package.json': '{"devDependencies": {"typescript": "7"}, "dependencies": {"tailwindcss": "4"}}',
    'a/README': ' First.\n\nSecond.',
    'b/package.json': '{"description": "The b"}',
    'c/package.json': '{ broken',
  });
  // `toMatchObject` ignores fields that are not named here, but the number and order of the
  // components must agree. The broken manifest of `c` must not fail the scan: its purpose falls
  // back to the folder's name.
  expect(components).toMatchObject([
    { name: 'a', path_pattern: 'a/**', purpose: 'First.', tech_stack: ['tailwind', 'typescript'] },
    { purpose: 'The b' },
    { purpose: 'c', tech_stack: [] },
  ]);
});

test('a package that Codex guards by an empty .git is still one of this repository', () => {
  const tree = treeOf(empty('web/package.json'));
  // This has to happen before discovery looks into `web`, because the tree keeps each listing
  // after its first look. A `.git` folder without entries does not make a nested repository,
  // whereas a filled one would.
  mkdirSync(tree.absolute('web/.git'));
  expect(discoverComponents(tree, collectSignals(tree, 'shop'))).toMatchObject([{ slug: 'web' }]);
});

test('of too many components the first are kept, with a warning', () => {
  // The mock keeps the warning out of the test's output and records it for the last expectation.
  const warn = vi.spyOn(console, 'error').mockImplementation(() => {});
  const packages = manyFiles(250, (number) => `${number}/go.mod`);
  const slugs = componentsOf({ ...packages, 'go.mod': '', 'main.go': '' }).map(({ slug }) => slug);
  // 250 packages less the 200 kept leave the 50 of the warning. The root has a program too, but
  // neither takes a place among the 200 nor counts in the 250.
  expect([slugs.length, slugs[0], slugs.at(-1)]).toEqual([200, '0000', '0199']);
  expect(warn).toHaveBeenCalledWith('[walker] 250 component roots found; capping at 200 — 50 skipped this scan.');
});

test('signals name languages and package managers in their fixed order', () => {
  // `c.TS` adds no language because extensions are compared as spelled, and `tests/d.go` lies in a
  // skipped folder. Two files stand for pip, which is named once. The blank repository name lets
  // the manifest's "till" through.
  const files = empty('a.py', 'b.cs', 'c.TS', 'tests/d.go', 'requirements.txt', 'pyproject.toml', 'yarn.lock');
  expect(collectSignals(treeOf({ ...files, 'package.json': '{"name": "till"}' }), '  ')).toMatchObject({
    languages: ['csharp', 'python'],
    package_managers: ['yarn', 'pip', 'nuget'],
    repo_name: 'till',
  });
});
