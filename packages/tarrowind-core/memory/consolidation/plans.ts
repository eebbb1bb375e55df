/** The agents' plans, freed of doubles, the newest first. */
import type { Checklist } from '@tarrowind/shared/app-records/agent-files.ts';
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { subHeadings } from '../host-files/markdown-text.ts';
import { slugify } from '../host-files/text-identity.ts';
import {
  type ClusterSummary,
  compareNewestFirst,
  type KeyedCluster,
  keyClusters,
  summarizeCluster,
} from './clusters.ts';
import { memorySyncQuotas } from './edition-limits.ts';
import { jaccard, keptTokenSet, normalizeHeading, type Words } from './similarity.ts';
import { matchSuppressions, type Suppression, type SuppressionMatch } from './suppressions.ts';
import { UnionFind } from './union-find.ts';
import { WordIndex } from './word-index.ts';

/**
 * Where both plans have two or more headings, half of the title words is enough, because the
 * headings must agree as well.
 */
const TITLE_SIMILARITY_WITH_HEADINGS = 0.5;
const HEADING_SIMILARITY = 0.5;
/**
 * Here the title is the only evidence, so it must match almost fully. Nine words against the same
 * nine and a tenth give 9/10 and pass; ten words with one swapped give 9/11, about 0.82, and
 * don't.
 */
const TITLE_SIMILARITY_ALONE = 0.9;

export interface ConsolidatedPlan extends ClusterSummary {
  plan_key: string;
  path: string;
  copies: Pick<HostItem, 'host' | 'displayPath' | 'title' | 'content_hash' | 'updated_at'>[];
  checklist: Checklist | null;
}

export interface PlanOptions {
  cap?: number;
  /** The plan key that earlier passes gave each item key. */
  previousKeys?: Readonly<Record<string, string>>;
  suppressions?: readonly Suppression[];
}

export interface PlanConsolidation extends Omit<SuppressionMatch, 'kept'> {
  plans: ConsolidatedPlan[];
  /** Those beyond the cap. */
  archived: ConsolidatedPlan[];
  /** How many items were folded into another. */
  merged: number;
}

type PlanText = Pick<HostItem, 'title' | 'body' | 'content_hash' | 'plan'>;

interface Outline {
  title: Words;
  headings: Words;
}

/** Takes the items of the kind plan, and passes over the others. */
export async function consolidatePlans(
  items: readonly HostItem[],
  options: PlanOptions = {},
): Promise<PlanConsolidation> {
  const { cap = memorySyncQuotas.plans, previousKeys = {}, suppressions = [] } = options;
  // Filtered first, so that items of other kinds turn up neither among the suppressed nor among
  // the suggestions.
  const planItems = items.filter(({ kind }) => kind === 'plan');
  const { kept, suppressed, suggestions } = matchSuppressions(planItems, suppressions);

  const newKey = ({ host, title }: HostItem) => `${host}-${slugify(title)}`;
  const plans = await mapWithRests(await keyClusters(await groupAlikePlans(kept), { previousKeys, newKey }), toPlan);
  plans.sort((a, b) => compareNewestFirst(a.updated_at, b.updated_at) || compareTexts(a.plan_key, b.plan_key));
  // Five kept items that end as three plans give 2. Suppressed items and those that became a
  // question are not counted.
  const merged = kept.length - plans.length;
  return { plans: plans.slice(0, cap), archived: plans.slice(cap), suppressed, suggestions, merged };
}

/**
 * Compares a single pair by the rule that `groupAlikePlans` uses. A group can still hold two plans
 * for which this is false, when a third one is similar to both.
 */
export function plansSimilar(a: PlanText, b: PlanText): boolean {
  return a.content_hash === b.content_hash || outlinesSimilar(outlineOf(a), outlineOf(b));
}

function outlineOf({ title, body, plan }: PlanText): Outline {
  const headings = plan?.headings.length ? plan.headings : subHeadings(body);
  // A heading of nothing but a number, such as "1.", becomes empty and is dropped; otherwise two
  // plans would seem to share it.
  return { title: keptTokenSet(title), headings: new Set(headings.map(normalizeHeading).filter(Boolean)) };
}

function outlinesSimilar(a: Outline, b: Outline): boolean {
  const titles = jaccard(a.title, b.title);
  // Titles that share three of five words (0.6) and headings that share two of four (0.5) pass.
  // One heading says too little to lower the bar for the title.
  if (a.headings.size >= 2 && b.headings.size >= 2) {
    return titles >= TITLE_SIMILARITY_WITH_HEADINGS && jaccard(a.headings, b.headings) >= HEADING_SIMILARITY;
  }
  // Titles of a single word never match here, however equal they are.
  return a.title.size >= 2 && b.title.size >= 2 && titles >= TITLE_SIMILARITY_ALONE;
}

async function groupAlikePlans(items: HostItem[]): Promise<HostItem[][]> {
  const groups = new UnionFind(items.length);
  const byHash = new Map<string, number>();
  const titles = new WordIndex<{ index: number; outline: Outline }>();
  for (const [index, item] of items.entries()) {
    await restWhenDue();
    // Equal contents are joined by hash, since their titles may have no word in common and the
    // index would then miss them.
    groups.unionByMark(byHash, item.content_hash, index);
    const outline = outlineOf(item);
    // The lower of the two title limits, so the search passes over no pair that `outlinesSimilar`
    // would accept.
    for (const other of titles.near(outline.title, TITLE_SIMILARITY_WITH_HEADINGS)) {
      if (outlinesSimilar(outline, other.outline)) groups.union(index, other.index);
    }
    // Added only after the search, so an item doesn't find itself and each pair is compared once.
    titles.add({ index, outline }, outline.title);
  }
  return groups.groups(items);
}

function toPlan({ members, key }: KeyedCluster): ConsolidatedPlan {
  const summary = summarizeCluster(members);
  const copies = members
    .map(({ host, displayPath, title, content_hash, updated_at }) => ({
      host,
      displayPath,
      title,
      content_hash,
      updated_at,
    }))
    .sort((a, b) => compareNewestFirst(a.updated_at, b.updated_at) || compareTexts(a.host, b.host));
  // Copies with the same hash have the same text, so the first of them will do. Without plan
  // details there it is null.
  const checklist = members.find(({ content_hash }) => content_hash === summary.content_hash)?.plan?.checklist ?? null;
  return { ...summary, plan_key: key, path: `plans/${key}.md`, copies, checklist };
}
