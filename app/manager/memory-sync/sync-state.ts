/** What the screen knows, and how it learns it. */
import { computed, signal } from '@preact/signals';
import type { FerylSyncReport, FerylView, MemorySyncSuggestion } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PlanList, SkillList, SuppressionRow } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { Scope } from '../../windows/kit/scope.ts';
import { bridge } from '../frame/bridge.ts';
import { showView, visit } from '../frame/navigation.ts';
import { readAgainLater } from '../frame/read-again.ts';
import type { Previews } from './models/agents.ts';
import { ferylModeModel } from './models/sync.ts';

export const ferylStore = {
  view: signal<FerylView | null>(null),
  loadError: errorPlace(),
  /** An action or a preview is under way, up to the end of the reload that follows it. */
  busy: signal(false),
  /** A "Sync now" of this window is under way. */
  localRunning: signal(false),
  actionError: errorPlace(),
  previews: signal<Previews>({}),
  /** Whose preview is open. */
  previewHost: signal<PreviewHost | null>(null),
  previewError: errorPlace(),
  plans: signal<PlanList | null>(null),
  skills: signal<SkillList | null>(null),
  suppressions: signal<SuppressionRow[]>([]),
  suggestions: signal<MemorySyncSuggestion[]>([]),
};

export const modeModel = computed(() => ferylModeModel(ferylStore.view.value));

const loads = new Scope();

export function ferylViewOpen(): boolean {
  return visit.value.view?.key === 'feryl';
}

/** Never fails. The lists are read only for the open screen. */
export async function loadFeryl(): Promise<void> {
  const isCurrent = loads.next();
  try {
    const view = await bridge.feryl.view();
    if (!isCurrent()) return;
    // They are of what lies in another checkout, where a pick would miss.
    if (view.ferylRoot !== ferylStore.view.value?.ferylRoot) ferylStore.previews.value = {};
    ferylStore.view.value = view;
    ferylStore.loadError.clear();
    // A pass that fails pushes no report, and "Syncing…" would stay for ever.
    if (view.running) readAgainLater(loadFeryl, isCurrent);
  } catch (failure) {
    if (isCurrent() && ferylViewOpen()) ferylStore.loadError.show(failure);
    return;
  }
  if (!ferylViewOpen()) return;
  if (!modeModel.value.visible) showView('memory');
  else if (modeModel.value.showSync) await refreshFerylLists();
}

/** A list that can't be read stays as it was. */
async function refreshFerylLists(): Promise<void> {
  const { plans, skills, suppressions, suggestions } = ferylStore;
  await Promise.allSettled([
    bridge.feryl.listPlans().then((list) => (plans.value = list)),
    bridge.feryl.listSkills().then((list) => (skills.value = list)),
    bridge.feryl.listSuppressions().then((list) => (suppressions.value = list)),
    bridge.feryl.listSuggestions().then((list) => (suggestions.value = list)),
  ]);
}

/** Shows the end of a pass at once. One that could not learn the edition has nothing to show. */
export function applyFerylReport(report: FerylSyncReport): void {
  const { view } = ferylStore;
  const { mode } = report;
  if (!view.value || (mode !== 'feryl' && mode !== 'paid')) return;
  view.value = { ...view.value, mode, running: false, lastReport: report };
}

/** A pass may also have changed the preferences, and what the lists show may be another checkout's by now. */
export function takePushedReport(report: FerylSyncReport): void {
  applyFerylReport(report);
  loadFeryl();
}
