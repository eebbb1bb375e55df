import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { FERYL_BLOCKED_COPY } from './models/sync.ts';
import { applyFerylReport, ferylStore, loadFeryl } from './sync-state.ts';

/**
 * Runs one action at a time: busy, the banner for a failure, the report of the pass that the action started, and a
 * reload whatever happened.
 *
 * @param lastly runs after the reload, while the screen is still busy; it must not fail
 */
export async function runFerylAction(
  action: () => Promise<FerylSyncReport | null>,
  lastly?: () => Promise<void>,
): Promise<void> {
  const { busy, actionError } = ferylStore;
  if (busy.value) return;
  busy.value = true;
  actionError.clear();
  try {
    const report = await action();
    if (report) applyFerylReport(report);
    // Such a report is not kept, so the reload would show the last good one as if all were well.
    if (report?.mode === 'unknown') actionError.say(FERYL_BLOCKED_COPY.status_unavailable);
  } catch (failure) {
    actionError.show(failure);
  }
  await loadFeryl();
  await lastly?.();
  busy.value = false;
}
