/** Sends the planned writes one by one, and keeps what came of each. */
import type { FerylWrite } from '../../../engine/api/operations/feryl.ts';
import { isModeRefusal, memorySyncErrorCode, refusalReason } from '../../store/service-refusals.ts';
import type { MemorySyncDocRecord } from '../../store/state.ts';
import { provenanceText } from '../document-metadata.ts';
import { markRow } from '../report.ts';
import { addError, isoNow, type PlannedWrite, type Run } from '../run-record.ts';
import { pendingKey } from '../writes/planned-writes.ts';
import type { Allowance, Hold } from './pacing.ts';

export async function writeDocuments(run: Run, allowance: Allowance): Promise<void> {
  for (const write of run.writes) {
    const hold = holdOfPass(run, write) ?? allowance.holdOf(write);
    if (hold) {
      markRow(write.row, hold.state, hold.reason);
      continue;
    }
    await run.lock?.renew();
    const body = { project_id: run.report.project_id, ...write.body, fencing_token: run.leases[0]?.fencing_token };
    await run.options.api.ferylWriteDocument(body).then(
      (reply) => noteSuccess(run, allowance, write, reply),
      (error) => noteFailure(run, allowance, write, error),
    );
  }
}

/** On a paid account a plan is more than its document. */
export async function backfillPlanRows(run: Run): Promise<void> {
  for (const record of Object.values(run.state.docs.plan)) {
    if (record.plans_row || record.archived || run.options.signal?.aborted) continue;
    await run.lock?.renew();
    try {
      await run.options.api.backfillPlanRow(record.document_id);
      record.plans_row = true;
    } catch (error) {
      addError(run, 'plan backfill', error);
    }
  }
}

function holdOfPass({ report, options }: Run, { type }: PlannedWrite): Hold | undefined {
  if (report.dryRun) return { state: type === 'provenance' ? type : 'waiting', reason: 'dry_run' };
  if (report.blocked) return { state: 'waiting', reason: report.blocked };
  return options.signal?.aborted ? { state: 'waiting', reason: 'stopped' } : undefined;
}

function noteSuccess(run: Run, allowance: Allowance, write: PlannedWrite, reply: FerylWrite): void {
  const { state, report } = run;
  const { type, row, body, sourceHash } = write;
  if (reply.noop) {
    report.writes.noop += 1;
  } else {
    report.writes.written += 1;
    state.cadence.dayWrites += 1;
    state.cadence.lastUploadAt = isoNow(run);
    allowance.countWrite(write);
  }
  state.docs[row.kind][row.key] = recordOf(run, write, reply);
  if (write.resumed) state.resume = state.resume.filter((key) => key !== row.key);
  row.document_id = reply.document_id;
  if (!sourceHash) {
    if (!row.frozen) row.state = 'provenance';
    return;
  }
  if (!reply.noop) row.state = type === 'create' ? 'created' : 'updated';
  delete state.pending[pendingKey(row)];
  const { kind, title, path, content, metadata } = body;
  const { document_id: id, version: version_number } = reply;
  const hashes = { textHash: sourceHash, recordedHash: sourceHash };
  const place = { id, kind, project_id: report.project_id, path };
  run.documents.put({ ...place, ...hashes, title, content, version_number, updated_at: isoNow(run), ...metadata });
}

function recordOf(run: Run, write: PlannedWrite, reply: FerylWrite): MemorySyncDocRecord {
  const { row, body, provenance, sourceHash, sourceUpdatedAt } = write;
  const last = run.state.docs[row.kind][row.key];
  const before = last?.document_id === reply.document_id ? last : undefined;
  const record = {
    ...before,
    document_id: reply.document_id,
    version: reply.version,
    content_hash: sourceHash ?? before?.content_hash ?? String(body.metadata.custom.vextal_content_hash),
    path: body.path,
    title: body.title,
    uploaded_at: reply.noop ? (before?.uploaded_at ?? null) : isoNow(run),
    hosts: provenance.hosts,
    provenance: provenanceText(provenance),
    ...(sourceUpdatedAt && { source_updated_at: sourceUpdatedAt }),
    item_keys: row.item_keys,
  };
  if (sourceHash) delete record.source_hash;
  if (write.resumed) delete record.conflict;
  return record;
}

function noteFailure(run: Run, allowance: Allowance, write: PlannedWrite, error: unknown): void {
  const { row } = write;
  if (isModeRefusal(error)) {
    // It was switched on during the pass. The service would refuse the other texts too, but only after they were sent.
    run.report.blocked = 'private_mode';
    markRow(row, 'waiting', 'private_mode');
    return;
  }
  run.report.writes.failed += 1;
  row.reason = refusalReason(error);
  switch (memorySyncErrorCode(error)) {
    case 'feryl_lease_lost':
      run.report.blocked = 'lease_lost';
      row.state = 'waiting';
      break;
    case 'feryl_write_limit':
      allowance.noMoreWrites();
      row.state = 'quota_writes';
      break;
    case 'feryl_file_limit':
    case 'feryl_plan_limit':
    case 'feryl_skill_limit':
      allowance.noMoreRoom(row.kind);
      row.state = 'quota_files';
      break;
    case 'feryl_version_conflict':
      noteConflict(run, write);
      break;
    default:
      row.state = 'error';
      run.state.unconfirmed.push({
        kind: row.kind,
        key: row.key,
        record: recordOf(run, write, { document_id: row.document_id ?? '', version: 0, noop: false }),
      });
      addError(run, 'write', error);
  }
}

function noteConflict({ state, report }: Run, { row, body }: PlannedWrite): void {
  const { kind, key, title, document_id } = row;
  // Another computer was quicker to make it. The next pass sees whether that is the same memory.
  row.state = document_id ? 'conflict' : 'waiting';
  if (!document_id) return;
  row.frozen = true;
  // The user's "resume" was about the text that they saw, not about the one that has just come.
  state.resume = state.resume.filter((resumed) => resumed !== key);
  const record = state.docs[kind][key];
  if (kind === 'skill' && record) record.conflict = true;
  const content_hash = String(body.metadata.custom.vextal_content_hash);
  report.suggestions.push({ reason: 'source_drift', kind, title, content_hash, key, document_id });
}
