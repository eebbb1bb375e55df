/*
 * Wires together what decides where a user's tasks may be sent: one set of endpoints, keys,
 * preferences and credit for each instance. The handlers in `requests` work on the same objects as
 * the public fields and the two lookup methods, so there is no second copy of this state to keep
 * in step. A handler passes the raw request on to the part that answers it. Code that already
 * holds an identity skips the table and uses the fields or lookups directly.
 */
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import type { SocketHandler } from '../../../engine/control-socket/server.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { discoverLocalModelServers } from '../../connections/discovery.ts';
import type { Ground } from '../access/ground.ts';
import type { LocalApprovals } from '../access/local-approvals.ts';
import type { AgentMethod } from '../requests/request-names.ts';
import { approveEndpoint } from './approve-endpoint.ts';
import { CreditFunding } from './credit-funding.ts';
import { listEndpoints, publishEndpoint, syncEndpoints } from './endpoint-lists.ts';
import { Endpoints } from './endpoints.ts';
import { ImageHost } from './image-host.ts';
import { KeyTransfer } from './key-transfer.ts';
import { ModelPreferences } from './model-preferences.ts';
import { probeSavedEndpoint } from './probe-endpoint.ts';
import { ProviderKeys } from './provider-keys.ts';

export interface ConnectionOptions {
  creditFundingEnabled?: boolean | undefined;
  /** Fails when this process no longer owns the app. */
  assertProcessOwnership(): unknown;
}

/** Where a user's tasks may be sent, with which keys and models. */
export class ModelConnections {
  readonly credit: CreditFunding;
  readonly keys: ProviderKeys;
  readonly transfer: KeyTransfer;
  readonly images: ImageHost;
  /** Its entries of the request table. */
  readonly requests;
  readonly #endpoints: Endpoints;
  readonly #preferences: ModelPreferences;

  constructor(ground: Ground, approvals: LocalApprovals, options: ConnectionOptions) {
    // The order follows the dependencies: endpoints take credit, keys and preferences take
    // endpoints, and images take both endpoints and keys. A part moved above one that it takes
    // would read a constant before it is initialised and throw.
    const { folders, log } = ground;
    const credit = new CreditFunding(folders, approvals, options.creditFundingEnabled ?? false);
    const endpoints = new Endpoints(folders, credit);
    const keys = new ProviderKeys(folders, endpoints, approvals);
    const preferences = new ModelPreferences(folders, endpoints, credit);
    // The ownership check is handed over as a bare function, detached from `options`. An
    // implementation that relies on `this` would not find its own object there.
    const images = new ImageHost(ground, endpoints, keys, options.assertProcessOwnership);
    this.credit = credit;
    this.keys = keys;
    this.transfer = new KeyTransfer(endpoints, keys);
    this.images = images;
    this.#endpoints = endpoints;
    this.#preferences = preferences;
    // `satisfies` has the compiler reject a name that is no agent method, yet keeps the exact set
    // of keys as the type of the field. The image handlers ask for the operations at each request,
    // not here, so building the connections does not wait for them.
    this.requests = {
      'agent.endpoints': (request) => listEndpoints(endpoints, credit, log, request),
      'agent.endpoints.sync': (request) => syncEndpoints(endpoints, request),
      'agent.endpoints.discover': async (request) => {
        // The result is not needed. The call stands first so that a request that cannot be opened
        // fails before discovery starts.
        await endpoints.open(request);
        return { endpoints: await discoverLocalModelServers() };
      },
      'agent.endpoint.publish': (request) => publishEndpoint(endpoints, request),
      'agent.endpoint.approve': (request) => approveEndpoint(endpoints, approvals, request),
      'agent.endpoint.probe': (request) => probeSavedEndpoint(endpoints, keys, preferences, request),
      'agent.preferences.get': (request) => preferences.list(request),
      'agent.preferences.set': (request) => preferences.save(request),
      'agent.key.set': (request) => keys.set(request),
      'agent.key.status': (request) => keys.status(request),
      'agent.credits.consent': (request) => credit.consent(request),
      'agent.image.prepare': async (request) => (await images.imageOperations()).prepare(request),
      'agent.image.generate': async (request) => (await images.imageOperations()).generate(request),
      'agent.image.status': async (request) => (await images.imageOperations()).status(request),
      'agent.image.save': async (request) => (await images.imageOperations()).save(request),
    } satisfies Partial<Record<AgentMethod, SocketHandler>>;
  }

  /** Fails unless the endpoint is approved. */
  endpoint(identity: FolderIdentity, endpointId: string) {
    return this.#endpoints.endpoint(identity, endpointId);
  }

  /** Fails unless the model is saved for its connection's present destination. */
  savedPreference(identity: FolderIdentity, wanted: SavedModelRef) {
    return this.#preferences.savedPreference(identity, wanted);
  }
}
