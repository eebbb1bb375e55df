/** A computer without state finds its notes among the service's documents, none of which has the very same text. */
import { tokenSet } from '@tarrowind/core/memory/consolidation/similarity.ts';
import { contentHash } from '@tarrowind/core/memory/host-files/text-identity.ts';
import type { LiveDocument } from '@tarrowind/core/memory/sync/live-documents.ts';
import { indexNoteDocuments } from '@tarrowind/core/memory/sync/matching/alike-notes.ts';
import type { Figure } from '../figure.ts';
import { mediansInTurns, timed } from '../measuring/samples.ts';
import { WORDS_OF_A_FILE, words } from './crowded-home.ts';

export async function measureMatching(): Promise<Figure> {
  // The reference splits the same kind of texts, in pairs of its own, so neither side gains from
  // what the other has already worked through.
  const [value, bare] = await mediansInTurns(3, matching, () => {
    const pairs = newPairs();
    return timed(() => pairs.map(({ text, document }) => [tokenSet(text.body), tokenSet(document.content)]));
  });
  const name = 'matching 1,000 notes with 1,000 documents';
  return { name, unit: 'ms', value, reference: { name: 'splitting into words', value: bare } };
}

function matching(): Promise<number> {
  const pairs = newPairs();
  // The time covers building the index as well as the 1,000 lookups, but not the making of the
  // pairs.
  return timed(async () => {
    const findAlike = await indexNoteDocuments(pairs.map(({ document }) => document));
    for (const { text, document } of pairs) {
      // `includes` compares by identity, so `findAlike` has to answer the very objects that were
      // indexed; an equal copy would count as a miss.
      if (!findAlike({ text }).includes(document))
        throw new Error('A note missed its document, so the time says nothing.');
    }
  });
}

function newPairs() {
  return Array.from({ length: 1000 }, () => {
    const [title, content] = [words(4), words(WORDS_OF_A_FILE)];
    const body = `${content} ${words(20)}`;
    // The cast hides that only these three fields exist. Should the matching come to read another,
    // it would find undefined here. The body has 20 words more than the content, so the two hashes
    // differ.
    const document = { title, content, textHash: contentHash(content) } as LiveDocument;
    return { text: { title, body, content_hash: contentHash(body) }, document };
  });
}
