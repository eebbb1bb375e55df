/** Folding notes that no pass has seen, beside merely splitting them into words. */
import { consolidateNotes } from '@tarrowind/core/memory/consolidation/notes.ts';
import { tokenSet } from '@tarrowind/core/memory/consolidation/similarity.ts';
import { item } from '@tarrowind/core/memory/consolidation/testing/items.ts';
import type { Figure } from '../figure.ts';
import { mediansInTurns, timed } from '../measuring/samples.ts';
import { WORDS_OF_A_FILE, words } from './crowded-home.ts';

/**
 * The settings run one after another, as each `await` ends before the next begins, so no two of
 * them compete for the processor. The last keeps to one title, which leaves only the bodies to
 * tell its notes apart.
 */
export async function measureConsolidation(): Promise<Figure[]> {
  return [
    await folding(200, 150),
    await folding(1000, 150),
    await folding(5000, 25),
    await folding(10_000, 12),
    await folding(1000, WORDS_OF_A_FILE, 'Implementation notes'),
  ];
}

async function folding(count: number, length: number, title?: string): Promise<Figure> {
  const [value, bare] = await mediansInTurns(
    3,
    () => {
      // The notes are made before `timed` starts, so making them is in neither time. Every run
      // makes new ones, as a text met before could be cheaper to fold.
      const notes = newNotes(count, length, title);
      return timed(async () => {
        // A run that merges nothing would look fast without having done the work, so it throws
        // instead of giving a time.
        if ((await consolidateNotes(notes)).merged === 0)
          throw new Error('Nothing was folded, so the time says nothing.');
      });
    },
    () => {
      const notes = newNotes(count, length, title);
      return timed(() => notes.map((note) => [tokenSet(note.title), tokenSet(note.body)]));
    },
  );
  return {
    name: `consolidation, ${count.toLocaleString('en-US')} notes of ${length} words${title ? ', one title' : ''}`,
    unit: 'ms',
    value,
    reference: { name: 'splitting into words', value: bare },
  };
}

/** Every tenth is a rewording of the one before it. */
function newNotes(count: number, length: number, title?: string) {
  let last = { title: '', body: '' };
  // Indexes 9, 19, 29 and so on keep the title and body before them and add two words: 200 notes
  // hold 20 such pairs. Index 10 starts afresh, so rewordings never chain.
  return Array.from({ length: count }, (_, index) => {
    last =
      index % 10 === 9
        ? { ...last, body: `${last.body} ${words(2)}` }
        : { title: title ?? words(4), body: words(length) };
    return item(`claude:memory:${index}`, last.title, last.body, index % 300);
  });
}
