/** One pass of memory sync. Only this file knows the order of its steps. */
import { resolve } from 'node:path';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import { deliveryTurns } from '../delivery/apply-delivery.ts';
import { readMemorySyncDeviceId } from '../store/device-id.ts';
import { readMemorySyncMode } from '../store/edition-mode.ts';
import { readMemorySyncStates, writeMemorySyncState } from '../store/state-file.ts';
import { acquireMemorySyncLock } from '../store/workspace-lock.ts';
import { consolidate, rememberKeys } from './consolidate.ts';
import { deliverIndex, findDeliveryHosts } from './finish/deliver-index.ts';
import { addHostRows } from './finish/host-rows.ts';
import { sendStatusReport } from './finish/status-report.ts';
import { exchangeSuggestions } from './finish/suggestions.ts';
import { holdBack } from './held-back/held-back.ts';
import { loadService } from './load-service.ts';
import { matchNotes, matchPlans } from './matching/match-documents.ts';
import { readSources } from './read-sources.ts';
import { startReport } from './report.ts';
import { isoNow, type MemorySyncRunOptions, newRun, type Run } from './run-record.ts';
import { releaseLeases } from './upload/leases.ts';
import { upload } from './upload/upload.ts';
import { prepareNoteArchivings, preparePlanArchivings } from './writes/prepare-archivings.ts';
import { prepareNotes, preparePlans } from './writes/prepare-notes-and-plans.ts';
import { prepareSkills } from './writes/prepare-skills.ts';

export type { MemorySyncRunOptions };

/**
 * Fails only with `FerylSyncBusyError`, or when the lock, the device id or the state cannot be read or stored.
 * Every other failure is in the report.
 */
export async function runMemorySync(given: MemorySyncRunOptions): Promise<FerylSyncReport> {
  // Made absolute once, so the lock, the state file and the later steps get the same root whatever
  // the working directory is by then.
  const options = { ...given, ferylRoot: resolve(given.ferylRoot) };
  const { ferylRoot, projectId, home, dryRun, now = Date.now } = options;
  const edition = await readMemorySyncMode(options.api);
  const report = startReport(options, edition, now());
  // Without a project, a real pass ends here, before the lock: mode `none` returns the report as
  // started, any other mode returns it as failed with the status failure. A dry run goes on
  // without one.
  if (!report.project_id && !dryRun) {
    if (edition.mode === 'none') return report;
    return { ...report, ok: false, errors: [told(options.log, 'feryl status', edition.failure)] };
  }

  // In an outage the folder is found by the last word on the account. The next pass finds that of the new project.
  if (report.project_id && report.project_id !== projectId) {
    // Returned as a changed copy before the lock is taken, so no state is read or written under
    // the wrong project.
    return { ...report, mode: 'unknown', blocked: 'status_unavailable', ok: false };
  }

  // A dry run has no lock, and `pass` takes a missing lock to mean that nothing is stored at the
  // end.
  const lock = dryRun ? undefined : await acquireMemorySyncLock(ferylRoot);
  let run: Run | undefined;
  try {
    if (lock) report.device_id = await readMemorySyncDeviceId(home);
    const states = await readMemorySyncStates({ ferylRoot, home, projectId: report.project_id });
    run = newRun({ options, now, status: edition.status, report, ...states, lock });
    await pass(run);
    return report;
  } finally {
    // `run` is still undefined if reading the device id or the state threw; then there are no
    // leases to give back. `releaseLeases` settles every request without rejecting, so the lock is
    // released even when a lease cannot be.
    if (run) await releaseLeases(run);
    await lock?.release();
  }
}

/**
 * The steps hand their results on through the one `run` object, whose `report` is the same object
 * that `runMemorySync` returns.
 */
async function pass(run: Run): Promise<void> {
  const { report, state, lock } = run;
  takeUpState(run);
  await readSources(run);
  await loadService(run);
  await holdBack(run);
  await consolidate(run);

  // The awaits in the array run one after the other, notes first, and both kinds are matched
  // before `rememberKeys` and the preparing start.
  const [noteMatches, planMatches] = [await matchNotes(run), await matchPlans(run)];
  await rememberKeys(run);
  await prepareNotes(run, noteMatches);
  await prepareNoteArchivings(run);
  await preparePlans(run, planMatches);
  await preparePlanArchivings(run);
  await prepareSkills(run);

  await upload(run);
  const hosts = await findDeliveryHosts(run);
  await deliveryTurns.run(() => deliverIndex(run, hosts));
  await addHostRows(run, hosts);
  const needsAttention = report.hosts.some(({ status }) => status === 'needs_attention');
  // Settled before the suggestions and the status report, so errors added by those do not count
  // here. `blocked` does not count either: a lease held elsewhere blocks the writes without adding
  // an error.
  report.ok = report.errors.length === 0 && report.writes.failed === 0 && !needsAttention;
  await exchangeSuggestions(run);
  if (!lock) return;

  if (report.blocked !== 'private_mode') await sendStatusReport(run);
  state.suggestions = report.suggestions;
  // Must be copied before the next two lines. It keeps the old `cadence` object, because that one
  // is replaced and not changed in place, and it holds the new report under the previous report's
  // time, or under its own on the first pass.
  const asBefore = { ...state, lastReport: { ...report, at: state.lastReport?.at ?? report.at } };
  state.cadence = { ...state.cadence, lastRunAt: isoNow(run) };
  state.lastReport = report;
  await writeMemorySyncState(run.options, state, lock, asBefore);
}

function takeUpState(run: Run): void {
  const { report, state } = run;
  // With no project id in the report, as a dry run may have, the last known one stays.
  state.project_id = report.project_id ?? state.project_id;
  Object.assign(report.delivery, state.delivery);
  const today = isoNow(run).slice(0, 10);
  // A new day starts the count of writes again. `Allowance` takes `dayWrites` off the daily cap:
  // with a cap of 60 and 45 written, an automatic pass has at most 15 left.
  if (state.cadence.day !== today) Object.assign(state.cadence, { day: today, dayWrites: 0 });
  // Only after a report has told the user of the damage does their "Sync now" answer it.
  if (run.options.syncNow && state.lastReport) delete state.damaged;
  // A reason that is already set wins over this one. Either way `archiveDocuments` then puts its
  // work off.
  if (state.damaged) report.blocked ??= 'state_damaged';
}
