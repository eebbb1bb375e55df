import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { expect, onTestFinished, test } from 'vitest';
import { endpointFingerprint } from '../../agent/connections/approval.ts';
import { linkFolder } from '../../agent/service/testing/start-agent.ts';
import { startDevices } from '../testing/start-devices.ts';
import { RememberedRoots } from './remembered-roots.ts';

const UNAVAILABLE = { code: 'NATIVE_DEVICE_UNAVAILABLE' };
const KEY = 'sk-walrus-0123456789';
/**
 * A well-formed offer whose fingerprint belongs to no connection here; tests replace the fields
 * that have to match.
 */
const OFFER = {
  kind: 'endpoint_key_offer',
  version: 1,
  fingerprint: 'a'.repeat(64),
  protocol: 'openai-chat',
  key: KEY,
};

test('a device is trusted only by its own fingerprint, and no longer once it is revoked', async () => {
  const { devices, standIn, cwd } = await startDevices();
  const { fingerprint, identity } = await startPhone(standIn, 'Phone');
  const { deviceId } = identity;
  const own = await devices.status({ cwd });
  const listed = async () =>
    (await devices.list({ cwd })).devices.map(({ label, trusted, revoked, isSelf }) => [
      label,
      { trusted, revoked, isSelf },
    ]);
  // Changes only the first character, and always to a different one: a leading "A" becomes "B",
  // anything else becomes "A".
  const misread = (fingerprint[0] === 'A' ? 'B' : 'A') + fingerprint.slice(1);
  await expect(devices.trust({ cwd, deviceId, fingerprint: misread })).rejects.toHaveProperty(
    'code',
    'NATIVE_DEVICE_FINGERPRINT',
  );
  // This computer's own device cannot be trusted, even with its correct fingerprint.
  await expect(
    devices.trust({ cwd, deviceId: own.identity?.deviceId, fingerprint: own.fingerprint }),
  ).rejects.toMatchObject(UNAVAILABLE);

  await devices.trust({ cwd, deviceId, fingerprint });
  expect(await listed()).toMatchObject([
    ['Laptop', { isSelf: true }],
    ['Phone', { trusted: true }],
  ]);
  // Only the first DELETE loses its reply, so the caller cannot tell whether it took effect.
  // Revoking again must then succeed and not fail over a device that is already revoked.
  await standIn.fault({ method: 'DELETE', loseReply: true, times: 1 });
  await expect(devices.revoke({ cwd, deviceId })).rejects.toHaveProperty('code', 'NATIVE_DEVICE_NETWORK_UNAVAILABLE');
  await devices.revoke({ cwd, deviceId });
  // The fingerprint is the right one, so it is the revocation alone that stands in the way.
  await expect(devices.trust({ cwd, deviceId, fingerprint })).rejects.toHaveProperty('code', 'NATIVE_DEVICE_CHANGED');
  expect((await listed())[1]).toMatchObject(['Phone', { trusted: false, revoked: true }]);

  await standIn.fault({ path: '/agent/native/devices', status: 503, body: { code: 'native_capability_disabled' } });
  await expect(devices.status({ cwd })).rejects.toHaveProperty('code', 'NATIVE_DEVICE_SERVICE_NOT_ENABLED');
});

