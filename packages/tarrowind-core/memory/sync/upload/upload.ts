import type { SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PlannedArchiving, PlannedWrite, Run } from '../run-record.ts';
import { findDeleted } from '../writes/find-deleted.ts';
import { archiveDocuments } from './archivings.ts';
import { acquireLeases } from './leases.ts';
import { Allowance } from './pacing.ts';
import { backfillPlanRows, writeDocuments } from './writes.ts';

const TYPE_ORDER: PlannedWrite['type'][] = ['provenance', 'update', 'create'];
const KIND_ORDER: SyncKind[] = ['memory', 'plan', 'skill'];

/** Carries out as much of the planned archivings and writes as quotas, pacing and other computers allow. */
export async function upload(run: Run): Promise<void> {
  const { report, writes } = run;
  const allowance = new Allowance(run);
  writes.sort(
    (a, b) =>
      TYPE_ORDER.indexOf(a.type) - TYPE_ORDER.indexOf(b.type) ||
      KIND_ORDER.indexOf(a.row.kind) - KIND_ORDER.indexOf(b.row.kind),
  );
  const plans = await archivingsOf(run, 'plan', allowance);
  run.archivings = [...plans, ...(await archivingsOf(run, 'memory', allowance))];

  const hasWork = writes.length + run.archivings.length > 0;
  if (hasWork && !report.dryRun && !report.blocked && !run.options.signal?.aborted) await acquireLeases(run);
  await archiveDocuments(run, allowance);
  await writeDocuments(run, allowance);
  for (const [skillRow, { state, reason, document_id }] of run.skillRows) {
    Object.assign(skillRow, { state, document_id, ...(state === 'waiting' && reason && { reason }) });
  }
  if (report.mode === 'paid' && !report.dryRun) await backfillPlanRows(run);
}

/** A note beyond the cap keeps its place until a new text needs one, and a deleted text gives up its own before that. */
async function archivingsOf(run: Run, kind: 'memory' | 'plan', allowance: Allowance): Promise<PlannedArchiving[]> {
  const { spare = [], unwanted = [] } = Object.groupBy(
    run.archivings.filter((archiving) => archiving.kind === kind),
    ({ why }) => (kind === 'memory' && why === 'over_cap' ? 'spare' : 'unwanted'),
  );
  const { needed, inVain } = allowance.placesToFree(kind, run.writes, unwanted.length);
  const going = [...(await findDeleted(run, kind, needed)), ...spare].slice(0, needed);
  return going.length > inVain ? [...unwanted, ...going] : unwanted;
}
