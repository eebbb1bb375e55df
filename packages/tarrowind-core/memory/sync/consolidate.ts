/** From the items that were read to the notes and plans that the user wants synced. */
import type { MemorySyncPlanItem } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { consolidateNotes } from '../consolidation/notes.ts';
import { consolidatePlans } from '../consolidation/plans.ts';
import type { ChangedSuppressedItem, Suppression } from '../consolidation/suppressions.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { isHostIncluded, type MemorySyncState } from '../store/state.ts';
import { customText, isFrozenDocument } from './document-metadata.ts';
import { excerptOf } from './report.ts';
import { limitsOf, type Run } from './run-record.ts';

const MOST_IDS = 20;

/**
 * An 'exclude' pick beats everything else. Leaving out a host holds back its memories but not its
 * plans. An item outside the root needs an explicit 'include': without a pick it stays out, while
 * one with scope 'in_root' goes in by default.
 */
export function isSelected(state: MemorySyncState, { host, kind, item_key, scope }: HostItem): boolean {
  const pick = state.items[item_key];
  if (pick === 'exclude' || (kind === 'memory' && !isHostIncluded(state, host))) return false;
  return scope === 'in_root' || pick === 'include';
}

/**
 * Leaves its results on the run, where rememberKeys later reads the notes, the plans and those
 * over the cap. It changes no keys in the state itself, it only hands the earlier ones to the
 * matching.
 */
export async function consolidate(run: Run): Promise<void> {
  const { state } = run;
  const { extraItems = [] } = run.options;
  const read = [...run.memories.values(), ...run.planReads].flatMap(({ items }) => items);
  // Items read from the hosts pass the full selection. The extra ones skip the checks of host and
  // scope, so for them only an 'exclude' pick counts, and extra plans are dropped.
  const candidates = [
    ...read.filter((item) => isSelected(state, item)),
    ...extraItems.filter(({ kind, item_key }) => kind === 'memory' && state.items[item_key] !== 'exclude'),
  ];
  await restWhenDue();
  const { suppressions = [] } = run;

  const notes = await consolidateNotes(candidates, {
    cap: limitsOf(run).files,
    suppressions,
    previousKeys: state.keys.memory,
    includedItemKeys: Object.keys(state.items).filter((itemKey) => state.items[itemKey] === 'include'),
    frozenKeys: frozenNoteKeys(run),
  });
  const plans = await consolidatePlans(candidates, {
    cap: limitsOf(run).plans,
    suppressions,
    previousKeys: state.keys.plan,
  });
  run.notes = notes.notes;
  run.notesOverCap = notes.overflow;
  run.report.overCap = notes.overCap;
  run.plans = plans.plans;
  run.plansOverCap = plans.archived;
  run.suppressed = [...notes.suppressed, ...plans.suppressed];

  for (const changed of [...notes.suggestions, ...plans.suggestions]) {
    // The cast relies on each suggestion naming a candidate. With an undefined item,
    // askAboutForgottenItem would throw while it takes the item apart.
    const item = candidates.find(({ item_key }) => item_key === changed.item_key) as HostItem;
    askAboutForgottenItem(run, item, changed, suppressions);
  }
}

/** After the matching, which may give a note or plan another key. */
export async function rememberKeys(run: Run): Promise<void> {
  // These are the state's own objects, so the assignments below change the state directly.
  const { keys, items: picks } = run.state;
  // Not knowing what is held back, the pass may have taken a forgotten line, reworded, for a memory of its own.
  for (const { item_keys, note_key } of run.pulled && run.suppressions ? [...run.notes, ...run.notesOverCap] : []) {
    await restWhenDue();
    for (const itemKey of item_keys) keys.memory[itemKey] = note_key;
  }
  // Plans over the cap get their keys remembered too, so the next pass can pass them on as
  // previous keys.
  for (const { item_keys, plan_key } of [...run.plans, ...run.plansOverCap]) {
    for (const itemKey of item_keys) keys.plan[itemKey] = plan_key;
  }
  // Built from everything read, not from the candidates, so that excluded plans are listed as
  // well. It has to follow the loop above, or plan_key would still be the earlier one.
  const planItems = run.planReads.flatMap(({ items }) => items);
  run.report.planItems = planItems.map(({ item_key, host, title, displayPath, scope }): MemorySyncPlanItem => {
    // Without a pick, a plan in the root shows as 'included' and one elsewhere shows its bare
    // scope. An 'exclude' then overrides either.
    const included = scope === 'in_root' || picks[item_key] === 'include' ? 'included' : scope;
    const pick = picks[item_key] === 'exclude' ? 'excluded' : included;
    return { item_key, host, title, displayPath, scope, pick, plan_key: keys.plan[item_key] ?? null };
  });
}

/**
 * A frozen document's key is looked up both in its own metadata and in the state's record of
 * document ids, so one that lost its metadata is still found. Keys listed in state.resume do not
 * count as frozen. A key found both ways appears twice.
 */
function frozenNoteKeys({ state, documents }: Run): string[] {
  const frozen = documents.all('memory').filter(isFrozenDocument);
  const ids = new Set(frozen.map(({ id }) => id));
  return [
    ...frozen.flatMap((document) => customText(document, 'vextal_note_key') ?? []),
    ...Object.entries(state.docs.memory).flatMap(([key, { document_id }]) => (ids.has(document_id) ? key : [])),
  ].filter((key) => !state.resume.includes(key));
}

/** Under the key that the service knows: a line's new key has its new title in it. */
export function askAboutForgottenItem(
  run: Run,
  { kind, body }: HostItem,
  changed: ChangedSuppressedItem,
  suppressions: readonly Suppression[],
): void {
  const own = suppressions.filter(({ host, item_key }) => host === changed.host && item_key === changed.item_key);
  // One suppression without forgotten_as is enough to keep the current item key. With no match at
  // all, every() holds but own[0] is undefined, which also leads to the current key.
  const earlierKey = own.every(({ forgotten_as }) => forgotten_as) ? own[0]?.forgotten_as : undefined;
  // At its earlier place another text may stand by now.
  const key = earlierKey ? undefined : run.state.keys[kind === 'plan' ? 'plan' : 'memory'][changed.item_key];
  // An answer takes no more, and one brings back all of the same text.
  const ids = [...new Set(own.flatMap(({ id }) => id ?? []))].slice(0, MOST_IDS);
  // The earlier key must come after the spread to replace the item_key in it. Without any id, both
  // suppression fields are left out rather than sent empty.
  run.report.suggestions.push({
    ...changed,
    ...(earlierKey && { item_key: earlierKey }),
    reason: 'suppressed_changed',
    kind,
    excerpt: excerptOf(body),
    ...(key && { key }),
    ...(ids[0] && { suppression_id: ids[0], suppression_ids: ids }),
  });
}
