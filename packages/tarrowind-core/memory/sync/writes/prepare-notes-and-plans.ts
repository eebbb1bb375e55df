/** A row for each note and plan within the cap, and the writes that they need. */
import type { Checklist } from '@tarrowind/shared/app-records/agent-files.ts';
import type { MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { ClusterSummary } from '../../consolidation/clusters.ts';
import { isNoteDocumentPath, isPlanDocumentPath } from '../../consolidation/document-paths.ts';
import { lastSourceHash, type MemorySyncDocRecord } from '../../store/state.ts';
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
 * Until its source changes: a note that the user archived here, and a plan that the user archived anywhere. What another
 * computer left out is made anew at once, and so is a plan that only had to make room. Of a text that this checkout has no
 * record of, those of other computers and checkouts tell.
 */
function staysArchived(run: Run, { row, content_hash }: Source): boolean {
  const { state, others, documents, deletedElsewhere } = run;
  const { kind, key } = row;
  const isOfText = (record: MemorySyncDocRecord) => lastSourceHash(record) === content_hash;
  const isArchived = ({ document_id, archived, archived_by_user }: MemorySyncDocRecord) =>
    kind === 'memory' ? archived_by_user === true : !archived && !deletedElsewhere.has(document_id);
  if (isResumed(run, row)) return false;
  const own = state.docs[kind][key];
  // Perhaps in another checkout, which may word it otherwise.
  if (own && state.archivedNotes.some(({ document_id }) => document_id === own.document_id))
    own.archived_by_user = true;
  if (own && isOfText(own)) return isArchived(own);

  const theirs = others
    .flatMap(({ project_id, docs }) => (project_id === state.project_id ? Object.values(docs[kind]) : []))
    .concat(kind === 'memory' ? state.archivedNotes : [])
    .find((record) => isOfText(record) && isArchived(record) && !documents.get(record.document_id));
  // As its own, it lets the user include the text again here, and keeps what they may have restored and edited by then.
  if (theirs) state.docs[kind][key] = theirs;
  return theirs !== undefined;
}
