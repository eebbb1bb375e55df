/*
 * Takes the agents' plugins out in two steps, with the user's answer in between. Preparing
 * inspects the agents, collects an uninstall plan for each one that has the plugin and, if nothing
 * blocks, stores the set under a new id. Applying takes the set out of the map and runs its plans
 * in order; the approved app must be read before that, since the id is unknown afterwards. Plans
 * that will not run are handed back when a preparation is blocked or fails, or a removal stops
 * early. No timer runs: expired sets are dropped at the next preparation or application.
 */
import { randomUUID } from 'node:crypto';
import type { Engine } from '@tarrowind/core/control-room/engine.ts';
import type {
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { programWords } from '@tarrowind/shared/failures/program-words.ts';
import { removalFailures } from '@tarrowind/shared/failures/removal.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type {
  IntegrationRemoval,
  UninstallMode,
  UninstallPlanPreview,
  UninstallResult,
} from '../../windows/bridge/records/removal.ts';
import type { ReadyCheck } from './inspect-app-removal.ts';
import { blockedByInspection, plannedEntry, previewOf } from './previews.ts';

/** As long as the engine holds the plans of the single agents. */
const PLAN_LIFE_MS = 5 * 60_000;

/**
 * The few engine calls that the planner needs, so that a test can supply them without an engine.
 */
export interface IntegrationRemovals {
  inspectIntegrations(): Promise<IntegrationInspection[]>;
  prepareIntegrationRemoval(hostId: IntegrationHostId): Promise<IntegrationPlan>;
  applyIntegrationRemoval(planId: string): Promise<IntegrationApplyResult>;
  discardIntegrationRemoval(planId: string): Promise<void>;
}

/**
 * `expiresAt` is in milliseconds here, while the preview carries it as an ISO string. `plans` is
 * in the order of removal, and the names are kept for the messages of a removal that stops.
 */
interface PendingRemoval {
  mode: UninstallMode;
  app: ReadyCheck;
  expiresAt: number;
  plans: { id: string; displayName: string }[];
}

/**
 * Fixes the action to 'uninstall'. The planner still checks the action of each plan that comes
 * back.
 */
export function removalsOf({ integrations, plans }: Engine): IntegrationRemovals {
  return {
    inspectIntegrations: () => integrations.inspectIntegrationsLocal(),
    prepareIntegrationRemoval: (hostId) => plans.createIntegrationPlan(hostId, 'uninstall'),
    applyIntegrationRemoval: (planId) => plans.applyIntegrationPlan(planId),
    discardIntegrationRemoval: (planId) => plans.discardIntegrationPlan(planId),
  };
}

/** Holds each ready removal between its preview and the user's answer, and then takes the plugins out, once. */
export class UninstallPlanner {
  readonly #removals: IntegrationRemovals;
  readonly #pending = new Map<string, PendingRemoval>();

  constructor(removals: IntegrationRemovals) {
    this.#removals = removals;
  }

