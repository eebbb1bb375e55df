/** Picks the first of a task's models that can be reached, before anything is sent to any of them. */

import type { FallbackRouting } from '@tarrowind/shared/agent/views/run-status.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { checkEndpointHealth } from '../../../connections/health.ts';
import type { NativeRun } from '../../run/run.ts';
import type { ModelRunServices } from './model-run-services.ts';
import { checkRoute, type ModelRoute, routesOf } from './route.ts';

/**
 * Applies to each route's health check alone, not to reading its key. Three routes that never
 * answer take about 30 seconds in turn.
 */
const PREFLIGHT_TIMEOUT_MS = 10_000;

type Skipped = FallbackRouting['skipped'];

/** The index of the route, or null. The choice is saved: a resumed run never moves to another provider. */
export async function selectFallback(services: ModelRunServices, run: NativeRun): Promise<number | null> {
  const routes = routesOf(run);
  // Undefined means that no choice was made yet, while null is a saved choice of no route. Null is
  // therefore returned as it is, without trying the routes again.
  if (run.selectedRoute !== undefined) {
    if (run.selectedRoute !== null && !routes[run.selectedRoute])
      throw new Failure(UNEXPLAINED, 'Saved routing selection is invalid');
    return run.selectedRoute;
  }
  // Artifacts or results show that the task has already done something, so a first choice of route
  // is refused here.
  if (run.artifacts.length > 0 || run.snapshot.results.length > 0) {
    throw new Failure(UNEXPLAINED, 'Execution evidence requires reconciliation before routing');
  }

  const skipped: Skipped = [];
  // Routes are tried in order and the loop ends at the first usable one, so skipped holds exactly
  // the routes before it and its length is the chosen index. With three routes of which the first
  // is unhealthy and the second works, skipped has one entry and index 1 is a fallback. If all
  // three fail, the length is 3 and the choice is null.
  for (const [index, route] of routes.entries()) {
    const reason = await reasonToSkip(services, run, route);
    if (!reason) break;
    skipped.push({ index, reason });
  }
  const selectedIndex = skipped.length < routes.length ? skipped.length : null;
  const reason =
    selectedIndex === null ? 'no_available_route' : selectedIndex === 0 ? 'primary_available' : 'fallback_selected';
  run.selectedRoute = selectedIndex;
  run.snapshot.routing = { mode: 'fallback', selectedIndex, reason, skipped };
  await services.records.save(run);
  return selectedIndex;
}

export function showNoRoute({ snapshot }: NativeRun): void {
  snapshot.state = 'needs_attention';
  snapshot.error = taskFailures.noRoute;
  // One route skipped for another reason, such as a missing credential, leaves the stop cause
  // unset, since the endpoints alone do not explain the stop.
  if (snapshot.routing?.skipped.every(({ reason }) => reason === 'unhealthy')) {
    snapshot.stopCause = { reason: 'endpoint_unavailable' };
  }
}

async function reasonToSkip(
  services: ModelRunServices,
  run: NativeRun,
  route: ModelRoute,
): Promise<Skipped[number]['reason'] | undefined> {
  // Run after each wait, as approval may change while the key is read or the endpoint is probed.
  // What it throws ends the whole selection instead of skipping the route.
  const recheck = () => checkRoute(services, run, route, 'Endpoint approval changed during preflight');
  const { identity, endpoint } = await checkRoute(services, run, route, 'Endpoint approval changed before preflight');
  const key = endpoint.auth === 'none' ? undefined : await services.connections.keys.read(identity, endpoint);
  await recheck();
  // Only null means a missing key; undefined stands for an endpoint that needs none.
  if (key === null) return 'credential_missing';

  const wanted = route.model.model;
  const signal = AbortSignal.any([run.attempt.controller.signal, AbortSignal.timeout(PREFLIGHT_TIMEOUT_MS)]);
  // Any failure here, a timeout included, becomes undefined and counts as unhealthy below.
  const health = await unlessAborted(checkEndpointHealth(endpoint, key, { wanted: [wanted] }), signal).catch(
    () => undefined,
  );
  await recheck();
  if (!health?.healthy) return 'unhealthy';
  return health.models.some(({ id }) => id === wanted) ? undefined : 'model_unavailable';
}
