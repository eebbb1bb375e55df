/** A repository's own documents and the rule files of its coding agents. */
import { stripManagedSections } from '@tarrowind/shared/memory-section/managed-section.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { componentDirectory } from '../discovery/component-folders.ts';
import { type FolderTree, nameOf, pathIn } from '../folders/folder-tree.ts';
import type { MarkdownDoc, ScanComponent } from '../records.ts';

/**
 * In bytes on disk; a file of exactly this size is still taken.
 */
export const MAX_DOCUMENT_BYTES = 51_200;
const MAX_TOTAL_BYTES = 409_600;
const MAX_DOCUMENTS = 30;
const RULE_FILES = ['CLAUDE.md', 'AGENTS.md', '.cursorrules', '.windsurfrules'];
const DOCUMENT_FOLDERS = ['docs', 'doc', 'documentation', '.github'];

type Candidate = Pick<MarkdownDoc, 'path' | 'is_rule' | 'component_slug'>;

/**
 * Candidates that come first get the room. One that is too large is passed over and smaller ones
 * after it may still fit, but the full number of documents ends the search.
 */
export function collectMarkdownDocs(tree: FolderTree, components: readonly ScanComponent[]): MarkdownDoc[] {
  const documents = new Map<string, MarkdownDoc>();
  let totalBytes = 0;
  for (const { path, is_rule, component_slug } of candidates(tree, components)) {
    if (documents.size === MAX_DOCUMENTS) break;
    // A file that is missing or cannot be read counts as infinitely large and drops out at the
    // next check.
    const size = tree.status(path)?.size ?? Infinity;
    if (documents.has(path) || size > MAX_DOCUMENT_BYTES || totalBytes + size > MAX_TOTAL_BYTES) continue;
    // Done before the test for blank text, so a file that holds nothing but managed sections is
    // left out and uses up none of the total.
    const content = stripManagedSections(tree.read(path) ?? '');
    if (!content.trim()) continue;
    documents.set(path, { path, title: markdownTitle(content, nameOf(path)), content, is_rule, component_slug });
    totalBytes += size;
  }
  return [...documents.values()];
}

/**
 * Yields the root's files, then those of the document folders, then the components' rule files.
 * The last are named without a look at whether they exist, which the collector finds out by their
 * size.
 */
function* candidates(tree: FolderTree, components: readonly ScanComponent[]): Generator<Candidate> {
  for (const folder of ['', ...DOCUMENT_FOLDERS]) {
    for (const [name, kind] of tree.entries(folder)) {
      const path = pathIn(folder, name);
      // Compares the whole path, so this holds only for files at the root.
      const is_rule = RULE_FILES.includes(path);
      // The root's `README.md` is left to `offeredDocuments`, which reads it by itself;
      // `docs/README.md` passes here.
      const isDocument = /\.md$/i.test(name) && path !== 'README.md' && !isExcludedDocName(name);
      if (kind === 'file' && (is_rule || isDocument)) yield { path, is_rule, component_slug: null };
    }
  }
  for (const component of components) {
    const folder = componentDirectory(component);
    // An empty folder is the root, whose rule files were yielded above.
    if (!folder) continue;
    for (const name of RULE_FILES) yield { path: pathIn(folder, name), is_rule: true, component_slug: component.slug };
  }
}

function isExcludedDocName(name: string): boolean {
  // Most names match by their beginning, so `LICENSE-MIT.md` is excluded too. "security" and
  // "support" must be the whole name: `security-model.md` stays.
  return /^(license|changelog|code_of_conduct|contributing|pull_request_template|issue_template|(security|support)\.md$)/i.test(
    name,
  );
}

function markdownTitle(content: string, fileName: string): string {
  // Takes the first heading of level one on any line, after a byte order mark if there is one. "##
  // Part" does not match, since a blank must follow the first "#".
  const heading = /^\uFEFF?#[ \t]+(\S.*)/m.exec(content)?.[1];
  // Its keys go first, since the cut would disguise one.
  if (heading) return firstUnits(redactSecrets(heading.trim()).redacted, 120);
  // `das-öl.md` becomes "das öl" and then "Das Öl". The lookbehind knows letters of all scripts,
  // where `\b` would take "ö" for a boundary and raise letters inside a word.
  return fileName
    .replace(/\.md$/i, '')
    .replace(/[-_]+/g, ' ')
    .replace(/(?<![\p{L}\p{M}\p{N}])\p{L}/gu, (first) => first.toUpperCase());
}
