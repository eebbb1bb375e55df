import { list, open } from '@tarrowind/shared/contracts/fields.ts';
import { jsonBytes } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import { envelopeHeader, openEnvelope, type RelayMessage, WIDE_CLOCK_SKEW_MS } from '../sealed/envelope.ts';
import {
  type DeviceIdentity,
  type OwnIdentity,
  publicDeviceIdentity,
  type RegistryRecord,
} from '../sealed/identity.ts';
import { CURSOR, type DeviceClientState, MAX_ENTRIES, MAX_STATE_BYTES, withState } from './client-state.ts';
import { type OwnDevice, ownIdentity, refused } from './own-device.ts';
import { recordOf, registryWith } from './registry.ts';

/** Half of the state is left for the replies that will empty the inbox. */
const MAX_INBOX_BYTES = MAX_STATE_BYTES / 2;

const Cursor = z.string().regex(CURSOR);
const Page = open({ messages: list(open({ cursor: Cursor, envelope: z.unknown() }), 0, 50), next_cursor: Cursor });

export interface Polled {
  /** All that no consumer has acknowledged yet, from senders that are still trusted. */
  messages: RelayMessage[];
  /** How many of the relay's messages did not open. */
  passedOver: number;
}

/**
 * Takes the relay's next page into the inbox. A message that does not open is passed over, or it would hold up all later
 * ones. The registry is read only when there is a message to judge by it: most polls bring none.
 */
export async function poll(device: OwnDevice, token: () => Promise<string>): Promise<Polled> {
  const identity = await ownIdentity(device);
  const deviceToken = await token();
  const { state, passedOver } = await withState(device, async (state) => {
    const query = new URLSearchParams({ device_id: device.deviceId, after: state.cursor });
    const arrived = newMessages(await device.request('GET', `/relay?${query}`, undefined, deviceToken), state.cursor);
    if (arrived.length === 0) return { state, passedOver: 0 };

    const senders = trustedRecords(await registryWith(device, identity), [identity, ...state.peers]);
    let [passedOver, inboxBytes] = [0, jsonBytes(state.inbox)];
    for (const { cursor, envelope } of arrived) {
      // The rest waits at the relay until there is room.
      if (state.seen.length >= MAX_ENTRIES || state.inbox.length >= MAX_ENTRIES || inboxBytes > MAX_INBOX_BYTES) break;
      const message = await openMessage(device, identity, senders, state, envelope).catch(() => undefined);
      if (message) state.inbox.push({ id: cursor, ...message });
      else passedOver += 1;
      inboxBytes += jsonBytes(message ?? null);
      state.cursor = cursor;
    }
    return { state, passedOver };
  });

  if (state.inbox.length === 0) return { messages: [], passedOver };
  const senders = trustedRecords(await registryWith(device, identity), state.peers);
  return {
    messages: state.inbox.filter(({ sender, expiresAt }) => expiresAt > device.now() && recordOf(senders, sender)),
    passedOver,
  };
}

/** A page whose cursors don't add up is refused whole: following it could skip messages for good. */
function newMessages(reply: unknown, after: string) {
  const page = refused.read(Page, reply);
  const messages = page.messages.filter(({ cursor }) => BigInt(cursor) > BigInt(after));
  refused.need(messages.every(({ cursor }, at) => BigInt(cursor) > BigInt(messages[at - 1]?.cursor ?? after)));
  refused.need(page.next_cursor === (messages.at(-1)?.cursor ?? after));
  return messages;
}

function trustedRecords(registry: RegistryRecord[], trusted: DeviceIdentity[]): RegistryRecord[] {
  return trusted.flatMap((identity) => recordOf(registry, identity) ?? []);
}

async function openMessage(
  { sodium, now }: OwnDevice,
  identity: OwnIdentity,
  senders: RegistryRecord[],
  { seen }: DeviceClientState,
  envelope: unknown,
): Promise<Omit<RelayMessage, 'id'>> {
  const find = (deviceId: string) => senders.find((sender) => sender.deviceId === deviceId);
  const claim = (key: string, expiresAt: number) =>
    !seen.some((other) => other.key === key) && seen.push({ key, expiresAt }) > 0;
  const payload = await openEnvelope(sodium, identity, envelope, {
    now,
    clockSkewMs: WIDE_CLOCK_SKEW_MS,
    replay: { claim },
    registry: { resolve: async (_, deviceId) => find(deviceId) },
  });
  const { senderDeviceId, runId, messageId, expiresAt } = envelopeHeader(envelope);
  return { sender: publicDeviceIdentity(find(senderDeviceId)), runId, messageId, expiresAt, payload };
}
