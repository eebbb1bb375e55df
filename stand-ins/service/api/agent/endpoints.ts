/** What a local agent's task asks of the service. */
import { z } from 'zod';
import { json, type Reply } from '../../http/route.ts';
import type { AccountCall, Endpoint } from '../rules/access.ts';
import { listInventory } from './inventory.ts';
import { admitTurn, bindContext, openSession, recordUsage } from './sessions.ts';
import { handleTaskNote } from './task-notes.ts';

/**
 * Query values arrive as text, so the limit is coerced: "20" becomes 20. A limit above 100 fails
 * the parse instead of being lowered to 100, and so does a missing one, which coerces to NaN.
 */
const featureQuery = z.object({ project_id: z.string(), status: z.string(), limit: z.coerce.number().max(100) });
/**
 * Strict, so a field that is not named here, such as an account_id, fails the parse instead of
 * being stored with the definition.
 */
const connection = z.strictObject({
  id: z.uuid(),
  name: z.string().min(1),
  base_url: z.url(),
  protocol: z.string(),
  server_kind: z.string(),
  auth_mode: z.string(),
  model_ids: z.array(z.string()).max(100),
  enabled: z.boolean(),
});

/**
 * The session routes build on one another: the first answers with the id that the other three take
 * in their path, and the context step answers with the context_bundle_id that turns and usage must
 * quote.
 */
export const agentEndpoints: Endpoint[] = [
  { method: 'GET', path: '/agent/native/status', handle: () => json({ ready: true, capabilities: { harness: true } }) },
  { method: 'GET', path: '/features', handle: listFeatures },
  { method: 'GET', path: '/agent/native/endpoints', handle: listConnections },
  { method: 'POST', path: '/agent/native/endpoints', writes: 'work', handle: publishConnection },
  { method: 'GET', path: '/agent/native/context-inventory', handle: listInventory },
  { method: 'POST', path: '/agent/sessions', writes: 'work', handle: openSession },
  { method: 'POST', path: '/agent/native/sessions/:id/context', writes: 'work', handle: bindContext },
  { method: 'POST', path: '/agent/native/sessions/:id/turns', writes: 'work', handle: admitTurn },
  { method: 'POST', path: '/agent/native/sessions/:id/usage', writes: 'work', handle: recordUsage },
  { method: 'POST', path: '/memory/task-notes', writes: 'memory', handle: handleTaskNote },
];

function listFeatures({ store, account, query }: AccountCall): Reply {
  const { project_id, status, limit } = featureQuery.parse(query);
  const features = store.list('features', { account_id: account.id, project_id });
  // The status is a comma-separated list of whole names, and the limit counts what is left after
  // that filter. With "open,done" and a limit of 2, rows that are open, held, done and open give
  // the first open one and the done one.
  return json({ features: features.filter((feature) => status.split(',').includes(feature.status)).slice(0, limit) });
}

function listConnections({ store, account }: AccountCall): Reply {
  return json({ endpoints: store.list('endpoints', { account_id: account.id }) });
}

function publishConnection({ store, account, body }: AccountCall): Reply {
  const definition = connection.parse(body);
  return json(store.put('endpoints', { id: definition.id, account_id: account.id, definition }));
}
