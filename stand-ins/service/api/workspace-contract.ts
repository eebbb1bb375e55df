/*
 * Keeps a project's contract document in step with the text that a client sends. A sync checks the
 * request, looks up the account's contract in that project, and then adds it, revises it or leaves
 * it as it is. Each of these outcomes answers with the document's id, its version number and
 * whether anything changed.
 */
import { z } from 'zod';
import { addDocument, type Document, reviseDocument } from '../data/documents.ts';
import { json, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';
import { projectIdFor } from './rules/project-match.ts';

/**
 * The three `expected_` fields may be null but must be present.
 */
const contractSync = z.object({
  project_id: z.string().min(1),
  title: z.string().min(1).max(256),
  content: z.string().min(1),
  expected_document_id: z.string().nullable(),
  expected_version_number: z.int().nullable(),
  expected_content_hash: z.string().nullable(),
});

export const contractEndpoints: Endpoint[] = [
  { method: 'POST', path: '/workspace-contract/sync', writes: 'work', handle: syncContract },
];

/** The workspace's file always wins. A client has no way to renew a stale baseline, so one is not refused. */
function syncContract(call: AccountCall): Reply {
  const { store, account, user } = call;
  const request = contractSync.parse(call.body);
  // These fields are both the search and part of the new document, so a contract added here is
  // found by the next sync.
  const place = { account_id: account.id, project_id: projectIdFor(call, request), kind: 'contract' } as const;
  const text = { title: request.title, body: request.content };
  const [current] = store.list('documents', place);
  if (!current) {
    return synced(
      addDocument(store, { ...place, ...text, path: 'CONTRACT.md', source: 'sync', author_id: user.id }),
      true,
    );
  }
  // Sending the same title and body again makes no new version and answers `changed: false`.
  const changed = current.title !== text.title || current.body !== text.body;
  return synced(changed ? reviseDocument(store, current, text) : current, changed);
}

function synced({ id, version_number }: Document, changed: boolean): Reply {
  return json({ document_id: id, version_number, changed });
}
