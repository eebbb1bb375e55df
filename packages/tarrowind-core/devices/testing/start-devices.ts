import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import type { PairedPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { onTestFinished } from 'vitest';
import { type AgentSetup, type StartedAgent, startAgent } from '../../agent/service/testing/start-agent.ts';
import type { PairedDeviceSettings } from '../paired-devices.ts';
import { buildDeviceServices } from '../services.ts';

export type StartedDevices = Awaited<ReturnType<typeof devicesOn>>;

/**
 * `startAgent`, with this computer paired. Its relay is due at every tick, and `keepTicking` ticks without a pause.
 *
 * @example
 * const computer = await startDevices();
 * const { phone, ask } = await computer.withPhone();
 * const { runId } = await ask('start', { agentId, task: 'say: hello' });
 */
export async function startDevices(
  settings: PairedDeviceSettings = {},
  setup: AgentSetup = {},
): Promise<StartedDevices> {
  const relayPauses = { busy: 0, idle: 0, failed: 0 };
  const computer = await devicesOn(
    await startAgent({
      ...setup,
      engine: { enableEncryptedDevices: true, disableBackgroundUpdates: true, ...setup.engine },
      modules: {
        devices: (core, agent) => buildDeviceServices(core, agent, { relayPauses, ...settings }),
      },
    }),
  );
  await computer.pair();
  return computer;
}

async function devicesOn(agent: StartedAgent) {
  const { cwd, standIn, engine } = agent;
  const paired = engine.services.devices.paired!;
  const deviceService = await paired.load();
  const devices = deviceService.handlers;
  const { tick } = paired;
  let ticker: NodeJS.Timeout | undefined;
  let held = false;
  let begun: Promise<unknown> = Promise.resolve();
  // The engine ticks too, every few seconds.
  paired.tick = async () => {
    if (held) return;
    const pass = tick();
    begun = Promise.all([begun, pass]);
    await pass;
  };
  const keepTicking = (everyMs = 50) => {
    held = false;
    ticker ??= setInterval(() => paired.tick(), everyMs);
  };
  const endTicking = () => {
    clearInterval(ticker);
    ticker = undefined;
  };
  /** From here on there are only the passes of `tick`. */
  const stopTicking = async () => {
    held = true;
    endTicking();
    await begun;
    await tick();
  };
  onTestFinished(endTicking);

  /** Each reads the fingerprint on the other's screen. */
  const trust = async (phone: PairedPhone) => {
    const { identity, fingerprint } = await devices.status({ cwd });
    await phone.trust(identity!.deviceId, fingerprint!);
    await devices.trust({ cwd, deviceId: phone.identity.deviceId, fingerprint: phone.fingerprint });
  };

  return {
    ...agent,
    deviceService,
    devices,
    trust,
    keepTicking,
    stopTicking,
    /** One whole pass that begins after this call. */
    tick: () => tick().then(tick),
    pair: async () => devices.pairConfirm({ cwd, ...(await devices.pairStart({ cwd, label: 'Laptop' })) }),
    /** A trusted phone, with remote access to the folder. `ask` gives a result, and fails with a refusal's sentence. */
    async withPhone() {
      const phoneClock = { aheadMs: 0 };
      const phone = await startPhone(standIn, 'Phone', () => serviceNow() + phoneClock.aheadMs);
      await trust(phone);
      const project = (await devices.remoteSet({ cwd, enabled: true })).project!.id;
      keepTicking();
      const ask = async <Result = Record<string, unknown>>(action: string, input: object = {}) => {
        const reply = await phone.ask(action, input, { project });
        if (!reply.ok) throw new Error(reply.error);
        return reply.result as Result;
      };
      return { phone, phoneClock, project, ask };
    },
    async restart(meanwhile?: () => Promise<unknown>) {
      endTicking();
      return devicesOn(await agent.restart(meanwhile));
    },
  };
}
