/** One device at a time writes an agent's documents. */
import { z } from 'zod';
import { json, type Reply } from '../../http/route.ts';
import type { AccountCall, Endpoint } from '../rules/access.ts';
import { enrolment, refusal } from './edition.ts';

const claim = z.object({ host: z.string(), device_id: z.string(), holder: z.string() });

export const leaseEndpoints: Endpoint[] = [
  { method: 'POST', path: '/feryl/lease', writes: 'memory', handle: acquire },
  { method: 'DELETE', path: '/feryl/lease', handle: release },
];

/** The token of any of the project's leases will do. */
export function requireLiveToken(call: AccountCall, token: number): void {
  const [lease] = call.store.list('leases', { account_id: call.account.id, fencing_token: token });
  if (!lease || lease.expires_at <= Date.now()) throw refusal(409, 'feryl_lease_lost');
}

/** A device may take over its own lease, or an app that was killed would wait for it to run out. */
function acquire(call: AccountCall): Reply {
  const asked = claim.extend({ project_id: z.string(), ttl_seconds: z.number().positive() }).parse(call.body);
  const { project_id, ttl_seconds, ...holder } = asked;
  enrolment(call, project_id);
  const leases = call.store.list('leases', { account_id: call.account.id });
  const held = leases.find(({ host }) => host === holder.host);
  if (held && held.expires_at > Date.now() && held.device_id !== holder.device_id) return json({ acquired: false });
  const fencing_token = Math.max(0, ...leases.map((lease) => lease.fencing_token)) + 1;
  const expires_at = Date.now() + ttl_seconds * 1000;
  call.store.put('leases', { ...held, ...holder, account_id: call.account.id, fencing_token, expires_at });
  return json({ acquired: true, fencing_token });
}

/** The row stays, so that no token is given twice. */
function release({ store, account, body }: AccountCall): Reply {
  const [lease] = store.list('leases', {
    ...claim.extend({ fencing_token: z.int() }).parse(body),
    account_id: account.id,
  });
  if (lease) store.put('leases', { ...lease, expires_at: 0 });
  return json({ released: lease !== undefined });
}
