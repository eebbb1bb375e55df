/** A row for each note and plan within the cap, and the writes that they need. */
import type { Checklist } from '@tarrowind/shared/app-records/agent-files.ts';
import type { MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { ClusterSummary } from '../../consolidation/clusters.ts';
import { isNoteDocumentPath, isPlanDocumentPath } from '../../consolidation/document-paths.ts';
import { lastSourceHash } from '../../store/state.ts';
import { customOf, provenanceOf } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import type { Matches } from '../matching/match-documents.ts';
import { markRow, newRow } from '../report.ts';
import type { Run } from '../run-record.ts';
import { isResumed, prepareText, type Source } from './planned-writes.ts';
import { prepareForDocument } from './prepare-for-document.ts';

export async function prepareNotes(run: Run, matches: Matches): Promise<void> {
  for (const note of run.notes) {
    await restWhenDue();
    const row = newRow('memory', note.note_key, note);
    run.report.notes.push(row);
    prepareSource(run, sourceOf(row, note), matches.get(note));
  }
}

export async function preparePlans(run: Run, matches: Matches): Promise<void> {
  for (const plan of run.plans) {
    await restWhenDue();
    const document = matches.get(plan);
    const row = { ...newRow('plan', plan.plan_key, plan), checklist: planChecklist(plan.checklist, document) };
    run.report.plans.push(row);
    const status = planChecklist(plan.checklist);
    prepareSource(run, { ...sourceOf(row, plan), ...(status && { extra: { vextal_plan_status: status } }) }, document);
  }
}

/** The source's checklist, else the one that the document remembers. */
export function planChecklist(checklist: Checklist | null, document?: LiveDocument): Checklist | null {
  for (const candidate of [checklist, customOf(document ?? {}).vextal_plan_status]) {
    if (!isRecord(candidate) || !Number.isInteger(candidate.done) || !Number.isInteger(candidate.total)) continue;
    const [done, total] = [Number(candidate.done), Number(candidate.total)];
    if (total > 0) return { done: Math.min(Math.max(done, 0), total), total };
  }
  return null;
}

function sourceOf(row: MemorySyncRow, text: ClusterSummary): Source {
  const { body, content_hash, updated_at, vextal_hosts, vextal_sources } = text;
  return { row, body, content_hash, updated_at, provenance: provenanceOf(vextal_hosts, vextal_sources) };
}

function prepareSource(run: Run, source: Source, document: LiveDocument | undefined): void {
  const { row } = source;
  if (!run.pulled) {
    row.document_id = run.state.docs[row.kind][row.key]?.document_id ?? null;
    markRow(row, 'waiting', run.report.blocked ?? 'pull_failed');
  } else if (document) {
    prepareForDocument(run, source, document);
  } else if (staysArchived(run, source)) {
    markRow(row, 'archived', 'archived_in_vextal');
  } else if ((row.kind === 'plan' ? isPlanDocumentPath : isNoteDocumentPath)(row.path)) {
    prepareText(run, source, 'create');
  } else {
    markRow(row, 'error', 'feryl_unsafe_path');
  }
}

/**
 * Until its source changes: a note that the user archived here, and a plan that the user archived anywhere. A note that
 * another computer left out is made anew at once, and so is a plan that only had to make room.
 */
function staysArchived(run: Run, { row, content_hash }: Source): boolean {
  const record = run.state.docs[row.kind][row.key];
  if (!record || lastSourceHash(record) !== content_hash || isResumed(run, row)) return false;
  if (row.kind === 'memory') return record.archived_by_user === true;
  return !record.archived && !run.deletedElsewhere.has(record.document_id);
}
