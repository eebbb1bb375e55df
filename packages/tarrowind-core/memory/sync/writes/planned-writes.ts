/** The writes that bring a document in line with its source. Whether they happen is decided later. */
import type { MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { customOf, customText, normalizeDocumentTitle, type Provenance, safeNoteKey } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { markRow } from '../report.ts';
import { hasPassed, isoNow, limitsOf, type PlannedWrite, type Run } from '../run-record.ts';

const SETTLE_MINUTES = 10;
const MINUTES_BETWEEN_UPLOADS = 60;

/** A note, plan or skill as this computer has it. Its row holds its kind, key and title. */
export interface Source {
  row: MemorySyncRow;
  body: string;
  content_hash: string;
  updated_at: string;
  provenance: Provenance;
  /** Metadata that only its kind has. */
  extra?: Record<string, unknown>;
}

export function isResumed(run: Run, { key }: MemorySyncRow): boolean {
  return run.state.resume.includes(key);
}

export function pendingKey({ kind, key }: MemorySyncRow): string {
  return `${kind}:${key}`;
}

/** Has the source's text sent, unless it is too large, quotes a held-back one or is still being worked on. */
export function prepareText(run: Run, source: Source, type: 'create' | 'update', document?: LiveDocument): void {
  const { row, body, provenance } = source;
  const { kind, path } = row;
  const { fileBytes, planBytes, skillBytes } = limitsOf(run);
  if (Buffer.byteLength(body) > { memory: fileBytes, plan: planBytes, skill: skillBytes }[kind]) {
    markRow(row, 'too_large');
  } else if (source.content_hash in run.state.undecided) {
    markRow(row, 'waiting', 'quotes_held_back');
  } else if (kind !== 'memory' && !isSettled(run, source)) {
    markRow(row, 'settling');
  } else {
    // Another computer may make the document first. A skill is known by its path alone, and gets a new version then.
    const expected = document ? atVersion(document) : kind !== 'skill' && { expected_version: 0 };
    run.writes.push({
      type,
      row,
      body: {
        kind,
        ...expected,
        title: normalizeDocumentTitle(row.title),
        path,
        content: body,
        metadata: { custom: managedMetadata(source, document) },
        commit_message: commitMessage(source),
      },
      provenance,
      sourceHash: source.content_hash,
      sourceUpdatedAt: source.updated_at,
      resumed: isResumed(run, row),
    });
  }
}

/** Has the document's own text sent back with other metadata. */
export function prepareProvenance(
  run: Run,
  { row, provenance }: Source,
  document: Pick<LiveDocument, 'id' | 'version_number' | 'title' | 'content'>,
  custom: Record<string, unknown>,
): void {
  const body = withMetadata(row, document, custom);
  run.writes.push({ type: 'provenance', row, body, provenance, resumed: isResumed(run, row) });
}

/** A document's own text with other metadata. */
export function withMetadata(
  { kind, path }: Pick<MemorySyncRow, 'kind' | 'path'>,
  document: Pick<LiveDocument, 'id' | 'version_number' | 'title' | 'content'>,
  custom: Record<string, unknown>,
): PlannedWrite['body'] {
  const { title, content } = document;
  return { kind, ...atVersion(document), title, path, content, metadata: { custom } };
}

/** Keeps what others put there, but not the freeze, nor that a computer meant to archive it. */
export function managedMetadata(source: Source, document?: LiveDocument): Record<string, unknown> {
  const { vextal_frozen: _, vextal_deleted: __, ...others } = customOf(document ?? {});
  return {
    ...others,
    vextal_feryl: true,
    vextal_origin: 'native',
    vextal_note_key: safeNoteKey(source.row.key),
    vextal_content_hash: source.content_hash,
    vextal_hosts: source.provenance.hosts,
    vextal_sources: source.provenance.sources,
    ...source.extra,
  };
}

/** Names more sources, and leaves the document as frozen as it was. */
export function frozenMetadata({ row, provenance }: Source, document: LiveDocument): Record<string, unknown> {
  const managed = customOf(document).vextal_feryl === true;
  return {
    ...customOf(document),
    vextal_feryl: true,
    vextal_origin: (managed && customText(document, 'vextal_origin')) || 'note',
    vextal_note_key: customText(document, 'vextal_note_key') ?? safeNoteKey(row.key),
    vextal_content_hash: document.recordedHash,
    vextal_hosts: provenance.hosts,
    vextal_sources: provenance.sources,
  };
}

function atVersion({ id, version_number }: Pick<LiveDocument, 'id' | 'version_number'>) {
  return { document_id: id, expected_version: version_number };
}

function commitMessage({ row, provenance }: Source): string {
  const hosts = provenance.hosts.join(', ');
  if (row.kind === 'skill') return 'Feryl skills inventory (read-only backup)';
  if (row.kind === 'plan') return `Feryl plan sync from ${hosts || 'native plans'}`;
  return `Feryl sync from ${hosts || 'native memory'}`;
}

/** An agent rewrites a plan every few seconds while it works; each of those versions would cost a write. */
function isSettled(run: Run, { row, content_hash, updated_at }: Source): boolean {
  const { pending, docs } = run.state;
  const earlier = pending[pendingKey(row)];
  const entry = earlier?.content_hash === content_hash ? earlier : { content_hash, first_seen_at: isoNow(run) };
  pending[pendingKey(row)] = entry;
  const replaced = earlier !== undefined && earlier !== entry;
  const changedAt = !replaced && Date.parse(updated_at) <= run.now() ? updated_at : entry.first_seen_at;
  return (
    run.options.trigger === 'manual' ||
    (hasPassed(run, SETTLE_MINUTES, changedAt) &&
      hasPassed(run, MINUTES_BETWEEN_UPLOADS, docs[row.kind][row.key]?.uploaded_at))
  );
}