test('a key goes out and comes in only for a connection approved alike, is taken once, and lies nowhere in the clear', async () => {
  const models = await startModels({ key: KEY });
  const { devices, handlers, standIn, cwd, saveModel, withPhone, stopTicking, vault, log } = await startDevices();
  const { endpointId } = await saveModel(models, 'follows-the-task');
  const { phone } = await withPhone();
  await stopTicking();
  const offer = { ...OFFER, endpointId, fingerprint: endpointFingerprint(models.endpoint()) };
  // The two offers differ only in their fingerprint: the first does not fit the saved connection,
  // the second does. They are accepted below by their position, 0 and 1.
  await phone.client.send(phone.computer, 'a', 'a', { ...offer, fingerprint: OFFER.fingerprint });
  await phone.client.send(phone.computer, 'b', 'b', offer);

  const { offers } = await devices.keyOffers({ cwd });
  const accept = (at: number) => devices.keyAccept({ cwd, endpointId, offerId: offers[at]?.offerId });
  await expect(accept(0)).rejects.toHaveProperty('code', 'NATIVE_DEVICE_KEY_CONNECTION');
  // Accepting the same offer twice must give the same reply, so a repeated call does no harm.
  expect(await accept(1)).toEqual(await accept(1));
  expect(await handlers['agent.endpoint.probe']({ cwd, endpointId })).toMatchObject({ healthy: true });

  const back = { cwd, endpointId, recipientDeviceId: phone.identity.deviceId, requestId: randomUUID() };
  // Both calls carry one requestId and run at the same time, yet the phone must receive a single
  // offer.
  await Promise.all([devices.keyOffer(back), devices.keyOffer(back)]);
  expect((await phone.client.poll()).map(({ payload }) => payload)).toEqual([offer]);

  const files = (await readdir(homedir(), { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  // Gathers the places where a secret could surface: the offers shown, the log, the requests sent
  // and each file in the home folder. Reading as latin1 keeps every byte as one character, so a
  // key inside a binary file is found too.
  const everything = JSON.stringify([
    offers,
    log.lines,
    await standIn.requests(),
    await Promise.all(files.map((file) => readFile(join(file.parentPath, file.name), 'latin1'))),
  ]);
  const token = [...vault.secrets].find(([name]) => name.endsWith(':token'))![1];
  for (const secret of [KEY, token]) expect(everything).not.toContain(secret);
});

test('an idle app polls once for all of an account’s folders, when it is due, and writes nothing', async () => {
  // Added to the real time by the clock given below, so that a minute can pass at once.
  let ahead = 0;
  const { devices, standIn, cwd, tick, withPhone, stopTicking } = await startDevices({
    now: () => Date.now() + ahead,
    relayPauses: { busy: 0, idle: 60_000, failed: 0 },
  });
  // Three folders are enabled for remote use, yet the ticks below may ask the relay only once
  // between them.
  for (const folder of [cwd, (await linkFolder(standIn, 'a')).cwd, (await linkFolder(standIn, 'b')).cwd])
    await devices.remoteSet({ cwd: folder, enabled: true });
  const { phone } = await withPhone();
  await stopTicking();
  const writes: string[] = [];
  watchEffects(({ path }) => void (path.includes('native-') && writes.push(path)));
  // Called without a listener, this ends the watching, which would otherwise go on into later
  // tests.
  onTestFinished(() => watchEffects());
  const askedByTick = async () => {
    await standIn.clearRequests();
    await tick();
    const asked = (await standIn.requests()).map(({ path }) => path.replace('/api/v1', ''));
    // Plans are synced beside the ticks, soon after folders were linked.
    return asked.filter((path) => path !== '/plans');
  };

  // No time has passed since the last poll, so nothing is due; a minute later exactly one request
  // is.
  expect(await askedByTick()).toEqual([]);
  ahead += 60_000;
  expect([await askedByTick(), writes]).toEqual([['/agent/native/relay'], []]);

  // It waits for the user, and must not keep the app busy until then.
  await phone.client.send(phone.computer, 'a', 'a', { ...OFFER, endpointId: randomUUID() });
  ahead += 60_000;
  await tick();
  expect((await devices.keyOffers({ cwd })).offers).toHaveLength(1);
  // Emptied in place, because the watcher holds on to this same array.
  writes.length = 0;
  expect(await askedByTick()).toEqual([]);
  ahead += 60_000;
  // With an offer waiting, a poll that is due also asks for the devices, in this order, and still
  // writes nothing.
  expect([await askedByTick(), writes]).toEqual([['/agent/native/relay', '/agent/native/devices'], []]);
});

test('a folder that is gone is told once in the log, and its account is polled through another', async () => {
  const { devices, standIn, cwd, log, tick } = await startDevices();
  const gone = (await linkFolder(standIn, 'gone')).cwd;
  for (const folder of [gone, cwd]) await devices.remoteSet({ cwd: folder, enabled: true });
  await tick();
  // Removed only after a tick with both folders present, so it vanishes from an app that is
  // already polling.
  await rm(gone, { recursive: true });
  await standIn.clearRequests();
  await tick();
  await tick();
  // Two ticks have met the missing folder, but only one line may tell of it.
  expect(JSON.stringify(log.lines).match(/a relay poll failed/g)).toHaveLength(1);
  expect(await standIn.requests({ path: '/agent/native/relay' })).not.toEqual([]);
});

test('a full list of folders lets go of those that are gone, and only of those', async () => {
  const home = temporaryFolder();
  const roots = new RememberedRoots(home);
  // One more than the list holds: the first hundred are remembered, and the last is refused.
  const folders = Array.from({ length: 101 }, (_, at) => join(home, `${at}`));
  await Promise.all(folders.map((folder) => mkdir(folder)));
  const outcomes = await Promise.allSettled(folders.map((folder) => roots.rememberRoot(folder)));
  expect(outcomes.at(-1)).toMatchObject({ reason: { message: 'Remote project discovery limit reached' } });
  // Frees a single place, so the folder that was refused before can now be added.
  await rm(folders[7]!, { recursive: true });
  await roots.rememberRoot(folders[100]!);
  // A new instance has only what was stored under the home folder. The expected list is the
  // folders 0 to 6 and 8 to 100, still in order.
  expect(await new RememberedRoots(home).roots()).toEqual(folders.toSpliced(7, 1));
});
