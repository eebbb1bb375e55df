import { refusalReason } from '../../store/service-refusals.ts';
import { markRow } from '../report.ts';
import { addError, type PlannedArchiving, type Run } from '../run-record.ts';
import type { Allowance } from './pacing.ts';

export async function archiveDocuments(run: Run, allowance: Allowance): Promise<void> {
  const { report, options, state } = run;
  for (const archiving of run.archivings) {
    const { kind, key, document_id, row } = archiving;
    if (report.dryRun || report.blocked || options.signal?.aborted) {
      putOff(run, archiving);
      continue;
    }
    await run.lock?.renew();
    try {
      await options.api.setDocumentStatus(document_id, 'archive');
    } catch (error) {
      if (row) markRow(row, 'error', refusalReason(error));
      addError(run, kind === 'plan' ? 'plan archive' : 'note archive', error);
      continue;
    }
    const record = state.docs[kind][key];
    if (kind === 'plan' && record) record.archived = true;
    else delete state.docs[kind][key];
    run.documents.remove(document_id);
    allowance.countArchiving(kind);
  }
}

function putOff({ report }: Run, { kind, row }: PlannedArchiving): void {
  if (!row) return;
  if (kind === 'plan') row.reason = report.dryRun ? 'dry_run' : 'archive_pending';
  else if (!report.dryRun) markRow(row, 'waiting', 'archive_pending');
}
