import { turnWhenDue } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { searchTerms } from '@tarrowind/shared/text/search-terms.ts';
import type { SyncedDocument } from './load-documents.ts';

const DEFAULT_HITS = 8;
const DEFAULT_READS = 20;
const MAX_COUNTED_MATCHES = 5;
const MAX_EXCERPT_UNITS = 160;
const LEAST_LETTERS = 2;

export interface DocumentFilter {
  /** All kinds when absent or empty. */
  kinds?: readonly unknown[] | undefined;
  limit?: number | undefined;
}

export interface SearchHit extends Omit<SyncedDocument, 'content'> {
  matched_via: 'local-text';
  score: number;
  excerpt: string;
}

/** The documents that hold words of the query, best first. */
export async function searchSyncedDocuments(
  documents: SyncedDocument[],
  query: string,
  { kinds, limit = DEFAULT_HITS }: DocumentFilter = {},
): Promise<SearchHit[]> {
  const terms = await searchTerms(query, LEAST_LETTERS);
  if (terms.length === 0) return [];
  const matches: { document: SyncedDocument; score: number }[] = [];
  for (const document of ofKinds(documents, kinds)) {
    // A whole prompt as the query takes long to score, and other hooks must be served meanwhile.
    await turnWhenDue();
    const score = scoreOf(document, terms);
    if (score > 0) matches.push({ document, score });
  }
  matches.sort((a, b) => b.score - a.score || byPath(a.document, b.document));
  return matches.slice(0, limit).map(({ document: { content, ...fields }, score }) => ({
    ...fields,
    matched_via: 'local-text',
    score,
    excerpt: excerptOf(content, terms),
  }));
}

/** The one document with this id or, without an id, those of the given kinds by path. */
export function readSyncedDocuments(
  documents: SyncedDocument[],
  { document_id, kinds, limit = DEFAULT_READS }: DocumentFilter & { document_id?: unknown } = {},
): SyncedDocument[] {
  if (document_id) return documents.filter(({ id }) => id === document_id).slice(0, 1);
  return ofKinds(documents, kinds).toSorted(byPath).slice(0, limit);
}

function ofKinds(documents: SyncedDocument[], kinds: DocumentFilter['kinds']): SyncedDocument[] {
  return kinds?.length ? documents.filter(({ kind }) => kinds.includes(kind)) : documents;
}

function byPath(a: SyncedDocument, b: SyncedDocument): number {
  return compareTexts(a.path, b.path);
}

function scoreOf(document: SyncedDocument, terms: string[]): number {
  const title = document.title.toLowerCase();
  const path = document.path.toLowerCase();
  const content = document.content.toLowerCase();
  let score = 0;
  for (const term of terms) {
    score += (title.includes(term) ? 3 : 0) + (path.includes(term) ? 2 : 0) + countMatches(content, term);
  }
  return score;
}

function countMatches(text: string, term: string): number {
  let count = 0;
  for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + term.length)) {
    if (++count === MAX_COUNTED_MATCHES) break;
  }
  return count;
}

/** Looks line by line: lower case may change a text's length, so a position in it is none in the original. */
function excerptOf(content: string, terms: string[]): string {
  const lowerCase = content.toLowerCase();
  const term = terms.find((candidate) => lowerCase.includes(candidate));
  const lines = content.split(/\r?\n/);
  const line = term
    ? lines.find((text) => text.toLowerCase().includes(term))?.trim()
    : lines.find((text) => text.trim());
  if (!line) return '';
  return line.length > MAX_EXCERPT_UNITS ? `${firstUnits(line, MAX_EXCERPT_UNITS - 1)}…` : line;
}
