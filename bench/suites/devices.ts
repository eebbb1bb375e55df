/** What paired devices cost: while they are off, for a sealed message, while nobody writes, and while a phone reads. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { randomBytes, randomUUID } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { registerHooks } from 'node:module';
import { join } from 'node:path';
import { Engine } from '@tarrowind/core/control-room/engine.ts';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import type { NativeDeviceService } from '@tarrowind/core/devices/native-device-service.ts';
import { openEnvelope, sealEnvelope } from '@tarrowind/core/devices/sealed/envelope.ts';
import { createDeviceIdentity } from '@tarrowind/core/devices/sealed/identity.ts';
import { encode, loadSodium, NONCE_BYTES } from '@tarrowind/core/devices/sealed/sodium.ts';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import type { Figure } from '../figure.ts';
import { median, mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { type AgentScene, withAgent } from '../with-agent.ts';
import { withStandIn } from '../with-stand-in.ts';

const MESSAGE_BYTES = 350_000;
/**
 * The ticks are much closer together than the polls they may set off: an idle quarter of an hour
 * has about 360 ticks but room for 90 polls.
 */
const TICK_MS = 2500;
const IDLE_POLL_MS = 10_000;
const IDLE_MS = 15 * 60_000;
const REPLY_CHARACTERS = 24_000;

interface Scene extends AgentScene {
  devices: NativeDeviceService['handlers'];
  /** Moves the clock on, and makes the tick that is then due. */
  tickAfter(ms: number): Promise<void>;
}

/**
 * The parts run in the order written, and whileOff has to be the first to touch libsodium.
 */
export function measure(): Promise<Figure[]> {
  return withStandIn(async (standIn) => [
    await whileOff(),
    ...(await sealing()),
    ...(await withAgent(
      standIn,
      async (agentScene) => {
        const scene = await paired(agentScene);
        // Measured before the folders are added and before a phone is paired, so it shows the cost
        // of one folder and nothing else.
        const withOne = await idle(scene, '1 folder');
        const reading = await longReading(scene);
        await rememberFolders(scene, 99);
        // The 99 new folders and the scene's own make 100. The reading was measured before they
        // existed, although it is listed last.
        return [...withOne, ...(await idle(scene, '100 folders')), reading];
      },
      {
        options: { enableEncryptedDevices: true, disableBackgroundUpdates: true },
        modules: { devices: modules.devices },
      },
    )),
  ]);
}

/** First of all, since a module is loaded once. */
async function whileOff(): Promise<Figure> {
  let loaded = 0;
  // Registered before the engine starts, so that a load during its start is counted too.
  const hooks = registerHooks({
    load(url, context, next) {
      if (url.includes('/libsodium')) loaded += 1;
      return next(url, context);
    },
  });
  const started = await Engine.start({}, modules);
  if (started.kind !== 'running') throw new Error('Another engine runs in the temporary home.');
  // Whether the call succeeds does not matter, only whether it brings libsodium in, so a rejection
  // is ignored.
  await callSocket('nativeDevices.status', {}).catch(() => {});
  await started.engine.stop();
  // Fixed before the library is loaded on purpose. If nothing was loaded so far and the first use
  // then loads 2 files, the value is 0 and the reference 2.
  const value = loaded;
  await loadSodium();
  hooks.deregister();
  return {
    name: 'files of libsodium loaded with the preview off',
    unit: 'requests',
    value,
    reference: { name: 'at its first use', value: loaded - value },
    aim: { times: 0 },
  };
}

