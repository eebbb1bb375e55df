/*
 * Archives the planned documents on the service one at a time, and after each success brings the
 * sync state, the live documents and the allowance into line. Some are first marked as deleted in
 * their own metadata. A refusal goes into the report and the next one is tried.
 */
import { refusalReason } from '../../store/service-refusals.ts';
import type { MemorySyncDocRecord } from '../../store/state.ts';
import { writeMemorySyncState } from '../../store/state-file.ts';
import { customOf } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { markRow } from '../report.ts';
import { addError, type PlannedArchiving, type Run } from '../run-record.ts';
import { withMetadata } from '../writes/planned-writes.ts';
import type { Allowance } from './pacing.ts';

export async function archiveDocuments(run: Run, allowance: Allowance): Promise<void> {
  const { report, options, state } = run;
  for (const archiving of run.archivings) {
    const { kind, key, document_id, why, row } = archiving;
    // Tested for each document, so an abort midway still gives the remaining rows their reason.
    if (report.dryRun || report.blocked || options.signal?.aborted) {
      putOff(run, archiving);
      continue;
    }
    // Outside the `try`: a failed renewal ends the whole loop instead of counting as one failed
    // archiving.
    await run.lock?.renew();
    try {
      if (why === 'stopped' || (kind === 'plan' && why !== 'over_cap')) await noteArchiving(run, archiving);
      await options.api.setDocumentStatus(document_id, 'archive');
    } catch (error) {
      if (row) markRow(row, 'error', refusalReason(error));
      addError(run, kind === 'plan' ? 'plan archive' : 'note archive', error);
      continue;
    }
    const record = state.docs[kind][key];
    // A plan's record stays, flagged as archived; a note's is dropped.
    if (kind === 'plan' && record) record.archived = true;
    else delete state.docs[kind][key];
    run.documents.remove(document_id);
    // Frees a place: with room for 0 notes, one archived note lets one new note through.
    allowance.countArchiving(kind);
  }
}

/** So that other computers can tell this from what the user archived, and what is restored from what still has to go. */
async function noteArchiving(
  { state, options, report, documents, leases, lock }: Run,
  { kind, key }: PlannedArchiving,
): Promise<void> {
  // A missing record throws on the next line, which the caller reports as a failed archiving.
  const record = state.docs[kind][key] as MemorySyncDocRecord;
  const { document_id, path } = record;
  const document = documents.get(document_id) as LiveDocument;
  const body = withMetadata({ kind, path }, document, { ...customOf(document), vextal_deleted: true });
  const { project_id } = report;
  record.archived = false;
  // At once: if the pass dies between the two, the document would seem restored, and stay.
  if (lock) await writeMemorySyncState(options, state, lock);
  await options.api.ferylWriteDocument({ project_id, ...body, fencing_token: leases[0]?.fencing_token });
}

function putOff({ report }: Run, { why, row }: PlannedArchiving): void {
  // Over the cap, the row keeps its state and gets just a reason; other rows change only in a real
  // pass.
  if (!row) return;
  if (why === 'over_cap') row.reason = report.dryRun ? 'dry_run' : 'archive_pending';
  else if (!report.dryRun) markRow(row, 'waiting', 'archive_pending');
}
