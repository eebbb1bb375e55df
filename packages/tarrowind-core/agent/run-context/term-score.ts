/** How well a document's title and path match a text. It runs here, so that the text never leaves the computer. */
import { turnWhenDue } from '@tarrowind/shared/async/rest.ts';
import { searchTerms } from '@tarrowind/shared/text/search-terms.ts';
import type { InventoryEntry } from './context-inventory.ts';

export interface ScoredEntry extends InventoryEntry {
  score: number;
}

const LEAST_LETTERS = 3;
const TITLE_POINTS = 3;
const PATH_POINTS = 1;

/** The entries that match at all, in their order. */
export async function scoreEntries(entries: InventoryEntry[], text: string): Promise<ScoredEntry[]> {
  const terms = await searchTerms(text, LEAST_LETTERS);
  const matches: ScoredEntry[] = [];
  for (const entry of entries) {
    // A long task against a large project makes some hundred million comparisons.
    await turnWhenDue();
    const title = entry.title.toLowerCase();
    const path = entry.path?.toLowerCase() ?? '';
    let score = 0;
    for (const term of terms) {
      if (title.includes(term)) score += TITLE_POINTS;
      if (path.includes(term)) score += PATH_POINTS;
    }
    if (score > 0) matches.push({ ...entry, score });
  }
  return matches;
}
