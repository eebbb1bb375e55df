import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { json, Refusal, type Reply, type Route } from '../../http/route.ts';
import type { Service } from '../../service.ts';
import { type AccountCall, API_PATH, type Endpoint } from '../rules/access.ts';
import { poll, takeDetails, takeEvents, takeResult, takeSnapshot } from './worker-calls.ts';

const registration = z.object({
  host_id: z.guid(),
  name: z.string().max(120),
  worker_token: z.string().regex(/^\w{3}_[\w-]{64}$/),
});

export const hostEndpoints: Endpoint[] = [{ method: 'POST', path: '/agent-control/hosts', handle: registerHost }];

const WORKER_CALLS = {
  '': poll,
  '/results': takeResult,
  '/events': takeEvents,
  '/tasks': takeSnapshot,
  '/tasks/detail': takeDetails,
};

/** They take a host's worker token in the place of a sign-in. */
export function workerRoutes(service: Service): Route[] {
  return Object.entries(WORKER_CALLS).map(([path, handle]) => ({
    method: 'POST',
    path: `${API_PATH}/agent-control/worker${path}`,
    handle(call) {
      const token = /^Bearer (.+)$/.exec(call.headers.authorization ?? '')?.[1] ?? '';
      const [host] = service.store.list('hosts', { token_hash: sha256Hex(token) });
      if (!host) throw new Refusal(401, 'unauthorized', 'not a worker token');
      if (z.object({ host_id: z.string() }).parse(call.body).host_id !== host.id) {
        throw new Refusal(403, 'wrong_host', 'the token is of another host');
      }
      return handle({ ...call, ...service, host });
    },
  }));
}

/** The same registration again gets the same answer. */
function registerHost({ store, account, user, body }: AccountCall): Reply {
  const { host_id: id, name, worker_token } = registration.parse(body);
  const token_hash = sha256Hex(worker_token);
  const host =
    store.get('hosts', id) ?? store.put('hosts', { id, account_id: account.id, user_id: user.id, name, token_hash });
  if (host.token_hash !== token_hash || host.user_id !== user.id)
    throw new Refusal(409, 'host_taken', 'the id is taken');
  return json({ host_id: id });
}
