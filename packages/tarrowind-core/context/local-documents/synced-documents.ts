import { fieldsOf } from '@tarrowind/shared/json.ts';
import { loadSyncedDocumentIndex, newestSyncTime } from './load-documents.ts';
import { type DocumentFilter, readSyncedDocuments, searchSyncedDocuments } from './search-documents.ts';

const MAX_LIMIT = 50;

/**
 * Answers the agents' searches and reads from the files on this computer, without the service. They are read afresh for
 * each request, which arrives unchecked.
 */
export const syncedDocuments = {
  async search(body: unknown) {
    const request = fieldsOf(body);
    if (typeof request.query !== 'string') throw new Error('query is required');
    const index = await loadSyncedDocumentIndex();
    const hits = await searchSyncedDocuments(index, request.query, filterOf(request));
    return { hits, synced_at: newestSyncTime(index) };
  },

  async read(body: unknown) {
    const request = fieldsOf(body);
    const index = await loadSyncedDocumentIndex();
    const documents = readSyncedDocuments(index, { ...filterOf(request), document_id: request.document_id });
    return { documents, synced_at: newestSyncTime(index) };
  },
};

function filterOf({ kinds, limit }: Record<string, unknown>): DocumentFilter {
  return {
    kinds: Array.isArray(kinds) ? kinds : undefined,
    limit: typeof limit === 'number' ? Math.min(Math.max(Math.floor(limit), 1), MAX_LIMIT) : undefined,
  };
}
