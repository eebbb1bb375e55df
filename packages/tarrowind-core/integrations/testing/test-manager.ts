/** The real manager for tests: on the test's home, and deaf to the agents that the machine itself may have. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type {
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import { IntegrationManager, type IntegrationManagerOptions } from '../integration-manager.ts';
import { type CommandRunner, defaultCommandRunner, failureResult, placesOf } from '../runtime/command-runner.ts';
import type { ManagedRuntime } from '../runtime/included-runtime.ts';

/** Starts only programs and scripts that lie in the home, and the stand-in agents. */
export const confinedRunner: CommandRunner = async (executable, args, options) => {
  const script = args[0] && isAbsolute(args[0]) ? args[0] : placesOf(executable, options).find(existsSync);
  const isOurs = script && [options.home, AGENTS_FOLDER].some((folder) => isSameOrInside(script, folder));
  return isOurs ? defaultCommandRunner(executable, args, options) : failureResult('', 'ENOENT');
};

/** The runtime that was laid out in the home. */
export const laidOutRuntime: ManagedRuntime = async () => {
  const root = join(homedir(), '.config', 'vextal', 'runtimes');
  const release = (await readFile(join(root, 'current'), 'utf8')).trim();
  return { state: 'ready', executable: join(root, release, 'node'), version: process.versions.node };
};

export function testManager(options: IntegrationManagerOptions = {}): IntegrationManager {
  return new IntegrationManager({
    runner: confinedRunner,
    managedRuntime: laidOutRuntime,
    cursorLegacyInventoryMode: 'filesystem',
    // Applications are found by their files, which no runner can hide.
    antigravityApplicationCandidates: [],
    applicationCandidates: { 'claude-code': [], codex: [], cursor: [] },
    ...options,
  });
}

export async function inspect(manager: IntegrationManager, hostId: IntegrationHostId): Promise<IntegrationInspection> {
  return (await manager.inspectAll()).find((inspection) => inspection.hostId === hostId)!;
}

/** Inspects first, as the app has always done by the time that it is asked for a plan. */
export async function preview(
  manager: IntegrationManager,
  action: IntegrationAction,
  hostId: IntegrationHostId,
): Promise<IntegrationPlan> {
  if (action === 'install') return manager.prepareInstallPlan(hostId);
  if (action === 'update') return manager.prepareUpdatePlan(hostId);
  await manager.inspectAll();
  return action === 'repair' ? manager.prepareRepairPlan(hostId) : manager.prepareUninstallPlan(hostId);
}

export async function carryOut(
  manager: IntegrationManager,
  action: IntegrationAction,
  hostId: IntegrationHostId,
): Promise<IntegrationApplyResult> {
  return manager.applyPlan(await preview(manager, action, hostId));
}
