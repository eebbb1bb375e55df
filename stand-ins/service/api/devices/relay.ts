/** Carries envelopes between the devices of one user. It cannot read them, and reading deletes nothing. */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { found, json, Refusal, type Reply } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';
import { ownDevice, serviceTime } from './registry.ts';

const PAGE_MESSAGES = 50;
const PAGE_BYTES = 4 * 1024 * 1024;

/**
 * Loose, so the fields that are not named here survive the parse. The envelope is stored, hashed
 * and delivered whole, and a plain object schema would strip them.
 */
const addressed = z.looseObject({
  accountId: z.string(),
  senderDeviceId: z.string(),
  recipientDeviceId: z.string(),
  expiresAt: z.number(),
});
const reading = z.object({ device_id: z.string(), after: z.string().regex(/^\d+$/) });

/** The same envelope again is stored once. */
export function postEnvelope(call: AccountCall): Reply {
  const { store, account } = call;
  const envelope = addressed.parse(call.body);
  // The token must belong to the device named as sender, so one device cannot post in the name of
  // another.
  assertTokenOf(call, envelope.senderDeviceId);
  if (envelope.accountId !== account.id) throw new Refusal(403, 'wrong_account', 'the envelope is of another account');
  const recipient = found(ownDevice(call, envelope.recipientDeviceId), 'device');
  const id = sha256Hex(JSON.stringify(envelope));
  // Cursors count up separately for each recipient, starting at 1, so reading after "0" starts at
  // the beginning. This is a function so that the number is worked out only for a new envelope; a
  // repeated one keeps its cursor.
  const cursor = () =>
    store.list('relay', { recipient_id: recipient.id }).reduce((last, row) => Math.max(last, row.cursor), 0) + 1;
  const row =
    store.get('relay', id) ?? store.put('relay', { id, cursor: cursor(), recipient_id: recipient.id, envelope });
  return json({ cursor: String(row.cursor) });
}

export function readPage(call: AccountCall): Reply {
  const { device_id, after } = reading.parse(call.query);
  assertTokenOf(call, device_id);
  const isAlive = (envelope: Record<string, unknown>) =>
    call.switches.relayDeliversExpired || Number(envelope.expiresAt) > serviceTime(call);
  let bytes = 0;
  const messages = call.store
    .list('relay', { recipient_id: device_id })
    .filter(({ cursor, envelope, kept_back }) => cursor > Number(after) && !kept_back && isAlive(envelope))
    .sort((a, b) => a.cursor - b.cursor)
    .slice(0, PAGE_MESSAGES)
    .filter(({ envelope }) => {
      bytes += JSON.stringify(envelope).length;
      return bytes <= PAGE_BYTES;
    })
    .map(({ cursor, envelope }) => ({ cursor: String(cursor), envelope }));
  // The cursor of the last message returned, so the next page begins with the first one left out.
  // An empty page hands back the caller's own position.
  return json({ messages, next_cursor: messages.at(-1)?.cursor ?? after });
}

function assertTokenOf(call: AccountCall, deviceId: string): void {
  const device = ownDevice(call, deviceId);
  // A missing header becomes the text "undefined", whose hash matches no issued token. An unknown
  // device, a revoked one, a wrong token and an expired one all get the same refusal.
  const isItsToken = device?.token_hash === sha256Hex(String(call.headers['vextal-native-device-token']));
  if (!device || device.revoked_at || !isItsToken || device.token_expires_at <= serviceTime(call)) {
    throw new Refusal(403, 'device_token', 'not a current token of this device');
  }
}
