/**
 * The key of a line in Claude Code's index ends in a tag of its text, and that of a memory of Codex in one of its title while
 * another title begins alike. So a reworded line, or a memory that such a title has joined or left, looks like a new one.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { marksOf, REWORDED, shareKept } from '../../consolidation/rewording.ts';
import { holdText } from '../../store/held-texts.ts';
import { lastSourceHash } from '../../store/state.ts';
import type { Run } from '../run-record.ts';

const INDEX_LINE = /^(claude:memory:.*\/MEMORY\.md#.*)-[0-9a-f]{8}$/;
const OF_CODEX = /^(codex:memory:.*?)(?:-[0-9a-f]{8})?(?:-\d+)?$/;
const stemOf = (itemKey: string) => (INDEX_LINE.exec(itemKey) ?? OF_CODEX.exec(itemKey))?.[1];

/**
 * A new line with the title of one that is gone takes its place: its note, and what the user picked for it, unless the
 * text of that decision is known and another. A memory of Codex takes only its own.
 */
export async function followRewordedLines({ state, memories, documents }: Run): Promise<void> {
  const { heldTexts, items: picks, docs } = state;
  const noteKeys = state.keys.memory;
  const read = [...memories.values()].flatMap(({ items }) => items);
  const lines = read.filter(({ item_key }) => stemOf(item_key));
  // Its pick may have moved already, in another checkout.
  const newLines = lines.filter(({ item_key, content_hash }) => !noteKeys[item_key] && !heldTexts[content_hash]);
  if (newLines.length === 0) return;

  const standing = lines.map(({ item_key }) => item_key);
  const held = Object.values(heldTexts).flatMap(({ item_keys }) => item_keys);
  const known = new Set([...Object.keys(picks), ...Object.keys(noteKeys).reverse()]);
  const gone = Map.groupBy(known.difference(new Set([...standing, ...held])), stemOf);
  const recordAt = (key: string) => docs.memory[noteKeys[key] ?? ''];
  const wordsAt = (key: string) => marksOf(documents.get(recordAt(key)?.document_id)?.content ?? '');
  for (const item of newLines) {
    await restWhenDue();
    const { item_key, title, content_hash, body } = item;
    const namesakes = gone.get(stemOf(item_key)) ?? [];
    // A title without Latin letters leaves nothing in the key: there only the words tell.
    const isSame = (key: string) =>
      !key.includes('#untitled-') || !noteKeys[key] || shareKept(wordsAt(key), marksOf(body)) >= REWORDED;
    const hasText = (key: string) => {
      const record = recordAt(key);
      return record !== undefined && lastSourceHash(record) === content_hash;
    };
    const oldKey = OF_CODEX.test(item_key)
      ? (namesakes.find(hasText) ?? namesakes.find((key) => recordAt(key)?.title === title))
      : namesakes.find(isSame);
    if (!oldKey) continue;
    namesakes.splice(namesakes.indexOf(oldKey), 1);
    for (const table of [picks, noteKeys] as Record<string, string>[]) {
      const value = table[oldKey];
      if (value) table[item_key] ??= value;
      delete table[oldKey];
    }
    if (picks[item_key] === 'exclude') holdText(state, item, { left_out: true });
  }
}
