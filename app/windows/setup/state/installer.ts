import { signal } from '@preact/signals';
import type { IntegrationHostId, IntegrationPlanPreview } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { SetupBridge } from '../../bridge/contracts.ts';
import { TarrowindCopy } from '../../copy/tarrowind-copy.ts';
import { activationGuidance, hasWorkingPlugin } from './agent-status.ts';
import type { Inventory } from './inventory.ts';
import type { SavedProgress } from './saved-progress.ts';

export interface PlanRequest {
  hostId: IntegrationHostId;
  action: 'install' | 'repair';
}

export interface InstallAttempt extends PlanRequest {
  phase: 'preparing' | 'reviewing' | 'installing';
  /** Missing in review when it could not be prepared, or has been spent. */
  plan?: IntegrationPlanPreview;
  /** How far the spent plan got. */
  outcome?: string;
  /** The runtime was just repaired: prepare once more when the window next gains the focus. */
  awaitingRuntime?: true;
}

const UNFINISHED = 'Installation did not finish. Try again or set up this agent later.';
const UNCONFIRMED = 'Installation ran, but we could not confirm it. Recheck before continuing.';

/** Connects one agent at a time: prepares a plan, lets the user review it, and applies it once. */
export class Installer {
  readonly attempt = signal<InstallAttempt>();
  readonly #activation = new Map<IntegrationHostId, string>();
  readonly #bridge: SetupBridge;
  readonly #progress: SavedProgress;
  readonly #inventory: Inventory;

  constructor(bridge: SetupBridge, progress: SavedProgress, inventory: Inventory) {
    this.#bridge = bridge;
    this.#progress = progress;
    this.#inventory = inventory;
  }

  /** What the user has yet to do in an agent whose plugin is installed. */
  activationOf(host: IntegrationHostId): string {
    return this.#activation.get(host) ?? activationGuidance(host);
  }

  async prepare({ hostId, action }: PlanRequest): Promise<void> {
    try {
      await this.#replaceAttempt({ hostId, action, phase: 'preparing' });
      const plan = await this.#bridge.planIntegration(hostId, action);
      this.attempt.value = { hostId, action, phase: 'reviewing', plan };
    } catch (failure) {
      this.attempt.value = { hostId, action, phase: 'reviewing' };
      throw failure;
    }
  }

  async repairAndRetry(request: PlanRequest): Promise<void> {
    const runtime = await this.#bridge.repairRuntime();
    if (runtime.state !== 'ready') throw new Failure(runtime.message);
    await this.prepare(request);
    this.attempt.value &&= { ...this.attempt.value, awaitingRuntime: true };
  }

  async install(): Promise<void> {
    const attempt = this.attempt.value;
    if (attempt?.plan?.status !== 'ready') return;
    const { hostId, action, plan } = attempt;
    // The plan is forgotten before it is sent, so that not even a failure lets it be applied twice.
    this.attempt.value = { hostId, action, phase: 'installing' };
    let outcome = UNFINISHED;
    try {
      await this.#apply({ ...plan, hostId, action });
      outcome = UNCONFIRMED;
      await this.#confirm(hostId);
      this.attempt.value = undefined;
    } catch (failure) {
      this.attempt.value = { hostId, action, phase: 'reviewing', outcome };
      throw failure;
    }
  }

  close(): Promise<void> {
    return this.#replaceAttempt(undefined);
  }

  async #replaceAttempt(next: InstallAttempt | undefined): Promise<void> {
    const planId = this.attempt.value?.plan?.planId;
    this.attempt.value = next;
    if (planId) await this.#bridge.discardIntegration(planId);
  }

  async #apply(plan: IntegrationPlanPreview): Promise<void> {
    const result = await this.#bridge.applyIntegration(plan.planId);
    if (!result.ok) throw new Error(result.sentence);
    this.#activation.set(
      plan.hostId,
      TarrowindCopy.activation(plan) || 'Start a new task in this agent. It may ask you to trust or enable Vextal.',
    );
  }

  async #confirm(host: IntegrationHostId): Promise<void> {
    await this.#inventory.refresh();
    if (!this.#inventory.agents.some((agent) => agent.hostId === host && hasWorkingPlugin(agent))) {
      throw new Error(UNCONFIRMED);
    }
    await this.#progress.send({ action: 'include-host', host });
  }
}
