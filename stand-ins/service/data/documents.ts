/** The two ways a document is written, each of which leaves a version behind, and what follows from its row. */
import { found } from '../http/route.ts';
import type { Store } from './store.ts';
import type { NewRow, Row } from './tables.ts';

export type Document = Row<'documents'>;

export const CONTEXT_KINDS = ['memory', 'skill', 'goal', 'schema', 'decision'];

export function addDocument(store: Store, fields: NewRow<'documents'>, commitMessage: string | null = null): Document {
  return store.transaction(() => {
    const document = store.put('documents', fields);
    const { id, version_number, title, body } = document;
    store.put('versions', { document_id: id, version_number, title, body, commit_message: commitMessage });
    return document;
  });
}

/** Every revision is a new version, also one that changes nothing, so that a client's needless write shows. */
export function reviseDocument(
  store: Store,
  document: Document,
  changes: Partial<Document>,
  commitMessage: string | null = null,
): Document {
  const next = { version_number: document.version_number + 1, updated_at: new Date().toISOString() };
  return addDocument(store, { ...document, ...next, ...changes, id: document.id }, commitMessage);
}

export function versionIdOf(store: Store, { id, version_number }: Document): string {
  return found(store.list('versions', { document_id: id, version_number }).at(-1), 'version').id;
}

/** The API tells a document's life cycle apart from the status in its metadata; a row has one column for both. */
export function standingOf({ status, pinned, custom, metadata }: Document) {
  return {
    status: status === 'archived' ? status : 'approved',
    metadata: { ...metadata, status, pinned, custom },
  };
}
