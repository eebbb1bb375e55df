/*
 * Indexes the words of the documents' titles and bodies once, then looks up each note in both. A
 * document matches by a very similar body alone, or by a similar title together with a body that
 * is at least loosely similar.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import type { ClusterSummary } from '../../consolidation/clusters.ts';
import { keptTokenSet } from '../../consolidation/similarity.ts';
import { WordIndex } from '../../consolidation/word-index.ts';
import type { LiveDocument } from '../live-documents.ts';

const BODY_ALONE = 0.9;
const TITLE = 0.8;
const BODY_UNDER_LIKE_TITLE = 0.5;

/** Gives a search for the documents that say what a note says, which does not compare it with each of them. */
export async function indexNoteDocuments(documents: readonly LiveDocument[]) {
  const titles = new WordIndex<LiveDocument>();
  const bodies = new WordIndex<LiveDocument>();
  for (const document of documents) {
    await restWhenDue();
    titles.add(document, keptTokenSet(document.title));
    bodies.add(document, keptTokenSet(document.content, document.textHash));
  }
  return ({ text }: { text: Pick<ClusterSummary, 'title' | 'body' | 'content_hash'> }): LiveDocument[] => {
    if (documents.length === 0) return [];
    const [title, body] = [keptTokenSet(text.title), keptTokenSet(text.body, text.content_hash)];
    // One or two words are too few to match by body alone; such a note still needs a like title.
    const nearlySame = body.size >= 3 ? bodies.near(body, BODY_ALONE) : [];
    const namesakes = new Set(title.size >= 2 ? titles.near(title, TITLE) : []);
    if (namesakes.size === 0) return nearlySame;
    // Matches by body alone come first, and a document that also has a like title can appear
    // twice.
    return [...nearlySame, ...bodies.near(body, BODY_UNDER_LIKE_TITLE).filter((document) => namesakes.has(document))];
  };
}
