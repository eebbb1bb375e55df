/** Where the held-back texts stand, and what becomes of the places that they leave. */
import type { MemorySyncState } from '../../store/state.ts';
import { itemsRead, type Run } from '../run-record.ts';

export type Here = ReturnType<typeof lookAround>;

/** What this pass has found, and what the last one in this checkout had. */
export function lookAround(run: Run) {
  const items = itemsRead(run);
  const byHash = Map.groupBy(items, ({ content_hash }) => content_hash);
  const before = new Set(run.state.knownTexts);
  const claudeFolder = run.memories.get('claude')?.keyPrefix ?? 'unknown';
  const copiesOf = (hash: string) => (byHash.get(hash) ?? []).map(({ item_key }) => item_key);
  const startOf = (hash: string) => hash.slice(0, 12);
  const knownTexts = [...new Set(items.map(({ content_hash }) => startOf(content_hash)))];
  const wasHere = (hash: string) => before.has(startOf(hash));
  const hasJustGone = (hash: string) => wasHere(hash) && !byHash.has(hash);
  // Claude Code's memories have the name of their folder in their keys. Others' may mean another place in each checkout.
  const wouldBeSeen = (hash: string, itemKey: string) =>
    itemKey.startsWith('claude:memory:') ? itemKey.startsWith(claudeFolder) : wasHere(hash);
  return { items, knownTexts, copiesOf, wasHere, hasJustGone, wouldBeSeen };
}

/** By item key, the content hash of the held text that stood there. */
export function textsByPlace({ heldTexts }: MemorySyncState): Map<string, string> {
  return new Map(Object.entries(heldTexts).flatMap(([hash, { item_keys }]) => item_keys.map((key) => [key, hash])));
}

/**
 * Keeps where each held text stands, or stood last. A place is free once another text stands there, or this one only
 * elsewhere. The key of its note goes with it, but not to a later wording, which the user may share.
 */
export function followPlaces({ heldTexts, items: picks, keys }: MemorySyncState, here: Here): void {
  const decisionAt = new Map(here.items.map((item) => [item.item_key, heldTexts[item.content_hash]?.of]));
  // A line on a lost file is no other wording of what that said.
  const standing = new Set(here.items.map((item) => !item.linked_key && decisionAt.get(item.item_key)));
  const moves: [noteKeys: Record<string, string>, to: string, noteKey: string][] = [];
  for (const [hash, text] of Object.entries(heldTexts)) {
    const copies = here.copiesOf(hash);
    if (copies.length > 0) delete text.gone;
    else text.gone = true;
    const newKey = copies.find((key) => !text.item_keys.includes(key));
    const isFree = (key: string) => decisionAt.has(key) || (standing.has(text.of) && here.wouldBeSeen(hash, key));
    const freed = text.item_keys.filter((key) => !copies.includes(key) && isFree(key));
    text.item_keys = [...new Set([...copies, ...text.item_keys])].filter((key) => !freed.includes(key));
    for (const from of freed) {
      if (picks[from] === 'exclude') delete picks[from];
      const noteKeys = keys[from.includes(':plan:') ? 'plan' : 'memory'];
      const noteKey = noteKeys[from];
      if (!noteKey || decisionAt.get(from) === text.of) continue;
      delete noteKeys[from];
      if (newKey) moves.push([noteKeys, newKey, noteKey]);
    }
  }
  // Only now, for two texts may have changed places.
  for (const [noteKeys, to, noteKey] of moves) noteKeys[to] = noteKey;
}
