/** The memory-sync edition: its status, what the devices report, and the endpoints of the files beside this one. */
import { z } from 'zod';
import { tables } from '../../data/tables.ts';
import { json, type Reply } from '../../http/route.ts';
import type { AccountCall, Endpoint } from '../rules/access.ts';
import { ferylDocumentEndpoints } from './documents.ts';
import { enrolment, liveDocuments } from './edition.ts';
import { leaseEndpoints, requireLiveToken } from './leases.ts';
import { suggestionEndpoints } from './suggestions.ts';

const syncReport = z.object({
  project_id: z.string(),
  status: z.enum(['synced', 'needs_attention']),
  agents: z.array(tables.syncedAgents.pick({ host: true, status: true, device_id: true, items: true })).default([]),
  fencing_token: z.number().optional(),
});

export const ferylEndpoints: Endpoint[] = [
  { method: 'GET', path: '/feryl', handle: status },
  { method: 'POST', path: '/feryl/sync', writes: 'work', handle: takeReport },
  {
    method: 'GET',
    path: '/feryl/agents',
    handle: ({ store, account }) => json({ agents: store.list('syncedAgents', { account_id: account.id }) }),
  },
  ...ferylDocumentEndpoints,
  ...leaseEndpoints,
  ...suggestionEndpoints,
];

function status(call: AccountCall): Reply {
  const [files, plans, skills] = (['memory', 'plan', 'skill'] as const).map((kind) => liveDocuments(call, kind).length);
  const now = new Date();
  const nextMonth = new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1)).toISOString();
  return json({ feryl: { resets_at: nextMonth, ...enrolment(call), files, plans, skills } });
}

function takeReport(call: AccountCall): Reply {
  const { project_id, agents, fencing_token } = syncReport.parse(call.body);
  enrolment(call, project_id);
  if (fencing_token !== undefined) requireLiveToken(call, fencing_token);
  const account_id = call.account.id;
  for (const agent of agents) {
    call.store.put('syncedAgents', { ...agent, account_id, id: `${account_id}:${agent.device_id}:${agent.host}` });
  }
  return json({ ok: true });
}
