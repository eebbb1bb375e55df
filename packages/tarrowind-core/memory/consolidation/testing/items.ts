import type { HostItem } from '../../host-files/host-items.ts';
import { contentHash } from '../../host-files/text-identity.ts';

/** Host and kind are taken from the key, such as "claude:memory:a". The later the day, the newer the item. */
export function item(item_key: string, title: string, body: string, day = 1, more: Partial<HostItem> = {}): HostItem {
  const [host, kind] = item_key.split(':') as [HostItem['host'], HostItem['kind']];
  return {
    host,
    kind,
    item_key,
    title,
    body,
    content_hash: contentHash(body),
    displayPath: `~/${item_key}`,
    scope: 'in_root',
    updated_at: new Date(Date.UTC(2026, 0, day)).toISOString(),
    bytes: Buffer.byteLength(body),
    redactions: 0,
    experimental: false,
    ...more,
  };
}

/** Texts of made-up words, the same for the same seed. As in a language, a few words are common and most are rare. */
export function wordSource(seed: number): (count: number, vocabulary: number) => string {
  let state = seed;
  const random = () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
  return (count, vocabulary) =>
    Array.from({ length: count }, () => `word${Math.floor(vocabulary * random() ** 3).toString(36)}`).join(' ');
}
