import { ageOf } from '@tarrowind/shared/age.ts';
import type {
  IntegrationHostId,
  IntegrationInspection,
  IntegrationRuntime,
} from '@tarrowind/shared/app-records/integrations.ts';
import type {
  AutoUpdateCheckReport,
  PluginAutoUpdateState,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { codexSettingsFile } from '@tarrowind/shared/workspace/agent-trust.ts';
import { versionAtLeast } from '../../../engine/release/plugin-versions.ts';
import { fileStamp } from '../../../integrations/files/file-stamp.ts';
import type { EngineServices } from '../../lifecycle.ts';
import type { PluginRuntimeRegistry } from '../../plugin-runtime.ts';
import { PublishedVersions } from './published-versions.ts';

/** How long an inspection waits for Codex to tell of its hooks. What it says later counts from the next one on. */
const HOOKS_PATIENCE_MS = 3000;
/** How long a Codex that did not tell is left alone. */
const HOOKS_SILENCE_MS = 60 * 60_000;
const { hooksUnapproved } = agentFailures.codex;

/** What is known of the coding agents: what is installed, published and running, and the user's choices for each. */
export class IntegrationsFacade {
  readonly #log: Logger;
  readonly #services: EngineServices['integrations'];
  readonly #pluginRuntime: PluginRuntimeRegistry;
  readonly #locationChanges = new SerialQueue();
  #published: PublishedVersions | undefined;
  #lastLocalIntegrationInspection: IntegrationInspection[] | undefined;
  /** What Codex last said of the plugin's hooks, if anything, in the versions that both then had. */
  #hooks:
    | { versions: string; askedAt: number; answer?: Promise<void>; awaitApproval?: boolean; settings?: string }
    | undefined;

  constructor(log: Logger, services: EngineServices['integrations'], pluginRuntime: PluginRuntimeRegistry) {
    this.#log = log;
    this.#services = services;
    this.#pluginRuntime = pluginRuntime;
  }

  /** Needs no network. */
  async inspectIntegrationsLocal(how?: { quietly: boolean }): Promise<IntegrationInspection[]> {
    this.#lastLocalIntegrationInspection = await this.#services.manager.inspectAll(how);
    return this.#withRuntime(this.#lastLocalIntegrationInspection);
  }

  /** `quietly` is for a round that nobody asked for (`IntegrationManager.inspectAll`). */
  async inspectIntegrations(how?: { quietly: boolean }): Promise<IntegrationInspection[]> {
    return this.#enrichIntegrationInspection(await this.inspectIntegrationsLocal(how));
  }

  async enrichLastIntegrationInspection(): Promise<IntegrationInspection[] | null> {
    return this.#lastLocalIntegrationInspection
      ? this.#enrichIntegrationInspection(this.#lastLocalIntegrationInspection)
      : null;
  }

  /** For the agents of the last inspection; empty before the first. */
  getIntegrationRuntime(): IntegrationRuntime[] {
    return (this.#lastLocalIntegrationInspection ?? []).map(({ hostId, vextalVersion }) => ({
      hostId,
      vextalVersion,
      runtime: this.#pluginRuntime.status(hostId, vextalVersion),
    }));
  }

  /** Saves the path only if the agent runs from it; otherwise the earlier choice stays. Null forgets the choice. */
  setIntegrationExecutableLocation(hostId: IntegrationHostId, path: string | null): Promise<IntegrationInspection[]> {
    return this.#locationChanges.run(async () => {
      const { manager } = this.#services;
      const before = (await manager.getExecutableOverrides())[hostId] ?? null;
      await manager.setExecutableOverride(hostId, path);
      try {
        const agents = await manager.inspectAll();
        const agent = agents.find((found) => found.hostId === hostId);
        if (path !== null && !agent?.configuredExecutableActive) {
          const name = agent?.displayName ?? hostId;
          const reason = agent?.configuredExecutableError || `${name} could not run from the selected location`;
          throw new Failure(agentFailures[hostId].notRunnable, reason);
        }
        await manager.saveLocations();
        this.#lastLocalIntegrationInspection = agents;
        return agents;
      } catch (error) {
        await manager.setExecutableOverride(hostId, before);
        throw error;
      }
    });
  }

  async getPluginAutoUpdateState(): Promise<PluginAutoUpdateState> {
    return this.#services.autoUpdates.getState();
  }

  async setPluginAutoUpdateEnabled(hostId: IntegrationHostId, enabled: boolean): Promise<PluginAutoUpdateState> {
    const state = await this.#services.autoUpdates.setHostEnabled(hostId, enabled);
    this.#log.info(`plugin auto-update ${hostId}: ${enabled ? 'enabled' : 'disabled'}`);
    return state;
  }

  /** Whoever asks for a check wants to know what is published now. */
  async checkPluginAutoUpdates(hostId?: IntegrationHostId): Promise<AutoUpdateCheckReport> {
    this.#published = undefined;
    return this.#services.autoUpdates.checkNow(hostId);
  }

  async #enrichIntegrationInspection(agents: IntegrationInspection[]): Promise<IntegrationInspection[]> {
    const enriched = agents.map(async (agent) => {
      const [warning] = await Promise.all([this.#hookWarning(agent), this.#addPublishedVersion(agent)]);
      return { ...warning, ...agent };
    });
    return this.#withRuntime(await Promise.all(enriched));
  }

  /**
   * Codex is asked anew after an update of it or the plugin and, while approval is missing, once its settings have changed,
   * for there it notes one.
   */
  async #hookWarning({ hostId, hostVersion, vextalVersion, vextalEnabled }: IntegrationInspection) {
    const program = this.#services.manager.programOf(hostId);
    if (hostId !== 'codex' || !program || !vextalVersion || vextalEnabled === false) return undefined;
    const versions = `${hostVersion} ${vextalVersion}`;
    // Looked at before the question, so that no approval is missed that is given meanwhile.
    const settings = `${await fileStamp(codexSettingsFile())}`;
    if (this.#hooks?.versions !== versions) this.#hooks = { versions, askedAt: 0 };
    const hooks = this.#hooks;
    const ask = async () => {
      const { awaitsHookApproval } = await import('../../../agent/cli/probes/hook-approval.ts');
      hooks.awaitApproval = await awaitsHookApproval(program);
      hooks.settings = settings;
    };
    if (hooks.settings !== settings && (hooks.awaitApproval ?? ageOf(hooks.askedAt) >= HOOKS_SILENCE_MS)) {
      hooks.askedAt = Date.now();
      hooks.answer = ask().catch(() => {});
    }
    await waitAtMost(HOOKS_PATIENCE_MS, hooks.answer);
    return hooks.awaitApproval && { inspectionWarning: hooksUnapproved, sentence: hooksUnapproved };
  }

  async #addPublishedVersion(agent: IntegrationInspection): Promise<void> {
    if (!agent.vextalInstalled || !agent.vextalVersion) return;
    this.#published ??= new PublishedVersions(this.#services.manager);
    const published = await this.#published.of(agent.hostId);
    if (published === undefined) return;
    agent.publishedVersion = published;
    agent.updateAvailable = !versionAtLeast(agent.vextalVersion, published);
  }

  #withRuntime(agents: IntegrationInspection[]): IntegrationInspection[] {
    for (const agent of agents) agent.runtime = this.#pluginRuntime.status(agent.hostId, agent.vextalVersion);
    return agents;
  }
}