async function sealing(): Promise<Figure[]> {
  const sodium = await loadSodium();
  const [from, to] = [createDeviceIdentity(sodium, 'account', 'a'), createDeviceIdentity(sodium, 'account', 'b')];
  // 175,000 random bytes written as hex give a text of 350,000 characters.
  const payload = { text: randomBytes(MESSAGE_BYTES / 2).toString('hex') };
  const sending = { runId: 'run', messageId: 'message', issuedAt: Date.now(), expiresAt: Date.now() + IDLE_MS };
  // The registry knows the two devices by their ids, and the replay guard accepts every claim.
  // That lets one messageId be opened in all the rounds; a guard that remembered would turn down
  // the second.
  const opening = {
    registry: { resolve: async (_: string, id: string) => ({ ...(id === 'a' ? from : to), revoked: false }) },
    replay: { claim: () => true },
    now: () => Date.now(),
  };
  const [a, b, nonce, bytes] = [
    sodium.keyPair(),
    sodium.keyPair(),
    sodium.random(NONCE_BYTES),
    Buffer.from(payload.text),
  ];
  const box = (plaintext: Uint8Array) => sodium.box(plaintext, nonce, b.publicKey, a.secretKey);
  const open = (boxed: Uint8Array) => sodium.open(boxed, nonce, a.publicKey, b.secretKey);
  /** What the format asks of anyone, without a single check. */
  const plainly = () => {
    // JSON, box and base64url on the way out, and the same three backwards on the way in.
    const sent = encode(box(Buffer.from(JSON.stringify(payload))));
    return JSON.parse(new TextDecoder().decode(open(Buffer.from(sent, 'base64url'))));
  };
  // The envelope is sealed while the arguments are evaluated, inside timed, so sealing and opening
  // are both in the time.
  const ours = () => timed(() => openEnvelope(sodium, to, sealEnvelope(sodium, from, to, sending, payload), opening));
  const [value, bare] = await mediansInTurns(101, ours, () => timed(() => open(box(bytes))));
  // Our side is measured anew beside the second reference, so each ratio compares times that were
  // taken in turns.
  const [again, plain] = await mediansInTurns(101, ours, () => timed(plainly));
  const name = 'sealing and opening 350 KB';
  return [
    { name, unit: 'ms', value, reference: { name: 'the bare box', value: bare }, aim: { times: 2 } },
    { name, unit: 'ms', value: again, reference: { name: 'with JSON and base64', value: plain }, aim: { times: 1.5 } },
  ];
}

/**
 * Pairs the scene's own folder, gives it remote access and puts the clock in the caller's hands.
 * Afterwards devices work happens when tickAfter is called, without real waiting.
 */
async function paired(scene: AgentScene): Promise<Scene> {
  const { engine, standIn, cwd } = scene;
  const service = engine.services.devices.paired!;
  const devices = (await service.load()).handlers;
  await devices.pairConfirm({ cwd, ...(await devices.pairStart({ cwd, label: 'Desk' })) });
  await devices.remoteSet({ cwd, enabled: true });

  let aheadMs = 0;
  // The real function is kept before it is replaced, or the new one would call itself without end.
  // Real time still runs beneath the added lead. Only Date.now moves for this process: new Date()
  // and timers keep the real time.
  const { now } = Date;
  Date.now = () => now() + aheadMs;
  const tickAfter = async (ms: number) => {
    aheadMs += ms;
    await standIn.switches({ deviceClockAheadMs: aheadMs });
    await service.tick();
  };
  return { ...scene, devices, tickAfter };
}

/** Only 32 can have remote access at once, but a folder that once had it stays remembered. One is deleted later. */
async function rememberFolders({ devices, standIn, cwd, tickAfter }: Scene, count: number): Promise<void> {
  const folders = Array.from({ length: count }, (_, at) => join(cwd, '..', `folder-${at}`));
  for (const [at, folder] of folders.entries()) {
    await mkdir(folder);
    const project = await standIn.seed('projects', { name: `project-${at}`, local_paths: [folder] });
    await writeWorkspaceBinding(folder, { account_id: standIn.demo.accountId, project_id: project.id });
    await devices.remoteSet({ cwd: folder, enabled: true });
    // Folders 0 to 29 keep their access, which makes 31 with the scene's own. Each later one is
    // switched on as the 32nd and off again before the next, so the limit is reached but never
    // passed.
    if (at >= 30) await devices.remoteSet({ cwd: folder, enabled: false });
  }
  // The first folder still has its remote access, so this is the loss of one in use and not of one
  // merely remembered.
  await rm(folders[0]!, { recursive: true });
  // Its loss is found when its account is looked up anew, and is worth one line in the log.
  await tickAfter(IDLE_MS);
}

