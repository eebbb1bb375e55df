/** The list of connections, and what the account's list at the service gives to it and gets from it. */

import { nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import type { ListedEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { type EndpointEntry, endpointDefinition, mergeEndpointRegistry } from '../../connections/registry.ts';
import type { CreditFunding } from './credit-funding.ts';
import type { Endpoints } from './endpoints.ts';

/**
 * Serves both directions: a GET fetches the account's list, and a request with a definition adds
 * to it.
 */
const SHARED_PATH = '/agent/native/endpoints';

type Listing = { endpoints: ListedEndpoint[] };

/**
 * Reads the registry and the credit offer side by side. A failed offer is logged and becomes
 * undefined; a failed registry read still fails the whole list.
 */
export async function listEndpoints(
  endpoints: Endpoints,
  credit: CreditFunding,
  log: Logger,
  request: unknown,
): Promise<Listing> {
  const [{ identity }] = await endpoints.open(request);
  const [entries, offer] = await Promise.all([
    endpoints.entries(identity),
    // The user's own connections are listed all the same.
    credit.offer(identity).catch((error) => log.debug(`credits not offered: ${nativeErrorMessage(error)}`)),
  ]);
  const own = entries.map(listed);
  // The offer replaces an own entry of the same id, so that id is listed once, at the end.
  return { endpoints: offer ? [...own.filter(({ id }) => id !== offer.id), offer] : own };
}

/**
 * The reply is fetched before change takes its exclusive hold, so a slow service does not block
 * other edits. The merge then works on entries read inside that hold. A reply that is no object
 * passes undefined to it.
 */
export async function syncEndpoints(endpoints: Endpoints, request: unknown): Promise<Listing> {
  const [folder] = await endpoints.open(request);
  const reply = await folder.identity.request(SHARED_PATH, undefined, 'GET');
  const merged = await endpoints.change(folder, 'Endpoint sync identity changed', (entries) =>
    mergeEndpointRegistry(folder.identity.accountId, entries, isRecord(reply) ? reply.endpoints : undefined),
  );
  return { endpoints: merged.map(listed) };
}

/** Tells the account of the destination, never of its key. */
export async function publishEndpoint(endpoints: Endpoints, request: unknown): Promise<{ synced: true }> {
  const [{ identity }, { endpointId }] = await endpoints.open(request);
  const { endpoint } = await endpoints.endpoint(identity, endpointId);
  // The credit route also comes out of endpoints.endpoint, but it is no connection of the user's
  // own to share.
  if (endpoint.funding) throw new Error('Invalid endpoint');
  await identity.request(SHARED_PATH, endpointDefinition(endpoint));
  return { synced: true };
}

/**
 * Tells only that an approval exists; its account, fingerprint and time stay out of the list.
 */
function listed({ endpoint, approval }: EndpointEntry): ListedEndpoint {
  return { ...endpoint, approved: approval !== undefined };
}
