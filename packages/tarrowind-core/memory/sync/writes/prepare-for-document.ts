/** What becomes of a note, plan or skill that has a document on the service. */
import type { MemorySyncSuggestion } from '@tarrowind/shared/app-records/memory-sync.ts';
import { clockLagMs } from '@tarrowind/shared/network/service-clock.ts';
import { lastSourceHash, type MemorySyncDocRecord } from '../../store/state.ts';
import {
  customOf,
  documentHosts,
  documentSources,
  isFrozenDocument,
  provenanceOf,
  provenanceText,
} from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { isAnswered } from '../questions.ts';
import { excerptOf, markRow } from '../report.ts';
import type { Run } from '../run-record.ts';
import {
  frozenMetadata,
  isResumed,
  managedMetadata,
  pendingKey,
  prepareProvenance,
  prepareText,
  type Source,
} from './planned-writes.ts';
import { seenNow, standingOf } from './standing.ts';

/**
 * Queues at most one write per call. The row's document id has to be set first, because both the
 * drift question and the match against accepted answers read it.
 */
export function prepareForDocument(run: Run, own: Source, document: LiveDocument): void {
  const { row } = own;
  row.document_id = document.id;
  row.path = document.path ?? row.path;

  // Sources only ever join: computers that replaced each other's would never come to rest.
  const stated = { hosts: documentHosts(document), sources: documentSources(document) };
  const provenance = provenanceOf(
    [...stated.hosts, ...own.provenance.hosts],
    [...stated.sources, ...own.provenance.sources],
  );
  const joined = { ...own, provenance };
  const hasNewSources = provenanceText(stated) !== provenanceText(provenance);
  if (row.kind === 'memory') row.hosts = provenance.hosts;

  // Records what the document states about its sources, not the joined list, which the service
  // doesn't have yet.
  const record = recordMatch(run, own, document, provenanceText(stated));
  const standing = standingOf(own.content_hash, document, record);
  const sourceChanged = standing === 'source_changed' || standing === 'both_changed';
  // Must come before `resumed` is read, since an accepted answer adds the key to the resume list.
  // When the source hasn't changed, its pending entry goes, so a later change starts a new
  // settling wait.
  if (sourceChanged) resumeIfAccepted(run, own);
  else delete run.state.pending[pendingKey(row)];
  const resumed = isResumed(run, row);

  // A conflict or a freeze holds until the user resumes. Until then a note can still gain sources,
  // and the document's own text is sent back with them.
  if (!resumed && (record.conflict || isFrozenDocument(document))) {
    freeze(run, own, sourceChanged);
    if (row.kind === 'memory' && hasNewSources)
      prepareProvenance(run, joined, document, frozenMetadata(joined, document));
  } else if (standing === 'same') {
    const thaws = resumed && 'vextal_frozen' in customOf(document);
    // Else it would seem to have made room when the user archives it.
    const wasToGo = 'vextal_deleted' in customOf(document);
    // Any one of these is enough. `managedMetadata` leaves out the freeze and deletion marks, so
    // sending it is what removes them.
    if (hasNewSources || thaws || wasToGo || document.recordedHash !== own.content_hash) {
      prepareProvenance(run, joined, document, managedMetadata(joined, document));
    } else if (resumed) {
      // The answer is used up here only when nothing is left to send; otherwise the key stays
      // listed and the write carries `resumed`.
      run.state.resume = run.state.resume.filter((key) => key !== row.key);
      delete record.conflict;
    }
  } else if (resumed || standing === 'source_changed') {
    // The new text is what its file says now.
    const sources = [...own.provenance.sources, ...stated.sources];
    const updated = { ...own, provenance: provenanceOf(provenance.hosts, sources) };
    // A resumed source replaces the service's text even if that changed too. Only a note takes the
    // joined sources along; a plan or skill states its own.
    prepareText(run, row.kind === 'memory' ? updated : own, 'update', document);
  } else if (standing === 'service_changed') {
    // Nothing is written. A text that still matches its recorded hash came with that hash; one
    // that doesn't was edited without it.
    row.reason = document.textHash === document.recordedHash ? 'changed_elsewhere' : 'edited_in_vextal';
  } else {
    freeze(run, own, true);
    if (!isAnswered(run, driftQuestion(own))) markRow(row, 'conflict', 'feryl_version_conflict');
  }
}

/** The user may have answered "resume" on the service's site, or on another computer. */
export function resumeIfAccepted(run: Run, { row, content_hash }: Source): void {
  // An answer counts only for the exact text it was given for, so a further edit of the source
  // needs a new one. The null check keeps a row without a document from matching an answer whose
  // id is null too.
  const accepted = run.answers.accepted.some(
    (answer) =>
      answer.reason === 'source_drift' &&
      answer.content_hash === content_hash &&
      (answer.note_key === row.key || (row.document_id !== null && answer.document_id === row.document_id)),
  );
  if (accepted && !isResumed(run, row)) run.state.resume.push(row.key);
}

export function freeze(run: Run, source: Source, sourceChanged: boolean): void {
  source.row.frozen = true;
  source.row.state = 'frozen';
  if (sourceChanged) run.report.suggestions.push(driftQuestion(source));
}

function driftQuestion({ row, body, content_hash, provenance }: Source): MemorySyncSuggestion {
  const { kind, key, title, document_id } = row;
  const [host, displayPath] = [provenance.hosts[0], provenance.sources[0]?.p];
  const item_key = kind === 'memory' && row.item_keys[0];
  return {
    reason: 'source_drift',
    kind,
    title,
    content_hash,
    key,
    excerpt: excerptOf(body),
    ...(document_id && { document_id }),
    ...(host && { host }),
    ...(displayPath && { displayPath }),
    ...(item_key && { item_key }),
  };
}

/** A record is kept of a mere match too: the next pass must be able to tell which side has changed since. */
function recordMatch(run: Run, source: Source, document: LiveDocument, provenance: string): MemorySyncDocRecord {
  const { kind, key, path, item_keys } = source.row;
  const records = run.state.docs[kind];
  // A record under this key that names another document is no basis for comparison, so the match
  // starts from `learned`, with no upload time.
  const before = records[key]?.document_id === document.id ? records[key] : undefined;
  const learned = { uploaded_at: null, hosts: documentHosts(document), source_updated_at: document.updated_at };
  // An earlier `conflict` survives through the spread, and the caller relies on that to keep the
  // document frozen.
  const record: MemorySyncDocRecord = {
    ...(before ?? learned),
    document_id: document.id,
    version: document.version_number,
    content_hash: document.recordedHash,
    title: document.title,
    path,
    provenance,
    item_keys,
  };
  delete record.source_hash;
  delete record.archived;
  delete record.archived_by_user;
  const { state } = run;
  const stillArchived = state.archivedNotes.filter(
    (one) => one.document_id !== document.id && lastSourceHash(one) !== source.content_hash,
  );
  // With three archived notes of which one is this document, two remain, and 2 < 3 raises the
  // revision by one.
  if (stillArchived.length < state.archivedNotes.length) {
    // The user has restored it on the service, or its text is shared anew.
    state.archivedNotes = stillArchived;
    state.choicesRevision += 1;
  }
  // `before` is still as it was, since the deletions above touched only the copy. The caller gets
  // the same object that the state holds, so its `delete record.conflict` changes the state.
  records[key] = Object.assign(record, seenNow(source, document, before, clockLagMs(run.now())));
  return record;
}
