/** The context for an agent's turn, and the guards around its edits and deployments. */
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import { type ResolveTurn, type ResolveV2Request, replayResolveV2, resolveV2 } from '../resolve/resolution.ts';
import type { ResolveStreamOptions } from '../resolve/stream.ts';
import { route } from './route.ts';

/**
 * The limit in milliseconds for a delivery report whose caller sets none.
 */
const DELIVERY_TIMEOUT_MS = 2000;

export function contextOperations(api: ApiRequests) {
  // One function serves two names below, because both kinds of call post to the same path. Only
  // the body tells the service whether it is asked about an edit or about a lease, so a change
  // here changes both.
  const editGuard = (action: object, options?: AccountOption) => api.request('POST', '/edit-guard', action, options);
  return {
    resolve: (request: object, options?: ApiRequestOptions) =>
      api.request<ResolvePayload>('POST', '/resolve', request, options),
    resolveV2: (request: ResolveV2Request, options?: ResolveStreamOptions) => resolveV2(api, request, options),
    replayResolveV2: (resolveId: string, turn: ResolveTurn, options?: ResolveStreamOptions) =>
      replayResolveV2(api, resolveId, turn, options),
    // The timeout comes after the spread and uses `??`, so an explicit undefined also gets the
    // default of 2000. A caller's 500 stays 500, and even 0 is kept.
    reportResolveV2Delivery: (resolveId: string, report: object, options: ApiRequestOptions = {}) =>
      api.request('POST', route`/resolve/v2/${resolveId}/delivery`, report, {
        ...options,
        requestTimeoutMs: options.requestTimeoutMs ?? DELIVERY_TIMEOUT_MS,
      }),

    nativeSessionHook: (hook: object, options?: ApiRequestOptions) =>
      api.request('POST', '/agent-control/hook', hook, options),
    deployGuard: (deployment: object, options?: AccountOption) =>
      api.request('POST', '/deploy-guard', deployment, options),
    editGuard,
    /** Takes and releases edit leases. The caller checks that the reply confirms what it asked for. */
    editBroker: editGuard,
  };
}
