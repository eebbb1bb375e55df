/*
 * Turns the plan list and the user's preferences into rows for synced plans and groups of plan
 * items with their buttons. An item's pick and scope decide both the group it falls in and the
 * picks its buttons send. With plans switched off, rows and groups are empty whatever the list
 * holds.
 */
import type { FerylView, MemorySyncPlanItem, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PlanList } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { INCLUDE, LEAVE_OUT, type PickAction } from './picks.ts';
import { ferylHostLabel, ferylHostsLine, ferylRowBadges, joinParts, waitsForInclude } from './words.ts';

/**
 * The order here is the order on screen. "found" is no pick of its own: ferylPlanItemGroups gives
 * that id to included items of scope in_root.
 */
const GROUPS = [
  { id: 'found', heading: 'Found in this project', hint: null },
  { id: 'included', heading: 'Included by you', hint: null },
  { id: 'suggested', heading: 'Suggested — mentions this project', hint: 'One click to include.' },
  { id: 'unscoped', heading: 'Not tied to a project', hint: 'Pick the ones that belong here.' },
  { id: 'excluded', heading: 'Left out', hint: null },
] as const;

export function ferylPlansModel(list: PlanList | null, { prefs }: FerylView) {
  // Without saved preferences plans count as on.
  const enabled = prefs?.plansEnabled ?? true;
  const shown = enabled ? list : null;
  return {
    enabled,
    emptyLine: enabled && !list?.plans.length ? 'No plans synced yet.' : null,
    plans: shown?.plans.map(planRow) ?? [],
    groups: ferylPlanItemGroups(shown?.items ?? []),
  };
}

function planRow(row: MemorySyncRow) {
  const { checklist, sources_total } = row;
  return {
    key: row.key,
    title: row.title || 'Untitled plan',
    badges: ferylRowBadges(row),
    line: joinParts(
      ferylHostsLine(row.hosts),
      sources_total > 1 && `${sources_total} copies across agents`,
      checklist && `${checklist.done} of ${checklist.total} checklist items done`,
    ),
    toInclude: waitsForInclude(row) ? row.item_keys : null,
  };
}

function ferylPlanItemGroups(items: readonly MemorySyncPlanItem[]) {
  const grouped = Object.groupBy(items, ({ pick, scope }) =>
    pick === 'included' && scope === 'in_root' ? 'found' : pick,
  );
  // Walks GROUPS rather than the grouped items, so the order is fixed, empty groups vanish, and an
  // item whose pick has no group here is not shown.
  return GROUPS.map((group) => ({ ...group, rows: grouped[group.id]?.map(itemRow) ?? [] })).filter(
    ({ rows }) => rows.length > 0,
  );
}

function itemRow(item: MemorySyncPlanItem) {
  return {
    itemKey: item.item_key,
    title: item.title || 'Untitled plan',
    line: joinParts(ferylHostLabel(item.host), item.displayPath),
    actions: actionsOf(item),
  };
}

function actionsOf({ pick, scope }: MemorySyncPlanItem): PickAction[] {
  if (pick === 'included') return [LEAVE_OUT];
  if (pick !== 'excluded') return [INCLUDE, LEAVE_OUT];
  // An in_root item needs only its exclusion lifted, so null hands it back to the sync. One from
  // elsewhere gets an explicit include.
  return [{ label: 'Include again', pick: scope === 'in_root' ? null : 'include' }];
}
