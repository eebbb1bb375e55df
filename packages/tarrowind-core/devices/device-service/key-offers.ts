/*
 * Carries an endpoint's provider key from one paired device to another through the relay. The
 * sending side exports the key and addresses it to an approved peer; the receiving side lists what
 * waits in its inbox and imports one offer into the local agent. The destination, made of endpoint
 * id, fingerprint and protocol, travels with the key and is compared with the receiver's own
 * endpoint before the import. Acceptances are recorded in the session's store, so a repeated call
 * gets the stored result and no second import.
 */
import { StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import { closed, Sha256Hex } from '@tarrowind/shared/contracts/fields.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { endpointFingerprint } from '../../agent/connections/approval.ts';
import { isProviderKey } from '../../agent/providers/provider-key.ts';
import type { StoredKeyStatus } from '../../agent/service/connections/provider-keys.ts';
import type { NativeAgentService } from '../../agent/service/native-agent-service.ts';
import type { IncomingKeyOffer } from '../requests/table.ts';
import type { RelayMessage } from '../sealed/envelope.ts';
import type { DeviceIdentity } from '../sealed/identity.ts';
import { type DeviceSession, notCompleted } from './device-session.ts';
import { approvedPeer } from './peers.ts';

/**
 * Lists the offers whose acceptance was begun, so that they can be counted without going through
 * their records.
 */
const ACCEPTED_IDS = 'credential-acceptance-index';
const MAX_ACCEPTED = 1000;

const EndpointKeyOffer = closed({
  kind: z.literal('endpoint_key_offer'),
  version: z.literal(1),
  endpointId: StrictUuid,
  fingerprint: Sha256Hex,
  protocol: WireProtocol,
  key: z.string().refine(isProviderKey),
});
type EndpointKeyOffer = z.output<typeof EndpointKeyOffer>;
/**
 * What the key is for, without the key itself. Lists and stored records are built from this.
 */
type Destination = Pick<EndpointKeyOffer, 'endpointId' | 'fingerprint' | 'protocol'>;

/**
 * The result is absent while the phase is pending, and accept tells the two apart by that.
 */
interface CredentialAcceptance extends Destination {
  phase: 'pending' | 'completed';
  sender: DeviceIdentity;
  result?: StoredKeyStatus;
}

/**
 * Gives undefined for other messages and does not throw. The relay tick uses this too, to leave
 * offers in the inbox.
 */
export function parseEndpointKeyOffer({ payload }: RelayMessage): EndpointKeyOffer | undefined {
  return EndpointKeyOffer.safeParse(payload).data;
}

/** Hands a provider's key to a paired device, for a connection that the user has approved alike on both. */
export class KeyOffers {
  readonly #agent: NativeAgentService;

  constructor(agent: NativeAgentService) {
    this.#agent = agent;
  }

  /** It waits a day to be accepted. The same request again sends the same envelope. */
  async offer(
    session: DeviceSession,
    endpointId: string,
    recipientDeviceId: unknown,
    requestId: string,
  ): Promise<void> {
    // Checked before the export, so no key is taken out for a device that is not approved.
    const peer = await approvedPeer(session, recipientDeviceId);
    const exported = await this.#agent.connections.transfer.exportApprovedEndpointKey(session.cwd, endpointId);
    const offer = notCompleted.read(EndpointKeyOffer, { kind: 'endpoint_key_offer', version: 1, ...exported });
    // The export took time, so the peer is looked up again and must still have the identity found
    // first. The request id serves as both run id and message id.
    await session.client.send(await approvedPeer(session, peer.deviceId, peer), requestId, requestId, offer);
  }

  async list(session: DeviceSession): Promise<IncomingKeyOffer[]> {
    return (await session.client.poll()).flatMap((message) => {
      const offer = parseEndpointKeyOffer(message);
      const expiresAt = new Date(message.expiresAt).toISOString();
      return offer
        ? { offerId: offerIdOf(session, message), sender: message.sender, ...destinationOf(offer), expiresAt }
        : [];
    });
  }

  /** An offer is taken once. One whose taking was interrupted is not tried again: a newer key may have been set since. */
  accept(session: DeviceSession, offerId: string, endpointId: string): Promise<StoredKeyStatus> {
    const { store, client } = session;
    const recordKey = `credential-accept:${offerId}`;
    return store.exclusive('credential-acceptances', async () => {
      const earlier = await store.read<CredentialAcceptance>(recordKey);
      if (earlier) {
        // A pending record has no result and is refused here, as is a finished one for another
        // endpoint.
        notCompleted.need(earlier.result && earlier.endpointId === endpointId);
        await this.#assertApproved(session, earlier, earlier.sender);
        return earlier.result;
      }

      const message = (await client.poll()).find((polled) => offerIdOf(session, polled) === offerId);
      const offer = message && parseEndpointKeyOffer(message);
      // One refusal covers an offer no longer in the inbox, a message that is no key offer, and a
      // different endpoint.
      notCompleted.need(message && offer?.endpointId === endpointId);
      await this.#assertApproved(session, offer, message.sender);
      const accepted = new Set((await store.read<string[]>(ACCEPTED_IDS)) ?? []).add(offerId);
      // With 999 ids stored a new one makes 1000 and passes; with 1000 stored it makes 1001 and is
      // refused before anything is written.
      notCompleted.need(accepted.size <= MAX_ACCEPTED);
      // Written before the record. If the work stops in between, a retry finds the id in the set
      // already, so it is not counted twice.
      await store.write(ACCEPTED_IDS, [...accepted]);

      const record: CredentialAcceptance = { phase: 'pending', ...destinationOf(offer), sender: message.sender };
      // Must precede the import: an interruption then leaves a record without a result, which
      // blocks a second import.
      await store.write(recordKey, record);
      const result = await this.#agent.connections.transfer.importApprovedEndpointKey(session.cwd, offer);
      await store.write(recordKey, { ...record, phase: 'completed', result });
      // Last, so the message leaves the inbox only once the result is stored.
      await client.acknowledge(message.id);
      return result;
    });
  }

  /**
   * The fingerprint is computed from the endpoint as it is now, so a change to it since the offer
   * refuses the key. The sender must still be approved with the same identity.
   */
  async #assertApproved(session: DeviceSession, wanted: Destination, sender: DeviceIdentity): Promise<void> {
    const { endpoints } = await this.#agent.handlers['agent.endpoints']({ cwd: session.cwd });
    const endpoint = endpoints.find(({ id }) => id === wanted.endpointId);
    notCompleted.need(
      endpoint?.approved &&
        endpoint.auth !== 'none' &&
        endpoint.protocol === wanted.protocol &&
        endpointFingerprint(endpoint) === wanted.fingerprint,
      'NATIVE_DEVICE_KEY_CONNECTION',
    );
    await approvedPeer(session, sender.deviceId, sender);
  }
}

/**
 * Picks the fields by name, so a whole offer can be passed in and its key is left out.
 */
function destinationOf({ endpointId, fingerprint, protocol }: Destination): Destination {
  return { endpointId, fingerprint, protocol };
}

/**
 * Hashing a JSON array keeps the parts apart: "a","bc" and "ab","c" give different text. list and
 * accept must build it alike, or an offer shown could not be found again.
 */
function offerIdOf({ identity, deviceId }: DeviceSession, { id, messageId, sender }: RelayMessage): string {
  return sha256Hex(JSON.stringify([identity.accountId, identity.subject, deviceId, id, messageId, sender]));
}
