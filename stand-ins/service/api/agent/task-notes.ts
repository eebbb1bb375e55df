/** A note that a running task leaves: it waits in the inbox, and only a task that completes releases it. */
import { readTaskOrigin, TASK_ORIGIN_SOURCE } from '@tarrowind/core/agent/run-context/task-origin.ts';
import { z } from 'zod';
import { addDocument, type Document } from '../../data/documents.ts';
import { found, json, type Reply } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';

const ofTask = { project_id: z.string(), run_id: z.uuid() };
const holding = z.object({
  action: z.literal('hold'),
  ...ofTask,
  operation_id: z.string().min(1),
  title: z.string().min(1),
  content: z.string().min(1),
  path: z.string(),
});
const settling = z.object({
  action: z.literal('settle'),
  ...ofTask,
  document_id: z.string(),
  state: z.enum(['completed', 'failed', 'stopped']),
});
/**
 * The action picks the schema, and the parsed type then tells handleTaskNote which of the two
 * functions fits.
 */
const noteRequest = z.discriminatedUnion('action', [holding, settling]);

export function handleTaskNote(call: AccountCall): Reply {
  const request = noteRequest.parse(call.body);
  const { id, version_number, status, metadata } =
    request.action === 'hold' ? hold(call, request) : settle(call, request);
  const task_state = readTaskOrigin(metadata)?.state;
  return json({ document_id: id, version_number, status, task_state, released: status !== 'proposed' });
}

/**
 * Also used for documents that a completed task writes directly, which is why the state is passed
 * in and not fixed to pending.
 */
export function taskOrigin(task: { run_id: string; operation_id: string; state: string }) {
  return { source: TASK_ORIGIN_SOURCE, ...task, recorded_at: new Date().toISOString() };
}

function hold({ store, account, user }: AccountCall, request: z.output<typeof holding>): Document {
  const { project_id, path, title, content, run_id, operation_id } = request;
  const place = { account_id: account.id, project_id, path };
  const metadata = { task_hold: true, task_origin: taskOrigin({ run_id, operation_id, state: 'pending' }) };
  const note = { kind: 'memory', source: 'task', status: 'proposed', title, body: content, metadata } as const;
  // The path within the project identifies the note. If a document is already there, it is
  // returned unchanged and the new title and content are not stored, so repeating a hold adds no
  // second note.
  return store.list('documents', place)[0] ?? addDocument(store, { ...place, ...note, author_id: user.id });
}

function settle({ store, account }: AccountCall, request: z.output<typeof settling>): Document {
  const { document_id, project_id, run_id, state } = request;
  const [stored] = store.list('documents', { id: document_id, account_id: account.id, project_id });
  const origin = readTaskOrigin(stored?.metadata);
  // A note can be settled only by the run that left it. A document of another run, or one without
  // a task origin, gets the same answer as a missing one.
  const note = found(origin?.run_id === run_id ? stored : undefined, 'note');
  // The first outcome stands. A note settled as failed keeps that state when completed arrives
  // later, and a repeated call does not move settled_at.
  if (origin?.state !== 'pending') return note;
  // Completion releases only a note that is still proposed. If its status was changed while it
  // waited, for instance to archived, the outcome is recorded but that status stays.
  const released = state === 'completed' && note.status === 'proposed';
  const metadata = { task_hold: !released, task_origin: { ...origin, state, settled_at: new Date().toISOString() } };
  return store.put('documents', { ...note, metadata, status: released ? 'background' : note.status });
}
