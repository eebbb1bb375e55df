/** Folders of somebody's computer as sources of a project: their registration, and the scans that arrive for them. */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { found, json, type Reply, type Route } from '../http/route.ts';
import type { Service } from '../service.ts';
import { type AccountCall, accountRoute, type Endpoint } from './rules/access.ts';

const link = z.object({
  project_id: z.string().nullable(),
  project_name: z.string().trim().min(1).max(64).optional(),
  sources: z
    .array(
      z.object({
        client_key: z.string(),
        display_name: z.string().min(1),
        source_type: z.enum(['git', 'directory']),
        provider: z.string(),
        remote_identity: z.string().nullable(),
        fingerprint: z.hash('sha256'),
      }),
    )
    .min(1),
});

const scan = z.looseObject({
  projectId: z.string(),
  source_id: z.string(),
  manifest: z.looseObject({ components: z.array(z.unknown()), functions: z.array(z.unknown()) }),
  scan_meta: z.looseObject({ trigger: z.enum(['manual', 'automatic', 'retry']) }),
});

export const localSourceEndpoints: Endpoint[] = [
  { method: 'POST', path: '/projects/local-link', writes: 'work', handle: linkSources },
];

/** The scanner lies outside the versioned API, behind the same checks. */
export function scannerRoute(service: Service): Route {
  const route = accountRoute(service, { method: 'POST', path: '', writes: 'work', handle: takeScan });
  return { ...route, path: '/api/scanner/graph/local' };
}

function linkSources(call: AccountCall): Reply {
  const { project_id, project_name, sources: offered } = link.parse(call.body);
  const name = project_name ?? offered[0]?.display_name ?? '';
  const project = project_id
    ? ownProject(call, project_id)
    : call.store.put('projects', { name, account_id: call.account.id });
  const sources = [...project.sources];
  const answers = offered.map(({ client_key, source_type, ...facts }) => {
    const known = sources.find(({ fingerprint }) => fingerprint === facts.fingerprint);
    const source = known ?? { id: randomUUID(), type: 'local', scan_mode: 'local', latest_scan: null, ...facts };
    if (!known) sources.push(source);
    return { client_key, id: source.id, display_name: source.display_name };
  });
  call.store.put('projects', { ...project, sources });
  return json({ project_id: project.id, sources: answers });
}

function takeScan(call: AccountCall): Reply {
  const payload = scan.parse(call.body);
  const project = ownProject(call, payload.projectId);
  const source = found(
    project.sources.find(({ id }) => id === payload.source_id),
    'source',
  );
  const { id, created_at } = call.store.put('scans', { source_id: payload.source_id, payload });
  const scanned = { ...source, latest_scan: { id, status: 'completed', created_at } };
  call.store.put('projects', {
    ...project,
    sources: project.sources.map((each) => (each === source ? scanned : each)),
  });
  return json({ scan_id: id }, 201);
}

function ownProject({ store, account }: AccountCall, id: string) {
  return found(store.list('projects', { id, account_id: account.id })[0], 'project');
}
