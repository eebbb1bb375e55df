import { readdir, readFile } from 'node:fs/promises';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { PhoneAccessClient, type PhoneTask, type SentCommand } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import type { Row } from '@tarrowind/stand-ins/service/data/tables.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { vi } from 'vitest';
import { linkFolder } from '../../../agent/service/testing/start-agent.ts';
import { memoryVault } from '../../../agent/testing/memory-vault.ts';
import { buildWorkspaceServices } from '../../../context/services.ts';
import { startEngine } from '../../../control-room/testing/start-engine.ts';
import { buildDeviceServices } from '../../services.ts';
import type { RemoteControlJournal } from '../journal/records.ts';

const WAIT = { timeout: 120_000, interval: 30 };

export type StartedPhoneAccess = Awaited<ReturnType<typeof onEngine>>;

/**
 * The real engine, signed in at a fresh stand-in, with the stand-in agents and a linked folder that allows phone access.
 *
 * @example
 * const { phone, ended } = await startPhoneAccess();
 * const { events } = await ended(await phone.start('codex', 'say: done'));
 */
export async function startPhoneAccess({ allow = true } = {}): Promise<StartedPhoneAccess> {
  const started = await onEngine(await layOut());
  await started.engine.services.workspaces.registry.resolveWorkspace(started.cwd);
  if (allow) await started.allow(started.cwd, true);
  return started;
}

/** Of the only identity that a test has signed in as. */
export async function journalFile(): Promise<string> {
  const names = await readdir(userConfigPath());
  const name = names.find((name) => /^remote-control-state\.json\.\w+\.json$/.test(name));
  if (!name) throw new Error('There is no journal.');
  return userConfigPath(name);
}

async function layOut() {
  const standIn = await startStandIn();
  await standIn.signIn();
  return {
    standIn,
    ...(await linkFolder(standIn, 'shop')),
    agents: standInAgents(),
    phone: new PhoneAccessClient(standIn),
    vault: memoryVault(),
    /** The worker's clock. */
    clock: { aheadMs: 0 },
  };
}

async function onEngine(scene: Awaited<ReturnType<typeof layOut>>) {
  const { standIn, phone, vault, clock } = scene;
  const { engine, log } = await startEngine(
    {
      workspaces: buildWorkspaceServices,
      devices: (core) => buildDeviceServices(core, undefined, { now: () => Date.now() + clock.aheadMs }),
    },
    { remoteControlSecrets: vault },
  );
  const worker = engine.services.devices.remoteControl!;
  /** A whole pass that begins after this call: the first tick may join one that is under way. */
  const tick = async () => {
    await worker.tick();
    await worker.tick();
  };
  /** Polls, faster than the timer would, until there is something to read. */
  const until = <Value>(read: () => Value | Promise<Value>) =>
    vi.waitUntil(async () => {
      await worker.tick();
      return read();
    }, WAIT);
  const answered = (command: SentCommand) => until(() => phone.result(command));
  const taskWhen = (task: PhoneTask, holds: (now: Row<'phoneTasks'>) => unknown) =>
    until(async () => {
      const now = await phone.task(task);
      return now && holds(now) ? now : undefined;
    });
  const allow = async (folder: string, on: boolean) => {
    await engine.remoteControl.setRemoteControlWorkspace(folder, on);
    await tick();
  };

  return {
    ...scene,
    engine,
    log,
    tick,
    until,
    answered,
    taskWhen,
    allow,
    journal: async (): Promise<RemoteControlJournal> => JSON.parse(await readFile(await journalFile(), 'utf8')),
    /** The task, once the command is answered and no turn is active. */
    async ended(command: SentCommand) {
      await answered(command);
      await taskWhen(command, ({ turn_id }) => turn_id === null);
      await tick();
      return (await phone.task(command))!;
    },
    /** One more linked folder that allows phone access. */
    async addFolder(name: string) {
      const { cwd } = await linkFolder(standIn, name);
      await engine.services.workspaces.registry.resolveWorkspace(cwd);
      await allow(cwd, true);
      const { workspace_id } = (await phone.host()).projects.find((project) => project.name === name)!;
      return { cwd, workspace_id };
    },
    /** Quits, does `meanwhile`, and starts again in the same home. */
    async restart(meanwhile?: () => Promise<unknown>) {
      await engine.stop();
      await meanwhile?.();
      return onEngine(scene);
    },
  };
}
