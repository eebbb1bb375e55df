import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type {
  AutoUpdateHostState,
  AutoUpdateResult,
  PluginAutoUpdateState,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import {
  byHost,
  type HostStates,
  readAutoUpdateSettings,
  SWITCHED_OFF,
  writeAutoUpdateSettings,
} from './settings-file.ts';

/** A result that is yet to get its time. */
export type Outcome = Omit<AutoUpdateResult, 'at'>;

export const nowIso = () => new Date().toISOString();

/** Each host's entry, in memory and on disk. Its owner makes one call at a time. */
export class AutoUpdateSettings {
  readonly #path = userConfigPath('plugin-auto-updates.json');
  #hosts: HostStates = byHost(() => SWITCHED_OFF);
  #loadError: string | null = null;
  #loaded = false;

  of(hostId: IntegrationHostId): Readonly<AutoUpdateHostState> {
    return this.#hosts[hostId];
  }

  snapshot(): PluginAutoUpdateState {
    const hosts = byHost((hostId) => structuredClone(this.#hosts[hostId]));
    return { schemaVersion: 1, filePath: this.#path, hosts, loadError: this.#loadError };
  }

  /** Reads the file, the first time only. Never fails: what went wrong is told in the snapshot. */
  async ensureLoaded(): Promise<void> {
    if (this.#loaded) return;
    this.#loaded = true;
    try {
      this.#hosts = await readAutoUpdateSettings(this.#path);
    } catch (error) {
      this.#loadError = `Auto-update settings were ignored: ${errorMessage(error)}`;
    }
    await this.#failInterruptedUpdates().catch((error) => {
      this.#loadError = `Interrupted update recovery was not persisted: ${errorMessage(error)}`;
    });
  }

  /** For a choice of the user's, which holds only if it is saved. */
  async replace(hostId: IntegrationHostId, entry: AutoUpdateHostState): Promise<void> {
    await this.#persist({ ...this.#hosts, [hostId]: entry });
  }

  /** For what has happened, which stays in memory even if it cannot be saved. */
  async recordResult(
    hostId: IntegrationHostId,
    { kind, ...rest }: Outcome,
    changes: Partial<AutoUpdateHostState> = {},
  ): Promise<AutoUpdateResult> {
    const lastResult = { kind, at: nowIso(), ...rest };
    this.#hosts[hostId] = { ...this.#hosts[hostId], lastCheckedAt: lastResult.at, lastResult, ...changes };
    await this.#persist(this.#hosts);
    return lastResult;
  }

  async #failInterruptedUpdates(): Promise<void> {
    const interrupted = codingAgentIds.filter((hostId) => this.#hosts[hostId].lastResult?.kind === 'running');
    for (const hostId of interrupted) {
      const entry = this.#hosts[hostId];
      const detail = 'The previous update was interrupted before completion';
      const told = { detail, sentence: pluginFailures.interrupted };
      this.#hosts[hostId] = { ...entry, lastResult: { ...entry.lastResult, kind: 'failed', at: nowIso(), ...told } };
    }
    if (interrupted.length > 0) await this.#persist(this.#hosts);
  }

  async #persist(hosts: HostStates): Promise<void> {
    await writeAutoUpdateSettings(this.#path, hosts);
    this.#hosts = hosts;
    this.#loadError = null;
  }
}