/** The device token is renewed once an hour, which is written down: this ends before. */
async function idle({ standIn, tickAfter }: Scene, folders: string): Promise<Figure[]> {
  // Splitting gives one more than the number of matches. Only differences of two counts are used,
  // so the extra one cancels out.
  const logLines = async () =>
    (await readFile(userConfigPath('logs', 'tarrowind.log'), 'utf8')).split(' devices: ').length;
  // Five ticks, 12.5 seconds on the moved clock, let the work that follows a change settle before
  // the counting begins.
  await repeat(5, () => tickAfter(TICK_MS));
  await standIn.clearRequests();
  const [began, linesBefore] = [Date.now(), await logLines()];
  let writes = 0;
  // Only what the ticks set off: the engine's other rounds go on beside them, and have their own figures.
  const inTick = new AsyncLocalStorage<true>();
  watchEffects(() => {
    if (inTick.getStore()) writes += 1;
  });
  // Uses the moved clock, so a quarter of an hour passes in at most 360 ticks; the real time they
  // take counts as well.
  while (Date.now() < began + IDLE_MS) await inTick.run(true, () => tickAfter(TICK_MS));
  watchEffects();

  const requests = await standIn.requests();
  const polls = requests.filter(({ path }) => path.endsWith('/agent/native/relay')).length;
  // Devices that had stopped working would send nothing and meet every aim, so no poll at all is
  // an error.
  if (polls === 0) throw new Error('The relay was never asked.');
  const inIdle = `in an idle quarter of an hour, ${folders}`;
  // 900,000 ms / 10,000 ms = 90 polls. It is the same for 1 folder and for 100, so polling once
  // per folder would show at once.
  const reference = { name: 'one in 10 s', value: IDLE_MS / IDLE_POLL_MS };
  return [
    { name: `relay polls ${inIdle}`, unit: 'requests', value: polls, reference, aim: { times: 1 } },
    { name: `all requests ${inIdle}`, unit: 'requests', value: requests.length, reference },
    {
      name: `writes and log lines ${inIdle}`,
      unit: 'requests',
      value: writes + (await logLines()) - linesBefore,
      reference,
      aim: { times: 0 },
    },
  ];
}

/** A phone that follows a task asks again and again, and each reply must cost no more than the first. */
async function longReading({ devices, service, standIn, cwd, tickAfter }: Scene): Promise<Figure> {
  const phone = await startPhone(standIn, 'Phone');
  const own = await devices.status({ cwd });
  // Trust has to be given in both directions, each side naming the other's device and fingerprint,
  // before the phone asks anything.
  await phone.trust(own.identity!.deviceId, own.fingerprint!);
  await devices.trust({ cwd, deviceId: phone.identity.deviceId, fingerprint: phone.fingerprint });
  const project = (await devices.remoteStatus({ cwd })).project?.id;
  const runId = randomUUID();
  const text = 'a'.repeat(REPLY_CHARACTERS);
  // Every reply carries the same 24,000 characters of a run that never ends, so a rising cost can
  // come only from the number of replies.
  service.handlers['agent.status'] = async () => ({ id: runId, state: 'running', text, results: [] });

  const times = await repeat(60, async () => {
    const id = await phone.send('status', { runId }, { project });
    // Taken after the phone has sent its question, so the sealing on its side is left out.
    // Processor time leaves out waiting, but it counts the whole process. cpuUsage tells
    // microseconds, hence the division by 1000.
    const before = process.cpuUsage();
    await tickAfter(TICK_MS);
    const { user, system } = process.cpuUsage(before);
    return { id, ms: (user + system) / 1000 };
  });
  // A refusal may cost next to nothing, so the last reply must be a real one for the times to mean
  // anything.
  if (!(await phone.replyTo(times.at(-1)!.id)).ok) throw new Error('The phone was refused.');
  // The median of 15 neighbours: cost(43) takes indexes 43 to 57 around 50, and cost(3) takes 3 to
  // 17 around 10. The 60 replies cover both.
  const cost = (from: number) => median(times.slice(from, from + 15).map(({ ms }) => ms));
  return {
    name: 'processor time of the 50th reply to a phone that follows a task',
    unit: 'ms',
    value: cost(43),
    reference: { name: 'of the 10th', value: cost(3) },
    aim: { times: 1.5 },
  };
}
