/*
 * Seals a payload for a trusted peer and posts it to the relay. `send` first seals the envelope,
 * or finds the one sealed earlier, inside the state's section and keeps it in the outbox; then it
 * checks registry and identity again and posts. `sendAgain` works from the outbox alone. Both find
 * an entry by the key that `outboxId` makes.
 */
import { jsonBytes, pathOfNonJson } from '@tarrowind/shared/json.ts';
import { sortedKeyJson } from '@tarrowind/shared/sorted-key-json.ts';
import { LONGEST_LIFE_MS, sealEnvelope } from '../sealed/envelope.ts';
import { type DeviceIdentity, publicDeviceIdentity, sameDeviceIdentity } from '../sealed/identity.ts';
import { encode } from '../sealed/sodium.ts';
import { readState, withState } from './client-state.ts';
import { assertStill, type OwnDevice, ownIdentity, refused } from './own-device.ts';
import { registryWith } from './registry.ts';

export const MAX_PAYLOAD_BYTES = 256 * 1024;
/** The longest life of a message that is not kept for a day. */
export const SHORT_LIFE_MS = 300_000;

interface Outgoing {
  peer: DeviceIdentity;
  runId: string;
  messageId: string;
  payload: unknown;
  /** A day unless given. */
  lifeMs?: number | undefined;
}

/** A message that is sent again goes as the very same envelope, so its recipient takes at most one copy. */
export async function send(device: OwnDevice, token: () => Promise<string>, outgoing: Outgoing): Promise<void> {
  const { runId, messageId, payload, lifeMs } = outgoing;
  refused.need(lifeMs === undefined || (Number.isSafeInteger(lifeMs) && lifeMs >= 1000 && lifeMs <= SHORT_LIFE_MS));
  refused.need(!pathOfNonJson(payload) && jsonBytes(payload) <= MAX_PAYLOAD_BYTES);
  const recipient = publicDeviceIdentity(outgoing.peer);
  const identity = await ownIdentity(device);
  const deviceToken = await token();
  const id = outboxId(recipient, messageId);
  // Sorted keys make the digest independent of the payload's member order. `lifeMs` is not part of
  // it, so a repeat with another life still gets the first envelope.
  const digest = encode(device.sodium.hash(Buffer.from(sortedKeyJson({ recipient, runId, messageId, payload }))));

  const envelope = await withState(device, async ({ peers, outbox }) => {
    await registryWith(device, identity, recipient);
    // Being listed by the service is not enough: the peer must also be among those this device
    // trusts.
    refused.need(peers.some((peer) => sameDeviceIdentity(peer, recipient)));
    const now = device.now();
    const earlier = outbox.find((entry) => entry.id === id);
    if (earlier) {
      // Other content under a used id, or an envelope past its time, is refused rather than sealed
      // anew.
      refused.need(earlier.digest === digest && earlier.envelope.expiresAt > now);
      return earlier.envelope;
    }
    const sending = { runId, messageId, issuedAt: now, expiresAt: now + (lifeMs ?? LONGEST_LIFE_MS) };
    const sealed = sealEnvelope(device.sodium, identity, recipient, sending, payload);
    outbox.push({ id, digest, envelope: sealed, ...(lifeMs !== undefined && { transient: true }) });
    return sealed;
  });
  // The first check may be out of date by now: a device could have been revoked, or this one
  // paired again, since the envelope was sealed.
  await registryWith(device, identity, recipient);
  await assertStill(device, identity);
  await device.request('POST', '/relay', envelope, deviceToken);
}

/** Posts once more what was sealed for a peer under this id. False when there is no such message, or no longer. */
export async function sendAgain(
  device: OwnDevice,
  token: () => Promise<string>,
  peer: DeviceIdentity,
  messageId: string,
): Promise<boolean> {
  // Reads the state without changing it; the envelope goes out with its first expiry.
  const envelope = (await readState(device)).outbox.find(({ id }) => id === outboxId(peer, messageId))?.envelope;
  if (!envelope || envelope.expiresAt <= device.now()) return false;
  await registryWith(device, await ownIdentity(device), peer);
  await device.request('POST', '/relay', envelope, await token());
  return true;
}

/**
 * JSON quoting keeps the two parts apart: 'a' with 'b,c' and 'a,b' with 'c' would be the same text
 * if merely joined by a comma.
 */
export function outboxId({ deviceId }: DeviceIdentity, messageId: string): string {
  return JSON.stringify([deviceId, messageId]);
}