  async prepare(mode: UninstallMode, app: ReadyCheck): Promise<UninstallPlanPreview> {
    await this.#dropExpired();
    const planId = randomUUID();
    // The clock starts before the first plan is requested, so the preview cannot outlast plans
    // that the engine holds for the same time.
    const pending: PendingRemoval = { mode, app, expiresAt: Date.now() + PLAN_LIFE_MS, plans: [] };
    try {
      // Without integrations to remove, the agents are not even inspected, so a broken one cannot
      // block the removal of the app.
      const entries = mode === 'tarrowind-only' ? [] : await this.#planIntegrations(pending.plans);
      const preview = previewOf({ planId, mode, app, expiresAt: new Date(pending.expiresAt).toISOString() }, entries);
      if (preview.status === 'ready') this.#pending.set(planId, pending);
      return preview;
    } finally {
      // Presence in the map marks success. A blocked preview and a thrown error both arrive here
      // without it, and the plans gathered so far are released.
      if (!this.#pending.has(planId)) await this.#release(pending.plans);
    }
  }

  /** The installation as it was when the preview was made. */
  approvedApp(planId: string): ReadyCheck {
    // Leaves the removal in place, so it can be asked before apply, but not after.
    return this.#requireFresh(planId).app;
  }

  /** Stops at the first agent that keeps its plugin; those before it stay removed. */
  async apply(planId: string): Promise<UninstallResult> {
    await this.#dropExpired();
    const { mode, plans } = this.#requireFresh(planId);
    // Nothing is awaited between the lookup and this line, so of two overlapping calls with one id
    // only the first gets the plans.
    this.#pending.delete(planId);
    const integrationResults: IntegrationApplyResult[] = [];
    const about = { planId, mode, integrationResults };

    for (const [index, { id, displayName }] of plans.entries()) {
      const stop = async (status: 'blocked' | 'failed', error: string) => {
        // The current plan has already gone to the engine, so only the later ones are released: if
        // the second of three fails, index is 1 and `slice(2)` leaves the third.
        await this.#release(plans.slice(index + 1));
        return { ...about, ok: false, status, error };
      };
      try {
        const result = await this.#removals.applyIntegrationRemoval(id);
        // Recorded before `ok` is tested, so a refusing agent's result is the last in the list. An
        // agent whose call throws has no result there.
        integrationResults.push(result);
        if (result.ok) continue;
        return stop(result.status === 'blocked' ? 'blocked' : 'failed', refusal(displayName, result));
      } catch (error) {
        const reason = reasonOf(sentenceOf(error), errorMessage(error));
        return stop('failed', `${displayName} could not be removed: ${reason}`);
      }
    }
    return { ...about, ok: true, status: 'ready-for-app-removal' };
  }

  /** An id that is not held is ignored. */
  async discard(planId: string): Promise<void> {
    const plans = this.#pending.get(planId)?.plans ?? [];
    // Removed before the await below, so overlapping calls do not release the same plans twice.
    this.#pending.delete(planId);
    await this.#release(plans);
  }

  async stop(): Promise<void> {
    // Works on a copy of the keys, because each discard deletes from the map.
    await Promise.all([...this.#pending.keys()].map((planId) => this.discard(planId)));
  }

  /** Adds each plan to `plans` as it comes, so that the caller can release them whatever happens. */
  async #planIntegrations(plans: PendingRemoval['plans']): Promise<IntegrationRemoval[]> {
    const found = await this.#removals.inspectIntegrations();
    // Puts the agents into the order of codingAgentIds, whatever order the inspection gave. A host
    // that is not in that list drops out.
    const agents = codingAgentIds.flatMap((hostId) => found.filter((agent) => agent.hostId === hostId));
    const entries = blockedByInspection(agents);
    // No plan has been requested yet at this point, so there is nothing to release.
    if (entries.length > 0) return entries;

    for (const agent of agents.filter(({ vextalInstalled }) => vextalInstalled)) {
      const plan = await this.#removals.prepareIntegrationRemoval(agent.hostId);
      // Must come before the check of the action, or an unexpected plan would be thrown out
      // without being released.
      plans.push({ id: plan.id, displayName: agent.displayName });
      if (plan.action !== 'uninstall') {
        throw new Failure(UNEXPLAINED, `Tarrowind prepared an unexpected ${plan.action} plan for ${agent.hostId}.`);
      }
      entries.push(plannedEntry(agent, plan));
      // One plan that is not ready blocks the whole preview, so no more are requested. The blocked
      // entry is thus the last.
      if (plan.status !== 'ready') break;
    }
    return entries;
  }

  /**
   * Checks the time itself because approvedApp does not drop expired removals first. At exactly
   * `expiresAt` a removal is over, in line with the `<=` in #dropExpired.
   */
  #requireFresh(planId: string): PendingRemoval {
    const pending = this.#pending.get(planId);
    if (pending && pending.expiresAt > Date.now()) return pending;
    throw new Failure(removalFailures.previewExpired);
  }

  async #dropExpired(): Promise<void> {
    const expired = [...this.#pending].filter(([, { expiresAt }]) => expiresAt <= Date.now());
    await Promise.all(expired.map(([planId]) => this.discard(planId)));
  }

  /** A plan that cannot be released must neither hide why a removal stopped nor hold up the shutdown. */
  async #release(plans: PendingRemoval['plans']): Promise<void> {
    await Promise.allSettled(plans.map(({ id }) => this.#removals.discardIntegrationRemoval(id)));
  }
}

/** The dialog shows this sentence alone, and an agent's own failure need not say whose it is. */
function refusal(displayName: string, { sentence, error }: IntegrationApplyResult): string {
  const reason = reasonOf(sentence, error);
  if (!reason) return `${displayName} could not be removed.`;
  // With the name codex, "Close codex first." stays as it is and "Exit 1." becomes "codex could
  // not be removed: Exit 1."
  return reason.includes(displayName) ? reason : `${displayName} could not be removed: ${reason}`;
}

/** Shown as it comes, so it names no folder. */
function reasonOf(sentence: Sentence | undefined, message = ''): string {
  // A specific sentence wins over the raw message. UNEXPLAINED tells the user nothing, so there
  // the message is used after programWords has cut it down: "no '/srv/network lock'" ends up as
  // "no …".
  return !sentence || sentence === UNEXPLAINED ? programWords(message) : sentence;
}
