import type {
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationLocations,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { codingAgentIds, codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import { isKeyOf } from '@tarrowind/shared/json.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { HostDrivers } from './drivers.ts';
import { telling } from './failures.ts';
import { attentionForPlan } from './hosts/attention-path.ts';
import { type AgentProgram, IntegrationSession, type IntegrationSessionOptions } from './hosts/integration-session.ts';
import { samePath } from './hosts/program-paths.ts';
import {
  defaultIntegrationLocationsPath,
  readIntegrationLocations,
  writeIntegrationLocations,
} from './hosts/saved-locations.ts';
import type { PreparedPlan } from './plans/prepared-plan.ts';
import { applyResultOf } from './plans/run-steps.ts';
import type { MarketplaceHostId } from './releases/release-folders.ts';
import { type IdeArtifactPreparer, ReleaseSource } from './releases/release-source.ts';

export interface IntegrationManagerOptions extends IntegrationSessionOptions {
  /** The file of saved locations. It is read at the first use, unless `executableOverrides` stands in for it. */
  locationsPath?: string | undefined;
  managedCatalogBase?: string | undefined;
  /** Stands in for the download of Cursor's and Antigravity's plugins. */
  ideArtifactPreparer?: IdeArtifactPreparer;
}

/**
 * The one thing that changes anything in the coding agents. It does one thing at a time, in the order asked. Every change
 * is first a plan to preview, and only a plan that was issued here is applied, once. What an agent needs is its driver's
 * to know.
 *
 * @example
 * const plan = await manager.prepareInstallPlan('codex');
 * if (await userAgrees(plan)) await manager.applyPlan(plan);
 * else await manager.discardPlan(plan);
 */
export class IntegrationManager {
  readonly #session: IntegrationSession;
  readonly #releases: ReleaseSource;
  readonly #locationsPath: string;
  readonly #readsLocations: boolean;
  readonly #queue = new SerialQueue();
  /** A plan counts by its identity, so that no copy of one, and nothing that a window made up, can be applied. */
  readonly #issuedPlans = new WeakMap<IntegrationPlan, PreparedPlan | undefined>();
  #drivers: HostDrivers | undefined;
  /** The session has none while the next inspection looks for them. */
  #programs: ReadonlyMap<IntegrationHostId, AgentProgram> = new Map();
  #stopping = false;

  constructor(options: IntegrationManagerOptions = {}) {
    const session = new IntegrationSession(options);
    this.#session = session;
    this.#releases = new ReleaseSource(
      options.managedCatalogBase,
      session.includedRuntime && session.platform,
      options.ideArtifactPreparer,
    );
    this.#locationsPath = options.locationsPath ?? defaultIntegrationLocationsPath(session.home);
    this.#readsLocations = options.executableOverrides === undefined;
  }

  /**
   * One record for each agent, always in the same order. They are the caller's to change. `quietly`, an agent's program
   * is started only if its last answer may no longer hold.
   */
  inspectAll({ quietly = false } = {}): Promise<IntegrationInspection[]> {
    return this.#enqueueApply(async (drivers) => {
      const inspectEach = async () => {
        const inspections = codingAgentIds.map((hostId) => drivers[hostId].inspect());
        // Even if one fails, the queue must not go on while another is still at work in an agent's folders.
        await Promise.allSettled(inspections);
        return Promise.all(inspections);
      };
      const found = await (quietly ? this.#session.knownAnswers.willDoFor(inspectEach) : inspectEach());
      this.#programs = new Map(this.#session.programs);
      return found.map((inspection) => this.#withExecutablePreference(inspection));
    });
  }

  /** How the last inspection started the agent, if it is there. Waits for nothing. */
  programOf(hostId: IntegrationHostId): AgentProgram | undefined {
    return this.#programs.get(hostId);
  }

  /** A refusal is a blocked plan. A ready one must end in `applyPlan` or `discardPlan`, given that very object. */
  prepareInstallPlan(hostId: IntegrationHostId): Promise<IntegrationPlan> {
    return this.#preparePlan(hostId, 'install');
  }

  prepareUpdatePlan(hostId: IntegrationHostId): Promise<IntegrationPlan> {
    return this.#preparePlan(hostId, 'update');
  }

  /** An update that nobody previews: it is blocked where it would install or migrate. */
  prepareMaintenanceUpdatePlan(hostId: IntegrationHostId): Promise<IntegrationPlan> {
    return this.#preparePlan(hostId, 'update', true);
  }

  prepareRepairPlan(hostId: IntegrationHostId): Promise<IntegrationPlan> {
    return this.#preparePlan(hostId, 'repair');
  }

  prepareUninstallPlan(hostId: IntegrationHostId): Promise<IntegrationPlan> {
    return this.#preparePlan(hostId, 'uninstall');
  }

  /** Once for a plan. Fails when it may not begin; a step that fails is a result. */
  async applyPlan(plan: IntegrationPlan): Promise<IntegrationApplyResult> {
    if (this.#stopping) {
      await this.discardPlan(plan);
      throw new Failure(UNEXPLAINED, 'IntegrationManager is stopping; no new plans can be applied');
    }
    // The plan is spent from this moment, not from when its turn comes.
    const prepared = this.#issuedPlans.get(plan);
    if (!this.#issuedPlans.delete(plan))
      throw new Failure(UNEXPLAINED, 'Integration plan was not created by this IntegrationManager');
    return this.#enqueueApply(async () => {
      if (!prepared)
        return applyResultOf(
          plan,
          [],
          new Failure(plan.sentence ?? UNEXPLAINED, plan.blockedReason ?? 'Integration plan is blocked'),
        );
      try {
        if (!prepared.matchesAllowlist(plan)) {
          const reason = 'Integration plan no longer matches the native command allowlist';
          throw new Failure(agentFailures[plan.hostId].changed, reason);
        }
        return await prepared.apply(plan).catch(telling(agentFailures[plan.hostId].changed));
      } finally {
        await prepared.discard().catch(() => {});
      }
    });
  }

  /** Waits for nothing else, and works after `stop`. */
  async discardPlan(plan: IntegrationPlan): Promise<void> {
    const prepared = this.#issuedPlans.get(plan);
    this.#issuedPlans.delete(plan);
    await prepared?.discard();
  }

  getExecutableOverrides(): Promise<IntegrationLocations> {
    return this.#enqueueApply(() => this.#overrides());
  }

  /** Null forgets the choice. Nothing is saved. */
  setExecutableOverride(hostId: IntegrationHostId, path: string | null): Promise<void> {
    return this.#enqueueApply(() => {
      if (!isKeyOf(codingAgentNames, hostId)) throw new Failure(UNEXPLAINED, 'Unknown integration host');
      if (path === null) this.#session.executableOverrides.delete(hostId);
      else if (isAbsoluteAnywhere(path)) this.#session.executableOverrides.set(hostId, path);
      else throw new Failure(UNEXPLAINED, 'Agent location must be an absolute local path');
      this.#session.forgetProgram(hostId);
    });
  }

  /** Writes the choices to their file, from which the next start reads them. */
  saveLocations(): Promise<void> {
    return this.#enqueueApply(() => writeIntegrationLocations(this.#overrides(), this.#locationsPath));
  }

  /** Like the catalog, asked of the service each time. */
  publishedNativeVersion(hostId: MarketplaceHostId): Promise<string> {
    return this.#releases.marketplaceVersion(hostId);
  }

  publishedIntegrationCatalog(): Promise<{ artifacts: readonly { host: string; version: string; sha256: string }[] }> {
    return this.#releases.integrationCatalog();
  }

  /** Refuses to apply any more plans, and waits until no inspection or plan is under way. */
  stop(): Promise<void> {
    this.#stopping = true;
    return this.#queue.settled();
  }

  #preparePlan(hostId: IntegrationHostId, action: IntegrationAction, maintenance = false): Promise<IntegrationPlan> {
    return this.#enqueueApply(async (drivers) => {
      const { plan: issued, prepared, refusal } = await drivers[hostId].prepare(action, maintenance);
      const attention = refusal && (await attentionForPlan(issued, refusal, this.#session.home));
      const plan = Object.freeze({ ...issued, ...attention });
      this.#issuedPlans.set(plan, prepared);
      // The windows show a fixed text in place of a reason that they don't know.
      if (plan.blockedReason) {
        this.#session.log?.info(`integration ${action} ${hostId}: blocked — ${redactForLog(plan.blockedReason)}`);
      }
      return plan;
    });
  }

  /** `work` must call no public operation of the manager, which would wait for it in turn. */
  #enqueueApply<T>(work: (drivers: HostDrivers) => T | Promise<T>): Promise<T> {
    const run = async () => {
      this.#drivers ??= await this.#load();
      return work(this.#drivers);
    };
    // A window would judge a failure without a sentence by its words, and these name folders.
    return this.#queue.run(() => run().catch(telling(UNEXPLAINED)));
  }

  async #load(): Promise<HostDrivers> {
    const session = this.#session;
    if (this.#readsLocations) session.adoptLocations(await readIntegrationLocations(this.#locationsPath, session.log));
    const { createDrivers } = await import('./drivers.ts');
    return createDrivers(session, this.#releases);
  }

  #overrides(): IntegrationLocations {
    return Object.freeze(Object.fromEntries(this.#session.executableOverrides));
  }

  #withExecutablePreference(inspection: IntegrationInspection): IntegrationInspection {
    const { executableOverrides, executableOverrideFailures, platform } = this.#session;
    const saved = executableOverrides.get(inspection.hostId);
    if (!saved) return inspection;
    const failure = executableOverrideFailures.get(inspection.hostId);
    const isSaved = (path: string | undefined) => path !== undefined && samePath(path, saved, platform);
    return {
      ...inspection,
      configuredExecutable: saved,
      // The record of an agent that was not found names the first place that was tried.
      configuredExecutableActive:
        (inspection.detected && isSaved(inspection.executable)) || isSaved(inspection.applicationPath),
      ...(failure && { configuredExecutableError: failure }),
    };
  }
}
