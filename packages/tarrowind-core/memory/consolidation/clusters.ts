/** A cluster is a group of items that say the same: which text stands for it, and under which key. */
import type { ItemScope } from '@tarrowind/shared/app-records/agent-files.ts';
import { mapWithRests } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { scopeRank } from '../host-files/item-scope.ts';
import { DistinctKeys } from '../host-files/text-identity.ts';

const SOURCES_LISTED = 12;

/** Where a text came from: host, display path and content hash. */
export interface ClusterSource {
  h: string;
  p: string;
  c: string;
}

/** Title, body, hash and time are those of the newest member. */
export interface ClusterSummary extends Pick<HostItem, 'title' | 'body' | 'content_hash' | 'updated_at'> {
  vextal_hosts: string[];
  vextal_sources: ClusterSource[];
  sources_total: number;
  item_keys: string[];
  agents_disagree: boolean;
  scope: ItemScope;
}

export interface KeyedCluster {
  members: HostItem[];
  key: string;
  /** An earlier pass gave a member this key. */
  stored: boolean;
}

export interface KeyRules {
  /** By item key. */
  previousKeys: Readonly<Record<string, string>>;
  frozenKeys?: ReadonlySet<string>;
  newKey: (member: HostItem) => string;
}

/** A time that is none comes last. */
export function compareNewestFirst(a: string, b: string): number {
  if (a === b) return 0;
  const [timeA, timeB] = [Date.parse(a), Date.parse(b)];
  if (Number.isNaN(timeA) || Number.isNaN(timeB)) return Number(Number.isNaN(timeA)) - Number(Number.isNaN(timeB));
  return timeB - timeA;
}

export function summarizeCluster(members: readonly HostItem[]): ClusterSummary {
  const { title, body, content_hash, updated_at } = firstBy(
    members,
    (a, b) =>
      compareNewestFirst(a.updated_at, b.updated_at) ||
      b.body.length - a.body.length ||
      compareTexts(a.item_key, b.item_key),
  );
  const sources = distinctSources(members);
  return {
    title,
    body,
    content_hash,
    updated_at,
    vextal_hosts: [...new Set(members.map(({ host }) => host))].sort(),
    vextal_sources: sources.slice(0, SOURCES_LISTED),
    sources_total: sources.length,
    item_keys: members.map(({ item_key }) => item_key).sort(),
    agents_disagree: members.some((member) => member.content_hash !== content_hash),
    scope: firstBy(members, (a, b) => scopeRank[b.scope] - scopeRank[a.scope]).scope,
  };
}

function distinctSources(members: readonly HostItem[]): ClusterSource[] {
  const sources = members
    .toSorted((a, b) => compareTexts(a.host, b.host) || compareTexts(a.displayPath, b.displayPath))
    .map(({ host, displayPath, content_hash }) => ({ h: host, p: displayPath, c: content_hash }));
  if (sources.length === 1) return sources;
  return [...new Map(sources.map((source) => [`${source.h} ${source.c} ${source.p}`, source])).values()];
}

/** A key for each group, no two the same. */
export async function keyClusters(groups: readonly HostItem[][], rules: KeyRules): Promise<KeyedCluster[]> {
  return dedupeKeys(await mapWithRests(groups, (members) => chooseClusterKey(members, rules)));
}

function chooseClusterKey(members: HostItem[], { previousKeys, frozenKeys, newKey }: KeyRules): KeyedCluster {
  const stored = members.flatMap(({ item_key }) => previousKeys[item_key] ?? []);
  if (stored.length === 0) {
    return { members, key: newKey(firstBy(members, (a, b) => compareTexts(a.item_key, b.item_key))), stored: false };
  }
  const thawed = (key: string) => Number(!frozenKeys?.has(key));
  return { members, key: firstBy(stored, (a, b) => thawed(a) - thawed(b) || compareTexts(a, b)), stored: true };
}

/** Stored keys are handed out first: else a newcomer of the same title would take another's key, and its document. */
async function dedupeKeys(clusters: KeyedCluster[]): Promise<KeyedCluster[]> {
  const keys = new DistinctKeys();
  const keepsKey = await mapWithRests(
    clusters,
    ({ key, stored }) => stored && !keys.has(key) && keys.take(key) === key,
  );
  return mapWithRests(clusters, (cluster, index) =>
    keepsKey[index] ? cluster : { ...cluster, key: keys.take(cluster.key) },
  );
}

function firstBy<Value>(values: readonly Value[], compare: (a: Value, b: Value) => number): Value {
  return values.reduce((first, value) => (compare(value, first) < 0 ? value : first));
}
