import { randomUUID } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { identityRequests } from '../../engine/identity/identity-requests.ts';
import { sealEnvelope } from '../sealed/envelope.ts';
import { createDeviceIdentity } from '../sealed/identity.ts';
import { loadSodium } from '../sealed/sodium.ts';

const FORBIDDEN = { status: 403 };

/** Two devices that trust each other, and a thief who has the phone's device token, but not its key. */
async function robbed() {
  // Trust is set in both directions, since each device judges senders and recipients by its own
  // list of peers.
  const standIn = await startStandIn();
  const [laptop, phone] = [await startPhone(standIn, 'Laptop'), await startPhone(standIn, 'Phone')];
  await laptop.trust(phone.identity.deviceId, phone.fingerprint);
  await phone.trust(laptop.identity.deviceId, laptop.fingerprint);
  const token = await phone.client.token();
  // Sign-in and device token are separate here, so a test can vary the user while the stolen token
  // stays the same. By default it is the phone's own user.
  const signedIn = ({ userId, accountId }: { userId: string; accountId: string } = standIn.demo) => {
    const checkedToken = async () => (await standIn.grant({ userId })).access_token;
    const request = identityRequests({ baseUrl: buildSettings.apiBaseUrl, accountId, checkedToken });
    return {
      read: (of = phone) =>
        request(`/agent/native/relay?device_id=${of.identity.deviceId}&after=0`, undefined, 'GET', token),
      post: (envelope: object) => request('/agent/native/relay', envelope, 'POST', token),
    };
  };
  return { standIn, laptop, phone, signedIn };
}

test('a stolen token reads only ciphertext, only of its device, beside its user’s sign-in, and until it is renewed', async () => {
  const { standIn, laptop, phone, signedIn } = await robbed();
  await laptop.client.send(phone.identity, 'run', 'id', 'walrus');
  const page = await signedIn().read();
  expect(page).toMatchObject({ messages: [{ envelope: { messageId: 'id', ciphertext: expect.any(String) } }] });
  expect(JSON.stringify(page)).not.toContain('walrus');

  const other = await standIn.seed('users', { email: 'thief@example.com' });
  const account = await standIn.seed('accounts', { name: 'Other', members: { [other.id]: 'owner' } });
  await expect(signedIn({ userId: other.id, accountId: account.id }).read()).rejects.toMatchObject(FORBIDDEN);
  // Same user and same token, but the laptop's device id: the token does not reach the account's
  // other devices.
  await expect(signedIn().read(laptop)).rejects.toMatchObject(FORBIDDEN);
  // Renewal replaces the token on the service, so the copy taken in `robbed` stops working.
  await phone.client.renewToken();
  await expect(signedIn().read()).rejects.toMatchObject(FORBIDDEN);
});

test('what a thief posts in the phone’s name is dropped, and does not use up the id of the phone’s own message', async () => {
  const { standIn, laptop, phone, signedIn } = await robbed();
  const sodium = await loadSodium();
  // Has the phone's account and device id but a key pair of its own, so only the key gives it
  // away.
  const forger = createDeviceIdentity(sodium, phone.identity.accountId, phone.identity.deviceId);
  const id = randomUUID();
  const sending = { runId: id, messageId: id, issuedAt: Date.now(), expiresAt: Date.now() + 300_000 };
  // Posted before the genuine message and under the same id. If the laptop noted that id for a
  // message it could not open, the genuine one would be dropped as a repeat.
  await signedIn().post(sealEnvelope(sodium, forger, laptop.identity, sending, 'forged'));
  await phone.client.send(laptop.identity, id, id, 'genuine');

  // Both reached the relay, so it is the laptop that drops the forged one.
  expect(await standIn.read('relay', { recipient_id: laptop.identity.deviceId })).toHaveLength(2);
  expect((await laptop.client.poll()).map(({ payload }) => payload)).toEqual(['genuine']);
});
