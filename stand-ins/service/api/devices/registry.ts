/** The devices of an account, and how one comes to be among them. */
import { createHash, randomInt } from 'node:crypto';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import type { Row } from '../../data/tables.ts';
import { found, json, Refusal, type Reply } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';

/**
 * Shared with the renewal of tokens, so that a paired and a renewed token live equally long.
 */
export const TOKEN_LIFE_MS = 3_600_000;
const CODE_LIFE_MS = 600_000;
const MAX_WRONG_TRIES = 5;

const pairing = z.strictObject({
  device_id: z.uuid(),
  public_key: z.string().regex(/^[\w-]{43}$/),
  label: z.string().min(1).max(100),
});
const confirmation = z.strictObject({ challenge_id: z.string(), confirmation_code: z.string() });

/**
 * The clock for issuing and judging expiry in pairing, relay and renewal. Mixing it with a bare
 * Date.now() would break the switch: a token issued at no offset has expired once
 * deviceClockAheadMs is set to 3,600,000.
 */
export function serviceTime({ switches }: AccountCall): number {
  return Date.now() + switches.deviceClockAheadMs;
}

/**
 * Returns undefined instead of refusing, since the callers differ: some report a missing device,
 * the relay refuses the token, and beginPairing needs to tell a foreign device from a new one.
 */
export function ownDevice({ store, account, user }: AccountCall, id: string): Row<'devices'> | undefined {
  return store.list('devices', { id, account_id: account.id, user_id: user.id })[0];
}

export function listDevices({ store, account, user }: AccountCall): Reply {
  const rows = store.list('devices', { account_id: account.id, user_id: user.id });
  // The token's hash and expiry are held back along with the user id. A revoked device stays in
  // the list with its revoked_at.
  return json({ devices: rows.map(({ user_id, token_hash, token_expires_at, ...device }) => device) });
}

export function beginPairing(call: AccountCall): Reply {
  const request = pairing.parse(call.body);
  // An id that another user or account holds is refused, while the caller's own may be paired
  // again. The device row itself does not change until the pairing is confirmed.
  if (call.store.get('devices', request.device_id) && !ownDevice(call, request.device_id))
    throw new Refusal(409, 'conflict', 'this device id is taken');
  // Padding keeps the code at eight digits: 42 becomes "00000042". It must stay a string, because
  // the confirmation is compared as text.
  const code = String(randomInt(100_000_000)).padStart(8, '0');
  const { id, expires_at } = call.store.put('pairings', {
    ...request,
    account_id: call.account.id,
    user_id: call.user.id,
    code,
    expires_at: serviceTime(call) + CODE_LIFE_MS,
  });
  return json({ challenge_id: id, confirmation_code: code, expires_at: new Date(expires_at).toISOString() });
}

/** Pairing again keeps the id and raises the epoch. The same confirmation again gets the same answer. */
export function confirmPairing(call: AccountCall): Reply {
  const { store, account, user } = call;
  const { challenge_id, confirmation_code } = confirmation.parse(call.body);
  const row = found(
    store.list('pairings', { id: challenge_id, account_id: account.id, user_id: user.id })[0],
    'pairing',
  );
  // Tested before the code itself, so the right code does not help after five wrong ones: those
  // five are answered with 403, and the next call with 409.
  if (row.wrong_tries >= MAX_WRONG_TRIES || row.expires_at <= serviceTime(call))
    throw new Refusal(409, 'pairing_ended', 'this code has ended');
  if (row.code !== confirmation_code) {
    // The try has to be stored before the refusal is thrown, or the limit would never be reached.
    store.put('pairings', { ...row, wrong_tries: row.wrong_tries + 1 });
    throw new Refusal(403, 'wrong_code', 'that is not the code');
  }

  // Derived from a secret of the service, so that it can be told again without being kept.
  const device_token = createHash('sha256')
    .update(call.releaseKey.sign(`device token ${row.id}`))
    .digest('base64url');
  const { device_id: id, public_key, label } = row;
  // A first pairing gets epoch 1 and the next one of the same device 2. The epoch is written back
  // to the pairing row, where it also marks the pairing as done: a repeated confirmation reuses it
  // and neither raises the epoch nor extends the token's expiry.
  const epoch = row.epoch ?? (store.get('devices', id)?.epoch ?? 0) + 1;
  if (!row.epoch) {
    const token = { token_hash: sha256Hex(device_token), token_expires_at: serviceTime(call) + TOKEN_LIFE_MS };
    store.put('devices', { id, account_id: account.id, user_id: user.id, label, public_key, epoch, ...token });
    store.put('pairings', { ...row, epoch });
  }
  return json({ id, public_key, epoch, device_token });
}

export function revokeDevice(call: AccountCall): Reply {
  const device = found(ownDevice(call, call.id), 'device');
  // The row is kept, not deleted, so that a later pairing counts on from its epoch. Revoking again
  // keeps the first revoked_at. With a null hash, no token can match.
  call.store.put('devices', { ...device, revoked_at: device.revoked_at ?? new Date().toISOString(), token_hash: null });
  return json({ id: device.id, epoch: device.epoch });
}
