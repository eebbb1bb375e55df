/** A new device token, sealed to the device's registered key. It counts once the device has proved that it could open it. */
import { randomUUID } from 'node:crypto';
import { encode, loadSodium, sealBytes } from '@tarrowind/core/devices/sealed/sodium.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import type { Row } from '../../data/tables.ts';
import { found, json, Refusal, type Reply } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';
import { ownDevice, serviceTime, TOKEN_LIFE_MS } from './registry.ts';

const CHALLENGE_LIFE_MS = 300_000;

const renewal = z.strictObject({ request_id: z.uuid(), epoch: z.int() });
const answer = renewal.extend({ challenge_id: z.uuid(), proof: z.string() });

export async function startRenewal(call: AccountCall): Promise<Reply> {
  const sodium = await loadSodium();
  const { request_id, epoch } = renewal.parse(call.body);
  const device = currentDevice(call, epoch);
  const [earlier] = call.store.list('renewals', { id: request_id, device_id: device.id });
  // A retry gets the stored challenge. It could not be rebuilt, as the proof, the token and the
  // secret key are not kept.
  if (earlier) return json({ challenge: earlier.challenge });

  const issuedAt = serviceTime(call);
  const keys = sodium.keyPair();
  const header = {
    version: 1,
    purpose: 'vextal-device-renewal',
    accountId: device.account_id,
    ownerId: device.user_id,
    deviceId: device.id,
    epoch,
    publicKey: device.public_key,
    requestId: request_id,
    challengeId: randomUUID(),
    issuedAt,
    expiresAt: issuedAt + CHALLENGE_LIFE_MS,
    serverPublicKey: encode(keys.publicKey),
  };
  const [proof, deviceToken] = [encode(sodium.random(32)), encode(sodium.random(32))];
  // The proof and the new token appear only inside the sealed content, so the device must open it
  // to learn them. The row below keeps just their hashes, which is enough to check the answer and
  // later the token.
  const content = Buffer.from(JSON.stringify({ header, tokenExpiresAt: issuedAt + TOKEN_LIFE_MS, proof, deviceToken }));
  const challenge = { ...header, ...sealBytes(sodium, content, device.public_key, encode(keys.secretKey)) };
  call.store.put('renewals', {
    id: request_id,
    device_id: device.id,
    challenge,
    proof_hash: sha256Hex(proof),
    token_hash: sha256Hex(deviceToken),
  });
  return json({ challenge });
}

export function confirmRenewal(call: AccountCall): Reply {
  const { request_id, challenge_id, epoch, proof } = answer.parse(call.body);
  // Both epoch checks are needed. Suppose a device was paired again and went from epoch 1 to 2: an
  // answer to an old challenge sent with epoch 1 fails here, and sent with epoch 2 it fails
  // against the challenge below.
  const device = currentDevice(call, epoch);
  const row = found(call.store.list('renewals', { id: request_id, device_id: device.id })[0], 'renewal');
  const { challenge } = row;
  if (challenge.challengeId !== challenge_id || challenge.epoch !== epoch || sha256Hex(proof) !== row.proof_hash) {
    throw new Refusal(403, 'wrong_proof', 'that does not answer the challenge');
  }
  // Counted from the issue of the challenge, to equal the tokenExpiresAt that was sealed into it.
  // A challenge issued at 0 and confirmed at 200,000 gives a token that ends at 3,600,000, not
  // 3,800,000.
  const token_expires_at = challenge.issuedAt + TOKEN_LIFE_MS;
  // A confirmed renewal skips both the deadline and the writes, so a device that lost the answer
  // can ask again after the five minutes and get the same expiry. Until the first confirmation the
  // device's previous token hash stays in place.
  if (!row.confirmed) {
    if (challenge.expiresAt <= serviceTime(call)) throw new Refusal(409, 'challenge_ended', 'this challenge has ended');
    call.store.put('devices', { ...device, token_hash: row.token_hash, token_expires_at });
    call.store.put('renewals', { ...row, confirmed: true });
  }
  return json({
    device_id: device.id,
    epoch,
    confirmed: true,
    token_expires_at: new Date(token_expires_at).toISOString(),
  });
}

/**
 * Both steps go through here, so a device that is revoked or paired again between them cannot
 * finish the renewal.
 */
function currentDevice(call: AccountCall, epoch: number): Row<'devices'> {
  const device = found(ownDevice(call, call.id), 'device');
  if (device.revoked_at) throw new Refusal(403, 'device_revoked', 'this device was revoked');
  if (device.epoch !== epoch) throw new Refusal(409, 'conflict', 'this device was paired again');
  return device;
}
