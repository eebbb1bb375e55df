import { randomUUID } from 'node:crypto';
import { tellServiceTime } from '@tarrowind/shared/testing/tell-service-time.ts';
import { type PairedPhone, startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';

const REFUSED = 'Encrypted device operation rejected.';
const RELAY = '/agent/native/relay';
const MINUTE = 60_000;

/** Two devices that trust each other. `pass` moves their clocks and the service's, which they hear of to the second. */
async function pair() {
  const standIn = await startStandIn();
  const clock = { aheadMs: 0 };
  // The offset is read at each call, so a later change also moves devices that were started before
  // it.
  const device = (label: string) => startPhone(standIn, label, () => Date.now() + clock.aheadMs);
  const [a, b] = [await device('A'), await device('B')];
  await Promise.all([a.trust(b.identity.deviceId, b.fingerprint), b.trust(a.identity.deviceId, a.fingerprint)]);
  // Calls add up: 58 minutes, then 1 minute and 2 seconds, put everything 59:02 ahead. Setting
  // `clock.aheadMs` directly moves the devices alone and leaves the service behind.
  const pass = async (ms: number) => {
    clock.aheadMs += ms;
    await standIn.switches({ deviceClockAheadMs: clock.aheadMs });
    tellServiceTime(clock.aheadMs);
  };
  // The id serves as both run id and message id. Without one, each call makes a new message; a
  // repeat needs the same id given.
  const say = (text: unknown, { id = randomUUID() as string, by = a, lifeMs = 5 * MINUTE } = {}) =>
    by.client.send(b.identity, id, id, text, lifeMs);
  const inbox = async (of: PairedPhone = b) => (await of.client.poll()).map(({ payload }) => payload);
  const renewals = async () => (await standIn.read('renewals', { device_id: a.identity.deviceId })).length;
  return { standIn, clock, device, a, b, pass, say, inbox, renewals };
}

test('a message stays until it is acknowledged; sent again it is the same envelope, and never another', async () => {
  const { standIn, b, say, inbox } = await pair();
  await say('walrus', { id: 'one' });
  await say('walrus', { id: 'one' });
  await expect(say('seal', { id: 'one' })).rejects.toThrow(REFUSED);
  expect([await inbox(), await inbox()]).toEqual([['walrus'], ['walrus']]);
  // This is the id under which the inbox holds the message, not the sender's `one`.
  await b.client.acknowledge('1');
  expect(await inbox()).toEqual([]);
  expect(JSON.stringify(await standIn.read('relay'))).not.toContain('walrus');
});

test('a message from a device whose clock is minutes ahead arrives', async () => {
  const { clock, say, inbox } = await pair();
  // Both devices share the offset, so it goes back to 0 before `b` polls; otherwise `b` would be
  // just as early and see nothing odd.
  clock.aheadMs = 4 * MINUTE;
  await say('early');
  clock.aheadMs = 0;
  expect(await inbox()).toEqual(['early']);
});

test('whatever the relay repeats, alters, misdirects or delivers late is passed over, and holds up nothing', async () => {
  const { standIn, device, a, b, pass, say, inbox } = await pair();
  // Trust runs one way here: the stranger can seal for `b`, but `b` never approved the stranger.
  const stranger = await device('Stranger');
  await stranger.trust(b.identity.deviceId, b.fingerprint);
  await say('late', { lifeMs: 1000 });
  await say('from a stranger', { by: stranger });
  await say('once');
  await b.client.send(a.identity, 'run', 'back', 'for a');
  const [, , once, forA] = (await standIn.read('relay')).map(({ envelope }) => envelope);
  // In turn: a repeat, an altered id, a message meant for `a`, and no envelope at all. They take
  // cursors 4 to 7, after the three messages `b` already has.
  const lies = [once, { ...once, messageId: 'other' }, forA, { nonsense: true }];
  await standIn.seedMany(
    'relay',
    lies.map((envelope, at) => ({ cursor: 4 + at, recipient_id: b.identity.deviceId, envelope: envelope! })),
  );
  // Sent after the lies, so it arrives only if the cursor moves past them.
  await say('next');
  await standIn.switches({ relayDeliversExpired: true });
  await pass(1000);
  expect(await inbox()).toEqual(['once', 'next']);
});

test.each([
  [
    {
      messages: [
        { cursor: '2', envelope: {} },
        { cursor: '1', envelope: {} },
      ],
      next_cursor: '1',
    },
  ],
  [{ messages: [], next_cursor: '9' }],
  [{ messages: [{ cursor: '01', envelope: {} }], next_cursor: '01' }],
])('the page %j is refused, and no message is skipped for it', async (body) => {
  const { standIn, say, inbox } = await pair();
  await say('first');
  // The fault answers once, so the next poll gets the real page. Had a refused page's cursor been
  // stored, 9 for instance, `first` would be skipped for good.
  await standIn.fault({ method: 'GET', path: RELAY, status: 200, body, times: 1 });
  await expect(inbox()).rejects.toThrow(REFUSED);
  expect(await inbox()).toEqual(['first']);
});

test('a key that the registry has swapped is not trusted, and nothing passes either way', async () => {
  const { standIn, device, a, b, say, inbox } = await pair();
  // Sealed while the registry still held the right key, yet it must not open once the key differs.
  await say('before');
  const thief = await device('Thief');
  await standIn.update('devices', a.identity.deviceId, { public_key: thief.identity.publicKey });
  await expect(b.trust(a.identity.deviceId, a.fingerprint)).rejects.toThrow(REFUSED);
  await expect(b.client.send(a.identity, 'run', 'id', 'secret')).rejects.toThrow(REFUSED);
  expect(await inbox()).toEqual([]);
});

test('a token is renewed in its last minute, and the old one then opens nothing', async () => {
  const { standIn, a, pass, renewals } = await pair();
  const first = await a.client.token();
  await pass(58 * MINUTE);
  expect([await a.client.token(), await renewals()]).toEqual([first, 1]);
  await pass(MINUTE + 2000);
  expect(await a.client.token()).not.toBe(first);

  const requestId = randomUUID();
  // One request id gives one renewal: the first token, the one at 59:02 and this pair make 3, not
  // 4.
  expect(await a.client.renewToken(requestId)).toEqual(await a.client.renewToken(requestId));
  expect(await renewals()).toBe(3);
  expect(JSON.stringify([await standIn.read('devices'), await standIn.requests()])).not.toContain(
    await a.client.token(),
  );
});

test('a renewal heals after a lost reply, a challenge that ended and pairing again, and asks for no right clock', async () => {
  const { standIn, clock, a, pass, inbox, renewals } = await pair();
  const renewal = `/agent/native/devices/${a.identity.deviceId}/renewal`;
  // Each step loses its reply once. The third attempt must finish the renewal already begun, hence
  // a count of 1.
  for (const path of [renewal, `${renewal}/confirm`]) {
    await standIn.fault({ path, loseReply: true, times: 1 });
    await expect(inbox(a)).rejects.toHaveProperty('code', 'NATIVE_NETWORK_UNAVAILABLE');
  }
  expect([await inbox(a), await renewals()]).toEqual([[], 1]);

  await standIn.fault({ path: `${renewal}/confirm`, drop: true, times: 1 });
  await a.client.renewToken().catch(() => {});
  await pass(5 * MINUTE + 2000);
  await inbox(a);

  // The service is not told, so the devices run two hours behind it, then two hours ahead, then
  // level again.
  for (const off of [-120, 240, -120]) {
    clock.aheadMs += off * MINUTE;
    await a.client.renewToken();
    await inbox(a);
  }

  const { challengeId, confirmationCode } = await a.client.beginPairing('A again');
  expect(await a.client.confirmPairing(challengeId, confirmationCode)).toMatchObject({ epoch: 2 });
  await inbox(a);
  // Repeats a confirmation that succeeded, after a poll in the new epoch; the last poll shows that
  // the device still works.
  await a.client.confirmPairing(challengeId, confirmationCode);
  await inbox(a);
});

test('a pairing whose reply was lost is not sent again, and another can begin when it has expired', async () => {
  const { standIn, a, pass } = await pair();
  await standIn.fault({ path: '/agent/native/pairing', loseReply: true, times: 1 });
  await expect(a.client.beginPairing('Again')).rejects.toHaveProperty('code', 'NATIVE_NETWORK_UNAVAILABLE');
  await expect(a.client.beginPairing('Again')).rejects.toHaveProperty('code', 'NATIVE_DEVICE_PAIRING_BEGUN');
  await pass(10 * MINUTE + 2000);

  const challenge = await a.client.beginPairing('Again');
  expect(await a.client.beginPairing('Again')).toEqual(challenge);
  const wrongCode = a.client.confirmPairing(challenge.challengeId, '0'.repeat(7));
  await expect(wrongCode).rejects.toHaveProperty('code', 'NATIVE_DEVICE_PAIRING_CODE');
  await expect(a.client.beginPairing('Other')).rejects.toHaveProperty('code', 'NATIVE_DEVICE_PAIRING_NAME');
  const confirm = ({ challengeId, confirmationCode } = challenge) =>
    a.client.confirmPairing(challengeId, confirmationCode);
  await standIn.clearRequests();
  await standIn.fault({ path: '/agent/native/pairing/confirm', loseReply: true, times: 1 });
  await expect(confirm()).rejects.toHaveProperty('code', 'NATIVE_NETWORK_UNAVAILABLE');
  // Refused without asking the service, which is why only one request is counted below.
  await expect(confirm()).rejects.toThrow(REFUSED);
  expect(await standIn.requests({ path: '/agent/native/pairing/confirm' })).toHaveLength(1);

  await pass(10 * MINUTE + 2000);
  // The confirmation whose reply was lost did count at the service: pairing first gave epoch 1,
  // that one 2, and this one 3.
  expect(await confirm(await a.client.beginPairing('Other'))).toMatchObject({ epoch: 3 });
});

test('megabytes of replies make room for the next, and an inbox that is full leaves the rest at the relay', async () => {
  const { b, say } = await pair();
  const ids = Array.from({ length: 28 }, () => randomUUID());
  // These are 7,000,000 characters before sealing, against a state bound of 8,388,608 bytes.
  // `withinLimits` drops the oldest transient outbox entries instead of refusing the send.
  for (const id of ids) await say('x'.repeat(250_000), { id });
  // With its two quotes, this text is 262,145 bytes of JSON, one more than 256 KiB.
  await expect(say('x'.repeat(262_143))).rejects.toThrow(REFUSED);

  await b.client.poll();
  await b.client.poll();
  // Polling removes nothing, so three polls would show all 28 if the inbox had no bound.
  expect((await b.client.poll()).length).toBeLessThan(20);
  // Every id must still turn up, those that found no room included, so a full inbox may not move
  // the cursor past them.
  for (const id of ids) await b.receive(({ messageId }) => messageId === id);
});
