/** What a person does in the service's web app, as part of the control interface. `orders.ts` is its client. */
import { DeviceEnvelope } from '@tarrowind/shared/contracts/workflows/device-envelope.ts';
import { z } from 'zod';
import type { Store } from '../data/store.ts';
import { tables } from '../data/tables.ts';
import { found, json, type Route } from '../http/route.ts';
import { addMember, addWorker, sayAsWorker } from './chats.ts';
import { grantChildren } from './children/grants.ts';
import { declineChild, dispatchChild, relayResult, requestsOf } from './children/reviewed.ts';
import { endRun, stageOf, startStage } from './stages.ts';

/**
 * Offers the stage, grant and child operations as HTTP routes for the control interface. Each
 * route takes the id from its path, checks any body it uses against a schema, and hands over to a
 * function that does the work. The schema here picks the handoff fields that a caller may set, and
 * serves both for starting a stage and for dispatching a reviewed child.
 */
const stageOrder = tables.handoffs.pick({
  id: true,
  run_id: true,
  flow_id: true,
  executor_id: true,
  feature_id: true,
  step: true,
  input: true,
});
const memberOrder = z.strictObject({ device_id: z.string() });
const workerMessage = z.strictObject({ worker_id: z.string(), body: z.string() });

/**
 * The input type describes an order before parsing, so fields that the schema fills with defaults
 * may be left out.
 */
export type StageOrder = z.input<typeof stageOrder>;

export function workflowControlRoutes(store: Store): Route[] {
  // Looks the stage up afresh for each request, as the rows may have changed since the last one.
  const stage = (id: string) => stageOf(store, id);
  // A grant may be asked for without a body: it becomes an empty order, and `grantChildren` fills
  // in the defaults and does the strict parsing.
  return [
    route('GET', '/executors/:id', (id) => found(store.get('executors', id), 'executor')),
    route('POST', '/stages', (_, body) => startStage(store, stageOrder.parse(body))),
    route('GET', '/stages/:id', stage),
    route('POST', '/stages/:id/cancel', (id) => endRun(store, stage(id).run.id, 'cancelled')),
    route('POST', '/stages/:id/fail', (id) => endRun(store, stage(id).run.id, 'failed')),
    route('POST', '/stages/:id/members', (id, body) => addMember(store, stage(id), memberOrder.parse(body).device_id)),
    route('POST', '/stages/:id/workers', (id) => addWorker(store, stage(id))),
    route('POST', '/stages/:id/worker-messages', (id, body) => {
      const message = workerMessage.parse(body);
      return sayAsWorker(store, stage(id), message.worker_id, message.body);
    }),
    route('POST', '/stages/:id/grants', (id, body) =>
      grantChildren(store, stage(id), z.looseObject({}).parse(body ?? {})),
    ),
    route('GET', '/stages/:id/children', (id) => requestsOf(store, stage(id))),
    route('POST', '/children/:id/dispatch', (id, body) => dispatchChild(store, id, stageOrder.parse(body))),
    route('POST', '/children/:id/relay', (id, body) => relayResult(store, id, DeviceEnvelope.parse(body))),
    route('POST', '/children/:id/decline', (id) => declineChild(store, id)),
  ];
}

/**
 * Work that returns nothing, such as `relayResult`, is answered with `{ ok: true }`, so the client
 * gets a JSON body either way. The work sees the id and the body, not the rest of the call.
 */
function route(method: string, path: string, work: (id: string, body: unknown) => unknown): Route {
  return { method, path, handle: ({ body }, id) => json(work(id, body) ?? { ok: true }) };
}
