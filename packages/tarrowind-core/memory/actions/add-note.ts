/*
 * Saves a typed note as a memory document, at most once even when a reply is lost. The title and
 * body are redacted and trimmed first, since the size checks, the hash and the upload all use that
 * form. One listing of the project's memories then serves both to find an earlier save and to
 * choose a free path. When the write fails, a second listing may show that the note arrived after
 * all.
 */
import { posix } from 'node:path';
import type { AddedNote, NewNote } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { isFinalRefusal } from '../../engine/api/errors.ts';
import type { ListedDocument } from '../../engine/api/operations/documents.ts';
import { memorySyncQuotas } from '../consolidation/edition-limits.ts';
import { contentHash, slugify } from '../host-files/text-identity.ts';
import { readMemorySyncMode } from '../store/edition-mode.ts';

const LONGEST_TITLE = 256;

/** Saves a note that the user wrote. Its origin keeps every pass from changing it, so it needs no lease or lock. */
export async function addMemoryNote(api: ApiClient, note: NewNote): Promise<AddedNote> {
  const title = redactSecrets(note.title.replace(/\s+/g, ' ').trim()).redacted;
  const content = redactSecrets(note.body).redacted.trim();
  // Both lengths are judged after redaction, so a title counts as it would be stored.
  if (!title || title.length > LONGEST_TITLE) throw new Failure(memoryFailures.noTitle);
  if (!content) throw new Failure(memoryFailures.noText);

  const { mode, status } = await readMemorySyncMode(api);
  if (mode === 'unknown') throw new Failure(memoryFailures.unreachable);
  if (mode === 'none' || !status?.project_id) throw new Failure(memoryFailures.notEnrolled);
  // The quota is in UTF-8 bytes, not characters: "é" counts as two.
  if (mode === 'feryl' && Buffer.byteLength(content) > memorySyncQuotas.fileBytes) {
    throw new Failure(memoryFailures.noteTooLarge);
  }

  const { project_id } = status;
  const hash = contentHash(content);
  const listNotes = () => api.listDocuments({ kinds: ['memory'], project_id });
  const documents = await listNotes();
  // An earlier try may have been saved although its reply was lost.
  const earlier = findSaved(documents, title, hash);
  if (earlier) return { ...earlier, noop: true };

  const path = freePath(documents, title);
  const custom = {
    vextal_feryl: true,
    vextal_origin: 'note',
    vextal_note_key: posix.basename(path, '.md'),
    vextal_content_hash: hash,
    vextal_hosts: note.host ? [note.host] : [],
    vextal_sources: [],
  };
  try {
    const document = { project_id, kind: 'memory', title, path, content, metadata: { custom } };
    const reply = await api.ferylWriteDocument({ ...document, expected_version: 0, commit_message: 'Added in Vextal' });
    return { ...reply, path };
  } catch (failure) {
    // A final refusal is thrown at once. After any other failure the write may still have gone
    // through; if the new listing fails too, it counts as empty and the first failure is the one
    // thrown.
    const saved = !isFinalRefusal(failure) && findSaved(await listNotes().catch(() => []), title, hash);
    if (!saved) throw failure;
    return { ...saved, noop: false };
  }
}

/**
 * Hashes the listed content instead of reading the stored hash, so a note edited on the service
 * since no longer matches. Archived notes don't match either, so the same text can be added again.
 */
function findSaved(documents: ListedDocument[], title: string, hash: string): Omit<AddedNote, 'noop'> | undefined {
  const saved = documents.find(
    (document) =>
      document.status !== 'archived' &&
      document.custom?.vextal_origin === 'note' &&
      document.title === title &&
      contentHash(document.content) === hash,
  );
  return saved && { document_id: saved.id, version: saved.version_number, path: saved.path ?? '' };
}

/** A slug is letters, digits and hyphens, so the path is always one that the service takes. */
function freePath(documents: ListedDocument[], title: string): string {
  const taken = new Set(documents.map(({ path }) => path));
  const slug = slugify(title, 60);
  let path = `memory/${slug}.md`;
  // With memory/tea.md and memory/tea-2.md taken, the slug "tea" gives memory/tea-3.md. Paths of
  // archived documents in the listing count as taken too.
  for (let number = 2; taken.has(path); number++) path = `memory/${slug}-${number}.md`;
  return path;
}
