/** Where the held-back texts stand, and what becomes of the places that they leave. */
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, folderOf, sharesItsFile } from '../../host-files/item-keys.ts';
import type { HeldText, MemorySyncState } from '../../store/state.ts';
import { itemsRead, type Run } from '../run-record.ts';

/** What this pass has found, and what the last one in this checkout had. */
export class Here {
  readonly items: HostItem[];
  readonly #byHash: Map<string, HostItem[]>;
  readonly #before: ReadonlySet<string>;
  readonly #run: Run;
  /** Made where a text is held back: of thousands of items it takes its time. */
  #folders: Set<string> | undefined;

  constructor(run: Run) {
    this.items = itemsRead(run);
    this.#byHash = Map.groupBy(this.items, ({ content_hash }) => content_hash);
    this.#before = new Set(run.state.knownTexts);
    this.#run = run;
  }

  copiesOf(hash: string): string[] {
    return (this.#byHash.get(hash) ?? []).map(({ item_key }) => item_key);
  }

  wasHere(hash: string): boolean {
    return this.#before.has(knownTextOf(hash));
  }

  hasJustGone(hash: string): boolean {
    return this.wasHere(hash) && !this.#byHash.has(hash);
  }

  /** Another checkout has folders of its own. One of this checkout may be empty by now. */
  covers(itemKey: string): boolean {
    const { memories, state } = this.#run;
    const prefixes = () => [...memories.values()].flatMap(({ keyPrefix }) => keyPrefix ?? []);
    const keys = () => [...this.items.map((item) => item.item_key), ...Object.values(state.keys).flatMap(Object.keys)];
    this.#folders ??= new Set([...prefixes(), ...keys()].map(folderOf));
    return this.#folders.has(folderOf(itemKey));
  }

  /** Whether a held text stands in fewer places than it did, or in other files, or only where this pass can't look. */
  hasLeft(hash: string, { item_keys }: HeldText): boolean {
    const copies = this.copiesOf(hash);
    const files = new Set(copies.map(fileOf));
    const covered = item_keys.filter((key) => this.covers(key));
    const places = covered.length > 0 ? covered : item_keys;
    return places.length > copies.length || places.some((key) => !files.has(fileOf(key)));
  }
}

export function knownTextOf(contentHash: string): string {
  return contentHash.slice(0, 12);
}

/**
 * Keeps where each held text stands. The key of its note goes with it, but not to a later wording, which the user may
 * share. Its old place is free for another text.
 *
 * @param reworded the hashes of those that have a later wording now
 */
export function followPlaces(state: MemorySyncState, here: Here, reworded: ReadonlySet<string>): void {
  const decisionAt = new Map(here.items.map((item) => [item.item_key, state.heldTexts[item.content_hash]?.of]));
  const moves: [keys: Record<string, string>, to: string, noteKey: string][] = [];
  for (const [hash, text] of Object.entries(state.heldTexts)) {
    const copies = here.copiesOf(hash);
    const lost = text.item_keys.filter((key) => here.covers(key) && !copies.includes(key));
    const to = copies.find((key) => !text.item_keys.includes(key));
    const goesOn = copies.length > 0 || reworded.has(hash) || lost.some((key) => decisionAt.get(key) === text.of);
    for (const from of lost) {
      if (state.items[from] === 'exclude') delete state.items[from];
      const keys = state.keys[from.includes(':plan:') ? 'plan' : 'memory'];
      const noteKey = keys[from];
      const isFree = decisionAt.has(from) ? decisionAt.get(from) !== text.of : to || reworded.has(hash);
      if (!noteKey || !isFree) continue;
      delete keys[from];
      if (to) moves.push([keys, to, noteKey]);
    }
    // It may come back to its file, or that be rewritten.
    const left = goesOn ? [] : lost.filter((key) => sharesItsFile(key) || !decisionAt.has(key));
    const remembered = new Set(left.map((key) => (sharesItsFile(key) ? `${fileOf(key)}#` : key)));
    text.item_keys = [...copies, ...remembered, ...text.item_keys.filter((key) => !here.covers(key))];
    if (copies.length > 0) delete text.gone;
    else text.gone = true;
  }
  // Only now, for two texts may have changed places.
  for (const [keys, to, noteKey] of moves) keys[to] = noteKey;
}
