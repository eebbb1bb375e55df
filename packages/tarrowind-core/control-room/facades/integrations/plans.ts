/*
 * Prepares a plan to install, update, repair or uninstall an integration, keeps it under its id
 * for five minutes, and applies or discards it when the answer comes. Creating puts a ready plan
 * into a map; applying and discarding both take it out first, so the earlier of the two owns the
 * plan and the later finds nothing. Installs, updates and repairs go straight to the manager,
 * while removals pass through a queue that also turns automatic updates off. At shutdown the
 * stopping flag must be up before the held plans are discarded, or a late preview could add
 * another.
 */
import type {
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationPlan,
  IntegrationPlanPreview,
} from '@tarrowind/shared/app-records/integrations.ts';
import type { AutoUpdateHostState } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { EngineServices } from '../../lifecycle.ts';

/**
 * Comes to 300,000 ms, and sets both the timer and the expiry time, so that the two agree.
 */
const PLAN_LIFE_MS = 5 * 60_000;

/**
 * Holds method names rather than functions, so that the call goes through the manager and keeps
 * its `this`.
 */
const PREPARERS = {
  install: 'prepareInstallPlan',
  update: 'prepareUpdatePlan',
  repair: 'prepareRepairPlan',
  uninstall: 'prepareUninstallPlan',
} as const;

interface HeldPlan {
  /** The very object that the manager issued; a window only ever sees a copy. */
  plan: IntegrationPlan;
  /** The timer stands still while the computer sleeps. */
  expiresAt: number;
  timer: NodeJS.Timeout;
}

/** Holds each ready plan between its preview and the user's answer. It can be applied once, and only while fresh. */
export class IntegrationPlansFacade {
  readonly #log: Logger;
  readonly #services: EngineServices['integrations'];
  readonly #isStopping: () => boolean;
  /**
   * Keyed by plan id. An entry stands for a plan that is neither applied nor discarded yet.
   */
  readonly #pendingIntegrationPlans = new Map<string, HeldPlan>();
  /**
   * Keeps the steps of one removal (read the state, turn updates off, apply, perhaps restore) from
   * mixing with those of another.
   */
  readonly #removals = new SerialQueue();

  constructor(log: Logger, services: EngineServices['integrations'], isStopping: () => boolean) {
    this.#log = log;
    this.#services = services;
    this.#isStopping = isStopping;
  }

