/** The key of a line in Claude Code's index ends in a tag of its text, so a reworded line looks like a new one. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { marksOf, REWORDED, shareKept } from '../../consolidation/rewording.ts';
import { holdText } from '../../store/held-texts.ts';
import type { Run } from '../run-record.ts';

const INDEX_LINE = /^(claude:memory:.*\/MEMORY\.md#.*)-[0-9a-f]{8}$/;

/**
 * A new line with the title of one that is gone takes its place: its note, and what the user decided about it, unless
 * the text of that decision is known and another.
 */
export async function followRewordedLines({ state, memories, suppressions, documents }: Run): Promise<void> {
  const lines = memories.get('claude')?.items ?? [];
  const noteKeys = state.keys.memory;
  // Its pick may have moved already, in another checkout.
  const newLines = lines.filter(({ item_key, content_hash }) => !noteKeys[item_key] && !state.heldTexts[content_hash]);
  if (newLines.length === 0) return;

  const present = new Set(lines.map(({ item_key }) => item_key));
  const ofUnknownTexts = suppressions?.filter(({ content_hash }) => !state.heldTexts[content_hash]) ?? [];
  const forgotten = Map.groupBy(ofUnknownTexts, ({ item_key }) => item_key);
  const known = new Set([...Object.keys(state.items), ...forgotten.keys(), ...Object.keys(noteKeys).reverse()]);
  for (const { item_keys } of Object.values(state.heldTexts)) for (const itemKey of item_keys) known.delete(itemKey);
  await restWhenDue();
  const gone = Map.groupBy(known.difference(present), stemOf);

  const textOf = (oldKey: string) =>
    documents.get(state.docs.memory[noteKeys[oldKey] ?? '']?.document_id)?.content ?? '';

  for (const item of newLines) {
    await restWhenDue();
    const { item_key } = item;
    const stem = stemOf(item_key);
    const namesakes = (stem && !forgotten.has(item_key) && gone.get(stem)) || [];
    // A title without Latin letters leaves nothing in the key: there only the words tell.
    const isSame = (oldKey: string) =>
      !stem?.endsWith('#untitled') ||
      !noteKeys[oldKey] ||
      shareKept(marksOf(textOf(oldKey)), marksOf(item.body)) >= REWORDED;
    const oldKey = namesakes.find(isSame);
    if (!oldKey) continue;
    namesakes.splice(namesakes.indexOf(oldKey), 1);
    const old = forgotten.get(oldKey);
    if (old) {
      suppressions?.push(...old.map((one) => ({ ...one, item_key, forgotten_as: one.forgotten_as ?? oldKey })));
      continue;
    }
    // Without the suppressions the old line may be a forgotten one, so all but leaving out can wait for them.
    if (!suppressions && state.items[oldKey] !== 'exclude') continue;
    move(state.items, oldKey, item_key);
    move(noteKeys, oldKey, item_key);
    if (state.items[item_key] === 'exclude') holdText(state, item, { left_out: true });
  }
}

function stemOf(itemKey: string): string | undefined {
  return INDEX_LINE.exec(itemKey)?.[1];
}

function move<Value>(table: Record<string, Value>, from: string, to: string): void {
  const value = table[from];
  if (value === undefined) return;
  table[to] ??= value;
  delete table[from];
}
