/** What the user asked to forget stays forgotten. */
import type { HostItem } from '../host-files/host-items.ts';

export interface Suppression {
  host: string;
  item_key: string;
  content_hash: string;
  id?: string;
  /** Such as "forget" or "stop_sharing". */
  reason?: string;
  /** The key that the service knows, where the item has another by now. */
  forgotten_as?: string;
}

export type SuppressedItem = Pick<HostItem, 'host' | 'item_key' | 'content_hash'>;

/** An item that was forgotten and has changed since. */
export interface ChangedSuppressedItem extends SuppressedItem, Pick<HostItem, 'title' | 'displayPath'> {
  suppressed_hashes: string[];
}

export interface SuppressionMatch {
  kept: HostItem[];
  suppressed: SuppressedItem[];
  suggestions: ChangedSuppressedItem[];
}

/** A forgotten text is held back wherever it lies now; a forgotten item with a new text becomes a question. */
export function matchSuppressions(items: readonly HostItem[], suppressions: readonly Suppression[]): SuppressionMatch {
  const hashes = new Set(suppressions.map(({ content_hash }) => content_hash));
  const byItemKey = Map.groupBy(suppressions, ({ item_key }) => item_key);
  const match: SuppressionMatch = { kept: [], suppressed: [], suggestions: [] };
  for (const item of items) {
    const { host, item_key, content_hash, title, displayPath } = item;
    const own = byItemKey.get(item_key)?.filter((suppression) => suppression.host === host);
    if (hashes.has(content_hash)) {
      match.suppressed.push({ host, item_key, content_hash });
    } else if (own?.length) {
      const suppressed_hashes = [...new Set(own.map((suppression) => suppression.content_hash))];
      match.suggestions.push({ host, item_key, title, displayPath, content_hash, suppressed_hashes });
    } else {
      match.kept.push(item);
    }
  }
  return match;
}
