/** Where the held-back texts stand, and what becomes of the places that they leave. */
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, folderOf, sharesItsFile } from '../../host-files/item-keys.ts';
import type { HeldText, MemorySyncState } from '../../store/state.ts';
import { itemsRead, type Run } from '../run-record.ts';

export interface LaterWording {
  item: HostItem;
  /** The content hash of the held text. */
  earlier: string;
}

interface LeftPlace {
  from: string;
  to: string | undefined;
  isReworded: boolean;
}

/** All that was read in this pass, beside the places where the held-back texts stood before it. */
export class Here {
  readonly items: HostItem[];
  /** By item key, the content hash of the held text that stood there. */
  readonly stoodAt: ReadonlyMap<string, string>;
  readonly #byHash: Map<string, HostItem[]>;
  /** What the decisions were about of which some wording stands here. */
  readonly #standing: ReadonlySet<string>;
  readonly #run: Run;
  /** Made where a text is held back: of thousands of items it takes its time. */
  #folders: Set<string> | undefined;

  constructor(run: Run) {
    this.items = itemsRead(run);
    this.#run = run;
    const texts = Object.entries(run.state.heldTexts);
    this.stoodAt = new Map(texts.flatMap(([hash, { item_keys }]) => item_keys.map((key) => [key, hash] as const)));
    this.#byHash = Map.groupBy(this.items, ({ content_hash }) => content_hash);
    this.#standing = new Set(texts.flatMap(([hash, { of }]) => (this.#byHash.has(hash) ? of : [])));
  }

  copiesOf(hash: string): string[] {
    return (this.#byHash.get(hash) ?? []).map(({ item_key }) => item_key);
  }

  /**
   * Another checkout has folders of its own, and says nothing about what stands in this one's. A folder of this one may
   * be empty by now.
   */
  covers(itemKey: string): boolean {
    this.#folders ??= new Set(this.#places().map(folderOf));
    return this.#folders.has(folderOf(itemKey));
  }

  #places(): string[] {
    const { memories, state } = this.#run;
    return [
      ...this.items.map(({ item_key }) => item_key),
      ...[...memories.values()].flatMap(({ keyPrefix }) => keyPrefix ?? []),
      ...Object.values(state.keys).flatMap(Object.keys),
    ];
  }

  /**
   * Whether a text stands in fewer places than it did, or only in another checkout, from where it may have come here in
   * other words.
   */
  misses(hash: string, { of, elsewhere, item_keys }: HeldText): boolean {
    const known = item_keys.filter((key) => this.covers(key)).length;
    const isAway = known === 0 && item_keys.length > 0 && !elsewhere && !this.#standing.has(of);
    return isAway || known > this.copiesOf(hash).length;
  }

  /** Whether a text is gone from a file in which it stood, though it may stand in another by now. */
  hasLeftAFile(hash: string, { item_keys }: HeldText): boolean {
    const files = new Set(this.copiesOf(hash).map(fileOf));
    return item_keys.some((key) => !files.has(fileOf(key)) && this.covers(key));
  }
}

/**
 * Keeps where each held text stands. Its note's key goes with it, but not to a later wording: it may have words of the
 * text in it, and the user may share that wording. Its old place is free for another text.
 */
export function followPlaces(state: MemorySyncState, here: Here, rewordings: readonly LaterWording[]): void {
  const left: LeftPlace[] = [];
  const texts = Object.entries(state.heldTexts);
  const decisionAt = new Map(texts.flatMap(([hash, { of }]) => here.copiesOf(hash).map((key) => [key, of] as const)));
  for (const [hash, text] of texts) {
    const copies = here.copiesOf(hash);
    const known = text.item_keys.filter((key) => here.covers(key));
    const lost = known.filter((key) => !copies.includes(key));
    const reworded = rewordings.find(({ earlier }) => earlier === hash)?.item.item_key;
    // It may also have been given back an earlier wording.
    const successor = reworded ?? lost.find((key) => decisionAt.get(key) === text.of);
    const to = successor ?? copies.find((key) => !text.item_keys.includes(key));
    // Where no copy of it has gone elsewhere, it may come back.
    const empty = successor ? [] : lost.slice(0, Math.max(0, known.length - copies.length));
    // A file that is gone may only be on its way to being rewritten.
    const keepsPlace = (key: string) => key === to || (empty.includes(key) && !sharesItsFile(key));
    left.push(...lost.filter((key) => !keepsPlace(key)).map((from) => ({ from, to, isReworded: !!successor })));

    const remembered = empty.map((key) => (sharesItsFile(key) ? `${fileOf(key)}#` : key));
    text.item_keys = [...copies, ...remembered, ...text.item_keys.filter((key) => !here.covers(key))];
    if (copies.length > 0) delete text.gone;
    else if (known.length > 0) text.gone = true;
  }
  leavePlaces(state, here, left);
}

function leavePlaces({ items: picks, keys }: MemorySyncState, { items }: Here, left: readonly LeftPlace[]): void {
  if (left.length === 0) return;
  const present = new Set(items.map(({ item_key }) => item_key));
  const noteKeysFor = (itemKey: string) => keys[itemKey.includes(':plan:') ? 'plan' : 'memory'];
  const moves = left.map((place) => ({
    ...place,
    noteKey: place.isReworded ? undefined : noteKeysFor(place.from)[place.from],
  }));
  for (const { from, to } of moves) {
    if (picks[from] === 'exclude') delete picks[from];
    if (to || present.has(from)) delete noteKeysFor(from)[from];
  }
  // Only now, for two texts may have changed places.
  for (const { from, to, noteKey } of moves) if (to && noteKey) noteKeysFor(from)[to] = noteKey;
}
