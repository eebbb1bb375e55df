import { fnv1aHex, slugify, slugLacksLetters } from '../../host-files/text-identity.ts';
import type { SkillGroup } from '../../skills/skill-groups.ts';
import { lastSourceHash, type MemorySyncDocRecord } from '../../store/state.ts';

/**
 * A skill's key is its name. The second skill of a name has its first hash in the key, and keeps that key for as
 * long as a record names its file: else each edit would make a new document.
 */
export function skillKeys(
  groups: readonly SkillGroup[],
  records: Readonly<Record<string, MemorySyncDocRecord>>,
): Map<SkillGroup, string> {
  const keys = new Map<SkillGroup, string>();
  const taken = new Set<string>();
  const recorded = Map.groupBy(
    Object.entries(records).flatMap(([key, record]) => (record.item_keys ?? []).map((file) => ({ file, key, record }))),
    ({ file }) => file,
  );
  const earlier = ({ copies, name }: SkillGroup) =>
    copies.flatMap(({ item_key }) => recorded.get(item_key) ?? []).filter(({ key }) => isKeyFor(name, key));

  function give(candidatesOf: (group: SkillGroup) => string[]): void {
    for (const group of groups) {
      const key = !keys.has(group) && candidatesOf(group).find((candidate) => !taken.has(candidate));
      if (!key) continue;
      keys.set(group, key);
      taken.add(key);
    }
  }

  // Of two copies that have grown apart, the one that did not change keeps the document.
  give((group) =>
    earlier(group).flatMap(({ key, record }) => (lastSourceHash(record) === group.content_hash ? key : [])),
  );
  give((group) => earlier(group).map(({ key }) => key));
  give(({ name, content_hash: hash }) => [
    // A Mac may store marks apart from their letters.
    slugLacksLetters(name) ? stem(name) + fnv1aHex(name.normalize('NFC')) : slugify(name, 64),
    ...[0, 8].map((at) => stem(name) + hash.slice(at, at + 8)),
  ]);
  return keys;
}

function stem(name: string): string {
  return `${slugify(name, 64).slice(0, 55)}-`;
}

function isKeyFor(name: string, key: string): boolean {
  return key === slugify(name, 64) || key.slice(0, -8) === stem(name);
}
