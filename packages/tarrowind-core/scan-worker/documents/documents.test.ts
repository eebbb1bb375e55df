/*
 * Both tests run the collected Markdown documents through the choice of what is offered, with
 * `web` as the single component. The first settles which files pass, their titles and their order;
 * the second settles the limits on size, total and number.
 */
import type { FolderContents } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import type { ScanComponent } from '../records.ts';
import { manyFiles, treeOf } from '../testing/scan-files.ts';
import { collectMarkdownDocs } from './markdown-docs.ts';
import { offeredDocuments } from './offered-documents.ts';

function offered(files: FolderContents) {
  const tree = treeOf(files);
  return offeredDocuments(tree, collectMarkdownDocs(tree, [{ slug: 'web', path_pattern: 'web/**' } as ScanComponent]));
}

test('offers the README, the documents and the rule files, but no boilerplate', () => {
  const documents = offered({
    'README.md': '# Shop',
    '.cursorrules': 'Be brief.',
    'CHANGELOG.md': 'x',
    'security.md': 'x',
    'blank.md': ' \n',
    'getting-started.MD': '## Only a subheading',
    'docs/CONTRIBUTING.md': 'x',
    'docs/CLAUDE.md': 'text\n#  The title \r\n',
    'docs/deep/a.md': 'x',
    '.github/das-öl.md': 'x',
    'web/AGENTS.md': 'x',
    'web/other.md': 'x',
  });
  // `docs/CLAUDE.md` is no rule file, as only the root and the components' folders have those.
  // `docs/deep/a.md` is missing because document folders are not searched further down, and
  // `web/other.md` because a component adds rule files only.
  expect(documents.map(({ path, title, is_rule, component_slug }) => [path, title, is_rule, component_slug])).toEqual([
    ['README.md', 'README.md', false, null],
    ['.cursorrules', '.Cursorrules', true, null],
    ['getting-started.MD', 'Getting Started', false, null],
    ['docs/CLAUDE.md', 'The title', false, null],
    ['.github/das-öl.md', 'Das Öl', false, null],
    ['web/AGENTS.md', 'AGENTS', true, 'web'],
  ]);
});

test('keeps to its limits, and lists a README in lower case once', () => {
  // Eight files make 400,000 bytes and a ninth would pass the total of 409,600, yet the single
  // byte of `readme.md` still fits. `a.md` is one byte over the limit for a document.
  const large = manyFiles(9, (number) => `a${number}.md`, 'x'.repeat(50_000));
  const paths = offered({ ...large, 'a.md': 'x'.repeat(51_201), 'readme.md': 'x' }).map(({ path }) => path);
  expect(paths).toEqual([...Object.keys(large).slice(0, 8), 'readme.md']);
  expect(offered(manyFiles(31, (number) => `docs/${number}.md`, 'x'))).toHaveLength(30);
});
