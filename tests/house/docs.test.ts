/*
 * Looks for paths in the pages of `docs` that no longer exist in the repository. `pathsNamedIn`
 * collects them from a page's first fenced block and from its inline code, and `missingPaths`
 * keeps those with which no existing path ends.
 */
import { globSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { expect, test } from 'vitest';

const REPOSITORY = join(import.meta.dirname, '../..');

/** The paths in a page's tree, and those in its text, which may lack their beginning and their ".ts". */
function pathsNamedIn(page: string): string[] {
  // The piece after the first fence is the tree. A page without a fence has an empty one.
  const [, tree = ''] = page.split('```');
  let folder = '';
  const inTree = [...tree.matchAll(/^( *)([^\s,]+(?:, [^\s,]+)*)/gm)].flatMap(([, indent, names = '']) => {
    if (!indent) folder = names;
    // An indented line belongs to the last line without indent: under `app/`, the names `a.ts, b/`
    // become `app/a.ts` and `app/b/`. The description after them is not matched, as no comma leads
    // to it.
    return indent ? names.split(', ').map((name) => folder + name) : names;
  });
  // Inline code counts only with a slash or a `.ts` or `.tsx` ending, and a bare file name needs
  // two characters before it. So `word` and `x.ts` are passed over.
  const inText = [...page.matchAll(/`([\w-]+(?:\/[\w.-]+)+|[\w-]{2,}\.tsx?)`/g)].map(([, path = '']) => path);
  return [...inTree, ...inText].map((path) => path.replace(/\/$/, ''));
}

function missingPaths(page: string, paths: readonly string[]): string[] {
  // The slash in front makes a match begin at a whole name: `a.ts` fits `app/a.ts` but not
  // `app/data.ts`.
  const all = paths.map((path) => `/${path.replaceAll(sep, '/')}`);
  return pathsNamedIn(page).filter(
    (named) => !all.some((path) => path.endsWith(`/${named}`) || path.endsWith(`/${named}.ts`)),
  );
}

test('the pages name no path that is gone', () => {
  const pages = globSync('docs/*.md', { cwd: REPOSITORY }).map((page) => readFileSync(join(REPOSITORY, page), 'utf8'));
  const folders = '{app,bench,packages,platform,scripts,stand-ins,tests}/**';
  const paths = globSync(folders, { cwd: REPOSITORY, exclude: ['**/node_modules'] });
  const some = ['app/main.ts', 'shell/gate', 'drivers.ts', 'memory/agents'];
  // Had the patterns stopped finding paths, the next check would pass with nothing to look at.
  expect(pages.flatMap(pathsNamedIn)).toEqual(expect.arrayContaining(some));
  expect(pages.flatMap((page) => missingPaths(page, paths))).toEqual([]);
});

test('finds a path that is gone, in the tree and in the text', () => {
  const page =
    '```\napp/     the app\n  a.ts, b/   `c/d`\n  e/\n```\n`app/a.ts`, `b/f`, `b/gone`, `lost.ts`, `x.ts`, `word`';
  expect(missingPaths(page, ['app', 'app/a.ts', 'app/b', 'app/b/f.ts', 'e'])).toEqual([
    'app/e',
    'c/d',
    'b/gone',
    'lost.ts',
  ]);
});
