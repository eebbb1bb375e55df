/** What a workflow adds to a task, and what its roles cost while there is none. */
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { isUnderWay } from '@tarrowind/core/agent/service/run/run.ts';
import type { EngineModules } from '@tarrowind/core/control-room/modules.ts';
import type { NativeDeviceService } from '@tarrowind/core/devices/native-device-service.ts';
import { buildDeviceServices } from '@tarrowind/core/devices/services.ts';
import { loadRoles } from '@tarrowind/core/workflows/load-roles.ts';
import { type PairedPhone, startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import type { Figure } from '../figure.ts';
import { median, mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { type AgentScene, withAgent } from '../with-agent.ts';
import { withStandIn } from '../with-stand-in.ts';

const ROUNDS = 5;
const TASK = 'say: Done.';
const TICK_MS = 2500;
/**
 * Simulated time, not waited for: 120,000 / 2500 makes 48 ticks.
 */
const IDLE_MS = 2 * 60_000;

interface Scene extends AgentScene {
  devices: NativeDeviceService['handlers'];
  phone: PairedPhone;
  /** One pass over the roles. The engine's own timer makes none. */
  tick(): Promise<void>;
  /** Emits "line" for each that the roles log. */
  logged: EventEmitter;
}

/**
 * `tick` is filled in only when the engine makes its roles through `loadUnticked`. The scene reads
 * it after `pair` has resolved, so the roles must have been made by then.
 */
export function measure(): Promise<Figure[]> {
  let tick: Scene['tick'];
  const logged = new EventEmitter();
  const loadUnticked = async () => {
    const makeRoles = await loadRoles();
    return (options: Parameters<typeof makeRoles>[0]) => {
      const note = (line: string) => logged.emit('line', line);
      // Both levels end up as the same "line" event, on which `stage` waits for the end of a
      // handoff.
      const roles = makeRoles({ ...options, log: { ...options.log, info: note, warn: note } });
      // Bound before the next line puts an empty `tick` on the same object. The benchmark keeps
      // the real pass, while the engine's timer calls the empty one.
      tick = roles.tick.bind(roles);
      return Object.assign(roles, { tick: async () => {} });
    };
  };
  const relayPauses = { busy: 3_600_000, idle: 3_600_000, failed: 3_600_000 };
  const devices: EngineModules['devices'] = (core, agent) =>
    buildDeviceServices(core, agent, { loadRoles: loadUnticked, relayPauses });
  const work = async (agentScene: AgentScene) => {
    const scene = { ...agentScene, ...(await pair(agentScene)), tick, logged };
    // The order matters: the role approved for the stage is the one idle role that `idleTicks`
    // starts from, and `idleTicks` moves this process's clock ahead.
    return [await stage(scene, await approveRole(scene)), ...(await idleTicks(scene))];
  };
  return withStandIn((standIn) =>
    withAgent(standIn, work, { options: { enableEncryptedDevices: true }, modules: { devices } }),
  );
}

/**
 * `pairStart` runs first, and its answer is spread into the confirmation. Trust is then given in
 * both directions, each side naming the other's device id and fingerprint. The computer's own
 * identity is read after pairing.
 */
async function pair({ engine, standIn, cwd }: AgentScene) {
  const { handlers: devices } = await engine.services.devices.paired!.load();
  await devices.pairConfirm({ cwd, ...(await devices.pairStart({ cwd, label: 'Laptop' })) });
  const phone = await startPhone(standIn, 'Phone');
  const { identity, fingerprint } = await devices.status({ cwd });
  await phone.trust(identity!.deviceId, fingerprint!);
  await devices.trust({ cwd, deviceId: phone.identity.deviceId, fingerprint: phone.fingerprint });
  return { devices, phone };
}

/**
 * Each call saves an agent under a new id and approves a role for it, so repeated calls add roles
 * instead of replacing one. The closing tick takes the first pass over the new role out of what is
 * measured later.
 */
async function approveRole({ service, devices, phone, tick, cwd }: Scene) {
  const execution = { kind: 'cli', provider: 'codex' };
  const agent = { id: randomUUID(), name: 'Codex', paused: false, maxConcurrentRuns: 1, execution };
  await service.handlers['agent.local.save']({ cwd, agent, intentId: await service.approvals.createLocalIntent(cwd) });
  const persona = (await devices.workflowChoices({ cwd })).personas.find(({ canDelegate }) => !canDelegate)!;
  const { id, actionHash } = await devices.workflowPrepare({
    cwd,
    agentId: agent.id,
    personaId: persona.id,
    personaRevision: persona.revision,
    peerDeviceId: phone.identity.deviceId,
  });
  // The id and hash go back just as `workflowPrepare` gave them, so the approval names exactly
  // what was prepared.
  const { configuration } = await devices.workflowApprove({ cwd, id, actionHash });
  await tick();
  return configuration!;
}

/**
 * `asStage` leaves its number of requests in `requests`, and `directly` reads it. So a stage has
 * to come before the direct run it is compared with.
 */
async function stage(scene: Scene, role: Awaited<ReturnType<typeof approveRole>>): Promise<Figure> {
  const { engine, service, standIn, devices, phone, tick, logged, cwd } = scene;
  const { handlers } = service;
  const { api } = await engine.nativeAgent.nativeIdentity(cwd);
  let requests = 0;

  const asStage = async () => {
    const started = await phone.startStage(role, { task: TASK });
    // Cleared once the phone has handed over its task, so that only requests from the tick onwards
    // count.
    await standIn.clearRequests();
    // A handoff logs one line, at its end. Asking the service again and again would slow the process that is measured.
    const ms = await timed(() => Promise.all([once(logged, 'line'), tick()]));
    // The logged line tells only that the handoff is over, not that it went well.
    if (!(await started.state()).handoff.output) throw new Error('The stage gave no receipt.');
    requests = (await standIn.requests()).length;
    // Waits outside the timed part, so that what is left of this stage does not run into the next
    // measurement.
    while ((await devices.workflowStatus({ cwd })).state === 'working') await sleep(20);
    return ms;
  };
  const directly = async () => {
    const runId = randomUUID();
    await standIn.clearRequests();
    const ms = await timed(async () => {
      await handlers['agent.local.start']({ cwd, agentId: role.agentId, task: TASK, clientRequestId: runId });
      while (isUnderWay(await handlers['agent.status']({ cwd, runId }))) await sleep(20);
    });
    // The direct run is charged for the requests that only a stage makes, each at the median time
    // of nine small ones. With 14 requests against 9 and a median of 30 ms, 5 * 30 = 150 ms are
    // added.
    const further = requests - (await standIn.requests()).length;
    return ms + further * median(await repeat(9, () => timed(() => api.me())));
  };

  const [value, reference] = await mediansInTurns(ROUNDS, asStage, directly);
  return {
    name: 'a stage of a codex role, from the tick to its receipt',
    unit: 'ms',
    value,
    reference: { name: "the same task started directly, and the stage's further requests", value: reference },
    aim: { times: 1.3 },
  };
}

async function idleTicks(scene: Scene): Promise<Figure[]> {
  const { standIn, tick } = scene;
  // Taken out before `Date.now` is replaced, or the replacement would call itself without end.
  const { now } = Date;
  let aheadMs = 0;
  Date.now = () => now() + aheadMs;
  const nextTick = () => {
    // The clock jumps before the timing starts, so the 2.5 s are not part of a tick's own time.
    aheadMs += TICK_MS;
    return timed(tick);
  };
  // Two ticks go by unmeasured, and their requests are cleared. The lookups are then the sum over
  // 48 ticks, while the time is the median of one.
  const measureTicks = async () => {
    await repeat(2, nextTick);
    await standIn.clearRequests();
    const ms = median(await repeat(IDLE_MS / TICK_MS, nextTick));
    return {
      ms,
      lookups: (await standIn.requests()).filter(({ path }) => !path.endsWith('/workflow-executors')).length,
    };
  };
  const one = await measureTicks();
  // Nine more beside the stage's role make ten. The single role has to be measured before this.
  await repeat(9, () => approveRole(scene));
  const ten = await measureTicks();
  return [
    {
      name: 'lookups of identity and devices in two minutes of ten idle roles',
      unit: 'requests',
      value: ten.lookups,
      reference: { name: 'of one role', value: one.lookups },
      aim: { times: 1 },
    },
    { name: 'a tick of ten idle roles', unit: 'ms', value: ten.ms, reference: { name: 'of one role', value: one.ms } },
  ];
}
