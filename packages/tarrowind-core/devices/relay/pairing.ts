/** Registers this device with the account. Each step is noted before it is taken, so that none is sent twice. */

import { int, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { z } from 'zod';
import type { PairingChallenge } from '../requests/table.ts';
import { CLOCK_SKEW_MS } from '../sealed/envelope.ts';
import {
  createDeviceIdentity,
  type DeviceIdentity,
  type OwnIdentity,
  pairingFingerprint,
  publicDeviceIdentity,
} from '../sealed/identity.ts';
import { Bytes32, type OwnDevice, ownIdentity, readVaultJson, refused, savedIdentity, stateId } from './own-device.ts';

/**
 * Ten minutes. It dates the 'starting' record and, together with the allowed clock skew, caps the
 * life a service's challenge may claim.
 */
const PAIRING_LIFE_MS = 600_000;

const Challenge = open({
  challenge_id: text(1, 256),
  confirmation_code: z.string().regex(/^\d{8}$/),
  expires_at: z.string(),
});
const Confirmation = open({ id: z.string(), public_key: z.string(), epoch: int(1), device_token: Bytes32 });
/**
 * The challenge id is kept beside the reply, so that an answer left from an earlier challenge is
 * not taken for the current one.
 */
const KeptConfirmation = open({ challengeId: z.string(), reply: Confirmation });

/**
 * 'starting' is written before the challenge is requested, 'pending' once its id and code are
 * here, 'confirming' before the code is posted, and 'confirmed' after identity and token are in
 * the vault. A 'starting' record has neither `id` nor `confirmationCode` yet.
 */
interface PairingRecord {
  phase: 'starting' | 'pending' | 'confirming' | 'confirmed';
  publicKey: string;
  label: string;
  expiresAt: string;
  id?: string;
  confirmationCode?: string;
}

/** A repeat with the same label gives the pending challenge again. Any other waits until that has expired. */
export function beginPairing(device: OwnDevice, label: string): Promise<PairingChallenge> {
  return device.store.exclusive(stateId(device), async () => {
    refused.need(label.trim() !== '' && label.length <= 100);
    // A saved identity is used again, so a new challenge after an expired one is for the same key
    // pair.
    const identity = (await savedIdentity(device)) ?? (await newIdentity(device));
    const earlier = await readRecord(device, identity);
    // An unexpired 'starting' or 'confirming' record is not over. It fails the phase check below
    // instead of causing a second request: if the service's answer is lost at minute 0, a new
    // challenge can be asked for from minute 10.
    const isOver = !earlier || earlier.phase === 'confirmed' || hasExpired(earlier);
    const record = isOver ? await askForChallenge(device, identity, label) : earlier;
    const { id: challengeId, confirmationCode, expiresAt } = record;
    refused.need(record.phase === 'pending' && challengeId && confirmationCode, 'NATIVE_DEVICE_PAIRING_BEGUN');
    refused.need(record.label === label, 'NATIVE_DEVICE_PAIRING_NAME');
    return {
      challengeId,
      confirmationCode,
      expiresAt,
      device: publicDeviceIdentity(identity),
      fingerprint: pairingFingerprint(device.sodium, identity),
    };
  });
}

export function confirmPairing(device: OwnDevice, challengeId: string, code: string): Promise<DeviceIdentity> {
  const { vault, tokenKey } = device;
  return device.store.exclusive(stateId(device), async () => {
    const identity = await ownIdentity(device);
    const record = await readRecord(device, identity);
    // Having no record at all ends here too, since `undefined` is not the given id.
    refused.need(record?.id === challengeId, 'NATIVE_DEVICE_PAIRING_EXPIRED');
    refused.need(record.confirmationCode === code, 'NATIVE_DEVICE_PAIRING_CODE');
    // Its token may have been renewed since, and the first one is then no longer good.
    if (record.phase === 'confirmed') return publicDeviceIdentity(identity);

    // Applied to the fresh reply and again to the copy read back from the vault. The service may
    // raise the epoch, but not lower it.
    const checked = (reply: z.output<typeof Confirmation>) => {
      refused.need(
        reply.id === identity.deviceId && reply.public_key === identity.publicKey && reply.epoch >= identity.epoch,
      );
      return reply;
    };
    // A call that finds 'confirming' skips the request and the expiry check, and goes on from the
    // reply in the vault.
    if (record.phase === 'pending') {
      refused.need(!hasExpired(record), 'NATIVE_DEVICE_PAIRING_EXPIRED');
      await writeRecord(device, { ...record, phase: 'confirming' });
      const reply = await device.request('POST', '/pairing/confirm', {
        challenge_id: challengeId,
        confirmation_code: code,
      });
      // The reply contains the device token, hence the vault and not the store. It is kept before
      // anything is derived from it, so the writes below can be repeated after an interruption.
      await vault.set(
        `${tokenKey}:pairing`,
        JSON.stringify({ challengeId, reply: checked(refused.read(Confirmation, reply)) }),
      );
    }
    // Without it, the service's answer was lost, and a confirmation is never sent twice.
    const kept = KeptConfirmation.safeParse(await readVaultJson(device, `${tokenKey}:pairing`)).data;
    refused.need(kept?.challengeId === challengeId, 'NATIVE_DEVICE_PAIRING_BEGUN');
    // Repeating this is harmless: if epoch 1 became 2 and the run then stopped, the next one
    // compares 2 with 2 and writes the same values.
    const paired = { ...identity, epoch: checked(kept.reply).epoch };
    await vault.set(device.identityKey, JSON.stringify(paired));
    await vault.set(tokenKey, kept.reply.device_token);
    // Comes last, because a 'confirmed' record makes later calls return early, without writing
    // identity or token.
    await writeRecord(device, { ...record, phase: 'confirmed' });
    return publicDeviceIdentity(paired);
  });
}

/**
 * The secret key is in the vault before the public key goes to the service, so no key is
 * registered that this device could not use after a restart.
 */
async function newIdentity({ sodium, accountId, deviceId, vault, identityKey }: OwnDevice): Promise<OwnIdentity> {
  const identity = createDeviceIdentity(sodium, accountId, deviceId);
  await vault.set(identityKey, JSON.stringify(identity));
  return identity;
}

async function askForChallenge(
  device: OwnDevice,
  { deviceId, publicKey }: DeviceIdentity,
  label: string,
): Promise<PairingRecord> {
  // The expiry is this device's own estimate; the service's time replaces it in the 'pending'
  // record.
  await writeRecord(device, {
    phase: 'starting',
    publicKey,
    label,
    expiresAt: new Date(serviceNow() + PAIRING_LIFE_MS).toISOString(),
  });
  const reply = refused.read(
    Challenge,
    await device.request('POST', '/pairing', { device_id: deviceId, public_key: publicKey, label }),
  );
  const life = Date.parse(reply.expires_at) - serviceNow();
  // A date that can't be parsed gives NaN, which fails both comparisons and is refused.
  refused.need(life > 0 && life <= PAIRING_LIFE_MS + CLOCK_SKEW_MS);
  const record: PairingRecord = {
    phase: 'pending',
    publicKey,
    label,
    expiresAt: reply.expires_at,
    id: reply.challenge_id,
    confirmationCode: reply.confirmation_code,
  };
  await writeRecord(device, record);
  return record;
}

/**
 * A record made for another public key is refused, not treated as absent.
 */
async function readRecord(device: OwnDevice, { publicKey }: DeviceIdentity): Promise<PairingRecord | null> {
  const record = await device.store.read<PairingRecord>(`${stateId(device)}:pairing`);
  refused.need(!record || record.publicKey === publicKey);
  return record;
}

function writeRecord(device: OwnDevice, record: PairingRecord): Promise<void> {
  return device.store.write(`${stateId(device)}:pairing`, record);
}

function hasExpired({ expiresAt }: PairingRecord): boolean {
  return Date.parse(expiresAt) <= serviceNow();
}
