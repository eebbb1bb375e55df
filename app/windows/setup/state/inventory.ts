/*
 * Keeps the result of the last agent inspection in one signal and joins it with the deferred hosts
 * of the saved progress each time the agents are asked for. A caller that wants everything at once
 * uses `refresh`. One that may have to drop a late answer, as the refresh on focus does, calls
 * `read` first, which stores nothing, and then `take` or `markNotReady`.
 */
import { signal } from '@preact/signals';
import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import type { SetupBridge } from '../../bridge/contracts.ts';
import { type Agent, isUnresolved } from './agent-status.ts';
import type { SavedProgress } from './saved-progress.ts';

/** The coding agents as they were last inspected. */
export class Inventory {
  readonly #last = signal<{ inspected: IntegrationInspection[]; ready: boolean }>({ inspected: [], ready: false });
  readonly #bridge: SetupBridge;
  readonly #progress: SavedProgress;

  constructor(bridge: SetupBridge, progress: SavedProgress) {
    this.#bridge = bridge;
    this.#progress = progress;
  }

  get agents(): Agent[] {
    const deferredHosts = this.#progress.state.value?.deferredHosts ?? [];
    // Built anew on each access, so a host that was just deferred shows as such without another
    // inspection.
    return this.#last.value.inspected.map((agent) => ({ ...agent, deferred: deferredHosts.includes(agent.hostId) }));
  }

  get unresolved(): Agent[] {
    return this.agents.filter(isUnresolved);
  }

  /** The last inspection succeeded. */
  get ready(): boolean {
    return this.#last.value.ready;
  }

  /** The list stays as it is until the outcome is known. */
  async refresh(): Promise<void> {
    try {
      this.take(await this.read());
    } catch (failure) {
      // The agents stay listed, but runtime evidence from before the failure is dropped.
      this.#last.value = { inspected: this.#last.value.inspected.map(withoutRuntime), ready: false };
      throw failure;
    }
  }

  async read(): Promise<IntegrationInspection[]> {
    const agents = await this.#bridge.getIntegrations();
    if (!Array.isArray(agents)) throw new Failure(setupFailures.agentsUnreadable);
    // Evidence is an extra: if this call fails, the agents are still returned, only without a
    // runtime.
    const evidence = await this.#bridge.getIntegrationRuntime().catch(() => []);
    return agents.map(withoutRuntime).map((agent) => {
      // Evidence must match the installed version too: what was seen of 1.4.1 says nothing about
      // an agent that now has 1.4.2.
      const own = evidence.find((seen) => seen.hostId === agent.hostId && seen.vextalVersion === agent.vextalVersion);
      return own ? { ...agent, runtime: own.runtime } : agent;
    });
  }

  take(inspected: IntegrationInspection[]): void {
    this.#last.value = { inspected, ready: true };
  }

  markNotReady(): void {
    this.#last.value = { ...this.#last.value, ready: false };
  }

  async chooseProgram(host: IntegrationHostId): Promise<void> {
    await this.#bridge.chooseIntegrationLocation(host);
    await this.refresh();
  }

  async openDownloadPage(host: IntegrationHostId): Promise<void> {
    await this.#bridge.openAgentInstall(host);
  }

  async deferUnresolved(): Promise<void> {
    // The list is computed once, before the first deferral, so hosts that become deferred on the
    // way do not shift the loop.
    for (const { hostId } of this.unresolved) await this.#progress.send({ action: 'defer-host', host: hostId });
  }
}

function withoutRuntime({ runtime, ...agent }: IntegrationInspection): IntegrationInspection {
  return agent;
}
