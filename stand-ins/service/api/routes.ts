/*
 * Gathers the endpoints of the whole API into one list of routes for a given service. Families are
 * plain tables of endpoints and know nothing of tokens or membership; `accountRoute` wraps each
 * entry with those checks and puts the API's base before its path. Routes that do not fit this
 * pattern are built by functions of their own.
 */
import type { Route } from '../http/route.ts';
import type { Service } from '../service.ts';
import { executorRoutes, workflowEndpoints } from '../workflows/endpoints.ts';
import { accountEndpoints } from './account.ts';
import { creditEndpoints } from './agent/credit-gateway.ts';
import { agentEndpoints } from './agent/endpoints.ts';
import { deviceEndpoints } from './devices/endpoints.ts';
import { documentEndpoints } from './documents.ts';
import { editBrokerEndpoints } from './edit-broker.ts';
import { ferylEndpoints } from './feryl/endpoints.ts';
import { localSourceEndpoints, scannerRoute } from './local-sources.ts';
import { meRoute } from './me.ts';
import { memoryEndpoints } from './memory.ts';
import { hostEndpoints, workerRoutes } from './phone-access/endpoints.ts';
import { planEndpoints } from './plans.ts';
import { projectEndpoints } from './projects.ts';
import { realtimeEndpoints } from './realtime.ts';
import { resolveEndpoints } from './resolve.ts';
import { accountRoute } from './rules/access.ts';
import { storageRoute, uploadEndpoints } from './uploads.ts';
import { usageEndpoints } from './usage.ts';
import { contractEndpoints } from './workspace-contract.ts';

/** A new family of endpoints is one file and one line here. */
const FAMILIES = [
  resolveEndpoints,
  accountEndpoints,
  agentEndpoints,
  contractEndpoints,
  creditEndpoints,
  deviceEndpoints,
  documentEndpoints,
  editBrokerEndpoints,
  ferylEndpoints,
  hostEndpoints,
  localSourceEndpoints,
  memoryEndpoints,
  planEndpoints,
  projectEndpoints,
  realtimeEndpoints,
  uploadEndpoints,
  usageEndpoints,
  workflowEndpoints,
];

/**
 * The routes listed singly do not pass through `accountRoute`, so its membership check,
 * private-mode refusal and headers do not apply to them here. An endpoint added to a family gets
 * all three, but must declare `writes` for a mode to refuse it.
 */
export function apiRoutes(service: Service): Route[] {
  return [
    meRoute(service),
    scannerRoute(service),
    storageRoute(service),
    ...workerRoutes(service),
    ...executorRoutes(service),
    ...FAMILIES.flat().map((endpoint) => accountRoute(service, endpoint)),
  ];
}