  async createIntegrationPlan(hostId: IntegrationHostId, action: IntegrationAction): Promise<IntegrationPlanPreview> {
    if (this.#isStopping())
      throw new Failure(appFailures.stopping, 'Tarrowind is stopping; no new integration plan can be created.');
    const { manager } = this.#services;
    await this.pruneIntegrationPlans();
    const plan = await manager[PREPARERS[action]](hostId);
    // The stop may have begun during the preparation, and its sweep of the map may be over. A plan
    // held now could be left behind, so it is released here.
    if (this.#isStopping()) {
      await manager.discardPlan(plan);
      throw new Failure(appFailures.stopping, 'Tarrowind stopped while preparing the integration plan.');
    }
    // A plan with another status is still shown, but its id cannot be applied.
    if (plan.status === 'ready') this.#hold(plan);
    return { ...plan, planId: plan.id };
  }

  async applyIntegrationPlan(planId: string): Promise<IntegrationApplyResult> {
    await this.pruneIntegrationPlans();
    if (this.#isStopping())
      throw new Failure(appFailures.stopping, 'Tarrowind is stopping; integration plans cannot be applied.');
    // Nothing is awaited between finding the plan and deleting it, so a second request with the
    // same id gets nothing.
    const plan = this.#take(planId);
    if (!plan)
      throw new Failure(appFailures.previewExpired, 'Integration plan is missing or expired; preview it again.');
    const { hostId, action } = plan;
    // The plan has left the map by now: it can wait in the queue past its five minutes without
    // expiring.
    if (action === 'uninstall') return this.#removals.run(() => this.#remove(plan));
    const { manager, autoUpdates } = this.#services;
    const result = this.#logged(await manager.applyPlan(plan));
    if (result.ok && action === 'update') {
      // The update itself is done, so a failure to record it is logged and the result stays ok.
      await autoUpdates.recordManualUpdateSuccess(hostId).catch((error) => {
        this.#log.warn(`plugin auto-update ${hostId}: could not persist manual success: ${errorMessage(error)}`);
      });
    }
    return result;
  }

  /** Automatic updates are off from before the removal, and as they were again if nothing comes of it. */
  async #remove(plan: IntegrationPlan): Promise<IntegrationApplyResult> {
    const { id: planId, hostId, action } = plan;
    const { manager, autoUpdates } = this.#services;
    let updatesBefore: AutoUpdateHostState;
    try {
      // Read before the updates are turned off, because the undo below needs the earlier state.
      updatesBefore = (await autoUpdates.getState()).hosts[hostId];
      await autoUpdates.prepareHostRemoval(hostId);
      this.#log.info(`plugin auto-update ${hostId}: disabled for removal`);
    } catch (failure) {
      // Nobody else can release the plan once it is out of the map. An error here is swallowed so
      // that the first failure is the one reported.
      await manager.discardPlan(plan).catch(() => {});
      const error = `Vextal was not removed because Tarrowind could not safely turn off automatic updates first: ${errorMessage(failure)}`;
      const sentence = sentenceOf(failure) ?? pluginFailures.updatesStayOn;
      return this.#logged({ planId, hostId, action, ok: false, status: 'failed', stepResults: [], error, sentence });
    }
    // Stays false when applying throws as well as when it reports failure, so both ways lead to
    // the undo.
    let isRemoved = false;
    try {
      const result = this.#logged(await manager.applyPlan(plan));
      isRemoved = result.ok;
      return result;
    } finally {
      if (!isRemoved) {
        // Without this catch, an error inside `finally` would replace the result or the error of
        // the removal itself.
        await autoUpdates.undoHostRemoval(hostId, updatesBefore).catch((error) => {
          this.#log.warn(`plugin auto-update ${hostId}: not restored after a failed removal: ${errorMessage(error)}`);
        });
      }
    }
  }

  /** Releases what was staged for the plan. An id that is not held is ignored. */
  async discardIntegrationPlan(planId: string): Promise<void> {
    const plan = this.#take(planId);
    if (plan) await this.#services.manager.discardPlan(plan);
  }

  async pruneIntegrationPlans(): Promise<void> {
    // Catches plans whose timer is late. A plan expires at the exact millisecond: one held at 0 is
    // gone at 300,000.
    const expired = [...this.#pendingIntegrationPlans].filter(([, { expiresAt }]) => expiresAt <= Date.now());
    await Promise.all(expired.map(([planId]) => this.discardIntegrationPlan(planId)));
  }

  /** For the engine's stop, once the manager applies no more. */
  async discardAll(): Promise<void> {
    await Promise.all([...this.#pendingIntegrationPlans.keys()].map((planId) => this.discardIntegrationPlan(planId)));
    // One that came to nothing may still have to give the automatic updates back.
    await this.#removals.settled();
  }

  #hold(plan: IntegrationPlan): void {
    // Nobody awaits what a timer starts, so a failure must be caught here or it becomes an
    // unhandled rejection.
    const expire = () =>
      this.discardIntegrationPlan(plan.id).catch((error) => {
        this.#log.debug(`expired integration plan not released: ${errorMessage(error)}`);
      });
    // `unref` lets the process exit while a plan still waits.
    const timer = setTimeout(expire, PLAN_LIFE_MS).unref();
    this.#pendingIntegrationPlans.set(plan.id, { plan, expiresAt: Date.now() + PLAN_LIFE_MS, timer });
  }

  /**
   * Ends the hold whatever follows. An unknown id passes through and gives undefined, as clearing
   * a missing timer does nothing.
   */
  #take(planId: string): IntegrationPlan | undefined {
    const held = this.#pendingIntegrationPlans.get(planId);
    this.#pendingIntegrationPlans.delete(planId);
    clearTimeout(held?.timer);
    return held?.plan;
  }

  #logged(result: IntegrationApplyResult): IntegrationApplyResult {
    const line = `integration ${result.action} ${result.hostId}: ${result.status}`;
    // The error of the whole result comes first, then the output of the first step that failed.
    const detail = result.error || result.stepResults.find((step) => !step.success)?.stderr;
    if (result.ok) this.#log.info(line);
    else this.#log.warn(detail ? `${line} — ${redactForLog(detail)}` : line);
    return result;
  }
}
