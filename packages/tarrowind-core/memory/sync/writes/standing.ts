/**
 * Whose text stands when a source and its document differ. Two computers often hold different texts under one key:
 * if each wrote its own whenever they differ, they would replace each other for ever.
 */
import { lastSourceHash, type MemorySyncDocRecord } from '../../store/state.ts';
import { isFrozenDocument } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';

type Seen = Pick<MemorySyncDocRecord, 'content_hash' | 'source_hash'>;

export type Standing = 'same' | 'source_changed' | 'service_changed' | 'both_changed';

/**
 * What to remember of both sides, given what was remembered of them before.
 *
 * @param lagMs what the clock that dated the source lacks to the service's
 */
export function seenNow(
  source: { content_hash: string; updated_at: string },
  document: LiveDocument,
  before: Seen | undefined,
  lagMs: number,
): Seen {
  const { content_hash: sourceHash, updated_at } = source;
  if (sourceHash === document.textHash || sourceHash === document.recordedHash) return { content_hash: sourceHash };
  if (before)
    return { content_hash: before.content_hash, ...(before.source_hash && { source_hash: before.source_hash }) };
  // They meet for the first time. The newer stands, unless the user had a hand in the document.
  const untouched = document.textHash === document.recordedHash && !isFrozenDocument(document);
  const yields = untouched && !(Date.parse(updated_at) + lagMs > Date.parse(document.updated_at));
  return { content_hash: document.recordedHash, ...(yields && { source_hash: sourceHash }) };
}

export function standingOf(sourceHash: string, document: LiveDocument, seen: Seen): Standing {
  if (sourceHash === document.textHash) return 'same';
  if (sourceHash === lastSourceHash(seen)) return 'service_changed';
  return document.textHash === seen.content_hash ? 'source_changed' : 'both_changed';
}
