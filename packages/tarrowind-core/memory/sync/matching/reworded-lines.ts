/** The key of a line in Claude Code's index ends in a tag of its text, so a reworded line looks like a new one. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import type { Run } from '../run-record.ts';

const INDEX_LINE = /^(claude:memory:.*\/MEMORY\.md#.*)-[0-9a-f]{8}$/;

/** A new line with the title of one that is gone takes its place: its note, the user's pick, its being forgotten. */
export async function followRewordedLines({ state, memories, suppressions }: Run): Promise<void> {
  const lines = memories.get('claude')?.items ?? [];
  const noteKeys = state.keys.memory;
  const newLines = lines.filter(({ item_key }) => !noteKeys[item_key] && !state.items[item_key]);
  if (newLines.length === 0) return;

  const present = new Set(lines.map(({ item_key }) => item_key));
  const forgotten = Map.groupBy(suppressions ?? [], ({ item_key }) => item_key);
  const known = new Set([...Object.keys(state.items), ...forgotten.keys(), ...Object.keys(noteKeys).reverse()]);
  await restWhenDue();
  const gone = Map.groupBy(known.difference(present), stemOf);

  for (const { item_key } of newLines) {
    await restWhenDue();
    const stem = stemOf(item_key);
    const oldKey = stem && !forgotten.has(item_key) && gone.get(stem)?.shift();
    if (!oldKey) continue;
    const oldSuppressions = forgotten.get(oldKey);
    if (oldSuppressions) {
      // The service knows it under the old key only, so this is found out anew in every pass.
      suppressions?.push(...oldSuppressions.map((suppression) => ({ ...suppression, item_key })));
      continue;
    }
    // Without the suppressions the old line may be a forgotten one, so all but leaving out can wait for them.
    if (!suppressions && state.items[oldKey] !== 'exclude') continue;
    move(state.items, oldKey, item_key);
    move(noteKeys, oldKey, item_key);
  }
}

function stemOf(itemKey: string): string | undefined {
  return INDEX_LINE.exec(itemKey)?.[1];
}

function move<Value>(table: Record<string, Value>, from: string, to: string): void {
  const value = table[from];
  if (value === undefined) return;
  table[to] = value;
  delete table[from];
}
