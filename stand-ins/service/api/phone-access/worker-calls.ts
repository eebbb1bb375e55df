/** What a registered computer asks and reports. All of it can be sent twice without harm. */
import { z } from 'zod';
import { offeredProject, ownChat, taskApproval, taskEvent } from '../../data/phone-access-tables.ts';
import type { Row } from '../../data/tables.ts';
import { type Call, found, json, Refusal, type Reply } from '../../http/route.ts';
import type { Service } from '../../service.ts';

const MAX_BATCH_BYTES = 512 * 1024;

interface WorkerCall extends Call, Service {
  host: Row<'hosts'>;
}

const offer = z.object({ projects: z.array(offeredProject).max(100), capabilities: z.array(z.string()) });
const turnState = z.object({ status: z.string(), turn_id: z.string().nullable() });
const result = z.object({
  command_id: z.string(),
  lease_token: z.string(),
  status: z.enum(['succeeded', 'failed']),
  session: turnState,
  events: z.array(taskEvent),
});
const batch = turnState.extend({
  request_id: z.guid(),
  session_id: z.string(),
  expected_turn_id: z.string().nullable(),
  approval: taskApproval.nullable().default(null),
  events: z.array(taskEvent).max(100),
});
const snapshot = z.object({ tasks: z.array(ownChat).max(100) });
const details = z.object({ details: z.array(z.looseObject({ local_ref: z.string() })) });

export function poll({ store, switches, host, body }: WorkerCall): Reply {
  store.put('hosts', { ...host, ...offer.parse(body) });
  const due = store.list('phoneCommands', { host_id: host.id }).filter((row) => !row.offered_after_result);
  for (const row of due) if (row.result) store.put('phoneCommands', { ...row, offered_after_result: true });
  return json({
    commands: due.map(({ id, session_id, lease_token, fields }) => ({ id, session_id, lease_token, ...fields })),
    features: switches.phoneFeatures,
  });
}

export function takeResult({ store, host, body }: WorkerCall): Reply {
  const { command_id, lease_token, status, session, events } = result.parse(body);
  const command = found(store.list('phoneCommands', { id: command_id, host_id: host.id })[0], 'command');
  if (command.lease_token !== lease_token) throw new Refusal(409, 'lease', 'not the lease of this command');
  if (command.result) return json({ ok: true });
  store.put('phoneCommands', { ...command, result: status });
  const task = store.get('phoneTasks', command.session_id);
  const wasAnswered = command.fields.kind === 'approve' && status === 'succeeded';
  store.put('phoneTasks', {
    id: command.session_id,
    host_id: host.id,
    ...task,
    ...session,
    ...(wasAnswered && { approval: null }),
    events: [...(task?.events ?? []), ...events],
  });
  return json({ ok: true });
}

export function takeEvents({ store, host, body, bytes }: WorkerCall): Reply {
  if (bytes.length > MAX_BATCH_BYTES) throw new Refusal(400, 'too_large', 'the batch is too large');
  const { request_id, session_id, expected_turn_id, events, ...state } = batch.parse(body);
  const task = found(store.list('phoneTasks', { id: session_id, host_id: host.id })[0], 'task');
  if (task.batches.includes(request_id)) return json({ ok: true });
  if (task.turn_id !== expected_turn_id) throw new Refusal(409, 'turn_changed', 'the active turn changed');
  store.put('phoneTasks', {
    ...task,
    ...state,
    events: [...task.events, ...events],
    batches: [...task.batches, request_id],
  });
  return json({ ok: true });
}

export function takeSnapshot({ store, host, body }: WorkerCall): Reply {
  store.put('hosts', { ...host, own_chats: snapshot.parse(body).tasks });
  const asked = store.list('chatDetails', { host_id: host.id, detail: null });
  return json({ ok: true, detail_requests: asked.map(({ id, level }) => ({ local_ref: id, level })) });
}

export function takeDetails({ store, host, body }: WorkerCall): Reply {
  for (const detail of details.parse(body).details) {
    const [asked] = store.list('chatDetails', { id: detail.local_ref, host_id: host.id });
    if (asked) store.put('chatDetails', { ...asked, detail });
  }
  return json({ ok: true });
}
