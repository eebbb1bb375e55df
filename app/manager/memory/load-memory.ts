/*
 * Loads the memory state and the service's report, and derives from them the view that the Memory
 * screen draws. The state lives in a signal shared with the rest of the page, so actions and
 * pushed updates can replace it between loads, while the report stays private here. A newer load
 * makes an older one stale, and each write after a wait checks for that first.
 */
import { computed, signal } from '@preact/signals';
import type { MemoryReport, NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { Scope } from '../../windows/kit/scope.ts';
import { bridge } from '../frame/bridge.ts';
import { memoryState } from '../frame/page-state.ts';
import { memoryDriftSignature, memoryViewModel } from './memory-view.ts';

const LOAD_FAILED = 'Tarrowind couldn’t load your memory settings. Try Refresh.';

/**
 * Null while the report is on its way or after it failed; the view is then drawn without the saved
 * tokens.
 */
const memoryReport = signal<MemoryReport | null>(null);
const dismissedDrift = signal('');
const loads = new Scope();

export const isLoading = signal(false);
export const loadErrors = errorPlace();

/** Null until a load has succeeded. */
export const memoryView = computed(() => memoryState.value && memoryViewModel(memoryState.value, memoryReport.value));

/** A dismissal holds for that drift alone. */
export const shownDriftBanner = computed(() => {
  // Compares what the drift consists of instead of keeping a flag, so a drift of another kind or
  // in other folders shows its banner again.
  const isDismissed = memoryState.value && memoryDriftSignature(memoryState.value) === dismissedDrift.value;
  return isDismissed ? null : memoryView.value?.driftBanner;
});

export function dismissDrift(): void {
  if (memoryState.value) dismissedDrift.value = memoryDriftSignature(memoryState.value);
}

/** The state comes from this computer, and is drawn without waiting for the service's report. */
export async function loadMemory(): Promise<void> {
  const isCurrent = loads.next();
  isLoading.value = true;
  loadErrors.clear();
  // Asked for before the state is awaited, so the two run side by side. The catch is attached at
  // once: a failed report becomes null and never counts as a failed load.
  const report = bridge.getMemoryReport().catch(() => null);
  try {
    const state = await bridge.getMemoryState();
    if (isCurrent()) memoryState.value = state;
  } catch (failure) {
    if (isCurrent()) loadErrors.show(failure, { fallback: LOAD_FAILED });
  }
  // Loading ends with the state, so a slow report doesn't keep Refresh busy.
  if (isCurrent()) isLoading.value = false;
  const arrived = await report;
  if (isCurrent()) memoryReport.value = arrived;
}

export function loadMemoryOnce(): void {
  // After a failed first load both are unset, so the next call tries again.
  if (!memoryState.value && !isLoading.value) void loadMemory();
}

export function followPushedState(state: NativeMemoryState): void {
  // A push counts only once a state is there; the first one has to come from a load.
  if (state && memoryState.value) memoryState.value = state;
}
