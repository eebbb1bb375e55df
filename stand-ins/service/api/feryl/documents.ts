import { z } from 'zod';
import { addDocument, type Document, reviseDocument } from '../../data/documents.ts';
import { found, json, type Reply } from '../../http/route.ts';
import type { AccountCall, Endpoint } from '../rules/access.ts';
import { enrolment, KINDS, liveDocuments, refusal, WRITE_LIMIT } from './edition.ts';
import { requireLiveToken } from './leases.ts';

const writeSchema = z.object({
  project_id: z.string(),
  kind: z.enum(['memory', 'plan', 'skill']),
  document_id: z.string().optional(),
  expected_version: z.int().optional(),
  title: z.string().min(1).max(256),
  path: z.string(),
  content: z.string(),
  metadata: z.object({ custom: z.record(z.string(), z.unknown()) }),
  commit_message: z.string().optional(),
  fencing_token: z.number().optional(),
});
type Write = z.output<typeof writeSchema>;

export const ferylDocumentEndpoints: Endpoint[] = [
  { method: 'POST', path: '/feryl/documents', writes: 'memory', handle: writeDocument },
  { method: 'DELETE', path: '/feryl/memory', writes: 'memory', handle: deleteMemory },
];

function writeDocument(call: AccountCall): Reply {
  const write = writeSchema.parse(call.body);
  const { store, account } = call;
  const { project_id, kind, title, path, content: body, commit_message } = write;
  const feryl = enrolment(call, project_id);
  if (write.fencing_token !== undefined) requireLiveToken(call, write.fencing_token);
  if (!KINDS[kind].path.test(path) || path.includes('..')) throw refusal(400, 'feryl_unsafe_path');

  const known = documentMeant(call, write);
  const text = { title, body, custom: write.metadata.custom };
  if (known?.body === body) {
    // A second creation of the same text must not replace what the first said about it.
    return saved(write.document_id ? store.put('documents', { ...known, ...text }) : known, true);
  }
  if (feryl.active) {
    if (Buffer.byteLength(body) > KINDS[kind].bytes) throw refusal(413, 'feryl_file_too_large');
    if (feryl.writes >= WRITE_LIMIT) throw refusal(429, 'feryl_write_limit');
    if (!known && liveDocuments(call, kind).length >= call.switches.ferylRoom[kind])
      throw refusal(403, KINDS[kind].full);
  }
  store.put('accounts', { ...account, feryl: { ...feryl, writes: feryl.writes + 1 } });
  if (known) return saved(reviseDocument(store, known, text, commit_message), false);
  const owners = { account_id: account.id, project_id, author_id: call.user.id };
  return saved(addDocument(store, { ...owners, ...text, kind, path, source: 'sync' }, commit_message), false);
}

/** The document that a write replaces, or none for a new one. */
function documentMeant(call: AccountCall, write: Write): Document | undefined {
  const { project_id, kind, path, document_id } = write;
  if (document_id) {
    const named = ownDocument(call, document_id);
    if (named.kind !== kind || named.project_id !== project_id) throw refusal(409, 'feryl_identity_immutable');
    return atVersion(named, write.expected_version);
  }
  const taken = call.store.list('documents', { project_id, kind, path }).find(({ status }) => status !== 'archived');
  if (taken && taken.body !== write.content && kind !== 'skill') throw refusal(409, 'feryl_path_conflict');
  return taken;
}

function deleteMemory(call: AccountCall): Reply {
  const asked = z.object({ document_id: z.string(), expected_version: z.int() }).parse(call.body);
  const { id, kind, version_number } = ownDocument(call, asked.document_id);
  if (version_number !== asked.expected_version) throw refusal(409, 'feryl_version_conflict');
  if (kind !== 'memory') throw refusal(403, 'forbidden');
  call.store.remove('documents', id);
  for (const version of call.store.list('versions', { document_id: id })) call.store.remove('versions', version.id);
  return json({ deleted: true });
}

function ownDocument({ store, account }: AccountCall, id: string): Document {
  const document = store.get('documents', id);
  return found(document?.account_id === account.id ? document : undefined, 'document');
}

function atVersion(document: Document, expected: number | undefined): Document {
  if (document.status === 'archived' || document.version_number !== expected) {
    throw refusal(409, 'feryl_version_conflict');
  }
  return document;
}

function saved({ id, version_number }: Document, noop: boolean): Reply {
  return json({ document_id: id, version: version_number, noop });
}
