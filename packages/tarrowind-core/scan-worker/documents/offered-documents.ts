/** The documents among which the person chooses. They go to the app, never into the payload. */
import { readFileSync } from 'node:fs';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { FolderTree } from '../folders/folder-tree.ts';
import type { MarkdownDoc, ScanDocument } from '../records.ts';
import { MAX_DOCUMENT_BYTES } from './markdown-docs.ts';

export function offeredDocuments(tree: FolderTree, markdownDocs: readonly MarkdownDoc[]): ScanDocument[] {
  // The workspace's contract has a sync of its own.
  const documents = markdownDocs.filter(({ path }) => path.toLowerCase() !== 'contract.md').map(describe);
  const readme = readRootReadme(tree);
  const isListed = documents.some(({ path }) => path.toLowerCase() === readme?.path.toLowerCase());
  return readme && !isListed ? [readme, ...documents] : documents;
}

/** A README that is there but cannot be read fails the scan: it would otherwise count as deleted. */
function readRootReadme(tree: FolderTree): ScanDocument | undefined {
  for (const path of ['README.md', 'readme.md', 'README']) {
    if (tree.kindOf(path) !== 'file' || (tree.status(path)?.size ?? Infinity) > MAX_DOCUMENT_BYTES) continue;
    try {
      const content = readFileSync(tree.absolute(path), 'utf8');
      return describe({ path, title: path, content, is_rule: false, component_slug: null });
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
  return undefined;
}

function describe({ path, title, content, is_rule, component_slug }: MarkdownDoc): ScanDocument {
  const preview = firstUnits(content.replace(/\s+/g, ' ').trim(), 320);
  return { path, title, size: Buffer.byteLength(content), preview, is_rule, component_slug };
}
