/*
 * Serves the documents of an account over HTTP: listing, reading, writing and archiving. Requests
 * are parsed with zod, and each lookup is limited to the caller's account, so a document of
 * another account counts as not found. Writing either adds a document or revises an existing one,
 * and leaves the versions to the data layer. Archiving changes the stored row directly. What the
 * store calls body is called content in requests and answers.
 */
import { z } from 'zod';
import { addDocument, type Document, reviseDocument, standingOf, versionIdOf } from '../data/documents.ts';
import { tables } from '../data/tables.ts';
import { found, json, type Reply } from '../http/route.ts';
import { taskOrigin } from './agent/task-notes.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';

const documentQuery = z.object({ kind: tables.documents.shape.kind.optional(), project_id: z.string().optional() });
/**
 * A document_id that is null or left out means a new document. The project_id must be given even
 * when it is null, so a document of the whole team is a stated choice and not an omission.
 */
const documentWrite = z.object({
  document_id: z.string().nullish(),
  kind: tables.documents.shape.kind,
  title: z.string().min(1),
  path: z.string().nullable(),
  content: z.string(),
  project_id: z.string().nullable(),
  commit_message: z.string().optional(),
  metadata: z.object({ custom: tables.documents.shape.custom }),
  task: z.object({ run_id: z.uuid(), operation_id: z.string(), state: z.literal('completed') }).optional(),
});

export const documentEndpoints: Endpoint[] = [
  { method: 'GET', path: '/documents', handle: listDocuments },
  { method: 'GET', path: '/documents/:id', handle: readDocument },
  { method: 'POST', path: '/documents', writes: 'memory', handle: writeDocument },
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

function readDocument(call: AccountCall): Reply {
  const document = ownDocument(call, call.id);
  // The order of the spreads matters: standingOf comes after the plain fields, so its status
  // replaces the stored one that listed returns.
  return json({
    ...listed(document),
    ...standingOf(document),
    account_id: document.account_id,
    version_id: versionIdOf(call.store, document),
    scope: document.project_id ? 'project' : 'team',
    locked_to_owners: false,
  });
}

function writeDocument(call: AccountCall): Reply {
  const { document_id, content, commit_message, metadata, task, ...named } = documentWrite.parse(call.body);
  // Spreading metadata lifts custom to a field of the document. The account and the author come
  // from the call and stand last, so the request cannot set them.
  const fields = { ...named, ...metadata, body: content, account_id: call.account.id, author_id: call.user.id };
  // The origin is used only when a document is added; a revision passes over the task. Spread
  // after source "sync", it turns the source into "task", and without a task the spread of
  // undefined changes nothing.
  const origin = task && ({ source: 'task', metadata: { task_origin: taskOrigin(task) } } as const);
  const { id, version_number } = document_id
    ? reviseDocument(call.store, ownDocument(call, document_id), fields, commit_message)
    : addDocument(call.store, { ...fields, source: 'sync', ...origin }, commit_message);
  return json({ document_id: id, version_number });
}

function ownDocument({ store, account }: AccountCall, id: string): Document {
  return found(store.list('documents', { id, account_id: account.id })[0], 'document');
}

function archive(call: AccountCall): Reply {
  const { store, id, body } = call;
  z.object({ action: z.literal('archive') }).parse(body);
  const document = ownDocument(call, id);
  // The version number stays as it is, since the text does not change. Setting updated_at is done
  // by hand here because this write does not go through reviseDocument. Archiving again succeeds
  // and moves the time forward.
  store.put('documents', { ...document, status: 'archived', updated_at: new Date().toISOString() });
  return json({ status: 'archived' });
}
