import { z } from 'zod';
import type { Document } from '../data/documents.ts';
import { tables } from '../data/tables.ts';
import { found, json, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';

const documentQuery = z.object({ kind: tables.documents.shape.kind.optional(), project_id: z.string().optional() });

export const documentEndpoints: Endpoint[] = [
  { method: 'GET', path: '/documents', handle: listDocuments },
  { method: 'POST', path: '/documents/:id/status', writes: 'work', handle: archive },
];

/** All of them with their whole text, the archived ones too. */
function listDocuments({ store, account, query }: AccountCall): Reply {
  const { kind, project_id } = documentQuery.parse(query);
  const documents = store.list('documents', {
    account_id: account.id,
    ...(kind && { kind }),
    ...(project_id && { project_id: project_id === 'null' ? null : project_id }),
  });
  return json({ documents: documents.map(listed) });
}

function listed({ id, kind, project_id, path, title, body, version_number, status, updated_at, custom }: Document) {
  return { id, kind, project_id, path, title, content: body, version_number, status, updated_at, custom };
}

function archive({ store, account, id, body }: AccountCall): Reply {
  z.object({ action: z.literal('archive') }).parse(body);
  const document = found(store.list('documents', { id, account_id: account.id })[0], 'document');
  store.put('documents', { ...document, status: 'archived', updated_at: new Date().toISOString() });
  return json({ status: 'archived' });
}
