import { signal } from '@preact/signals';
import type { SetupBridge } from '../../bridge/contracts.ts';
import type { AccountStatus } from '../../bridge/records/account.ts';
import { action } from '../../kit/action.ts';
import { errorPlace } from '../../kit/error-place.ts';
import { Scope } from '../../kit/scope.ts';
import { Installer } from './installer.ts';
import { Inventory } from './inventory.ts';
import { ProjectLink } from './project-link.ts';
import { SavedProgress } from './saved-progress.ts';

/** All that the setup window shows and does. Whatever the user asks of it or of its parts goes through `run`. */
export class Setup {
  readonly progress: SavedProgress;
  readonly inventory: Inventory;
  readonly installer: Installer;
  readonly projectLink: ProjectLink;
  readonly account = signal<AccountStatus>();
  readonly loading = signal(true);
  readonly errors = errorPlace();
  readonly #bridge: SetupBridge;
  readonly #interactions = new Scope();
  #refreshingOnFocus = false;

  readonly #action = action(
    (work: () => unknown) => {
      this.#interactions.end();
      return work();
    },
    { show: (failure) => this.#showError(failure), clear: this.errors.clear },
  );
  /** Runs one action at a time, and ignores any that is asked for meanwhile. */
  readonly run = this.#action.run;
  readonly busy = this.#action.busy;

  constructor(bridge: SetupBridge) {
    this.#bridge = bridge;
    this.progress = new SavedProgress(bridge);
    this.inventory = new Inventory(bridge, this.progress);
    this.installer = new Installer(bridge, this.progress, this.inventory);
    this.projectLink = new ProjectLink(bridge, this.progress);
  }

  /** The window is shown at once: it does not wait for the agents to be inspected. */
  async start(): Promise<void> {
    await Promise.all([
      this.run(() => this.initialize()),
      this.#bridge.ready().catch((failure) => this.#showError(failure)),
    ]);
  }

  async initialize(): Promise<void> {
    this.loading.value = true;
    try {
      const [saved, account] = await Promise.all([this.#bridge.getSetupProgress(), this.#bridge.getAccountStatus()]);
      this.progress.state.value = saved;
      this.account.value = account;
      if (saved.step === 'welcome') await this.progress.send({ action: 'start' });
      if (saved.step === 'complete' && saved.projectDeferred) await this.progress.send({ action: 'back-projects' });
      await this.inventory.refresh();
    } finally {
      this.loading.value = false;
    }
  }

  backToSignIn(): Promise<void> {
    return this.#bridge.reviewAccount();
  }

  /** The shell may answer with an earlier step, when an agent or the linked folder no longer holds. */
  async recheck(): Promise<void> {
    await this.inventory.refresh();
    await this.progress.reload();
  }

  async finish(): Promise<void> {
    if (this.progress.state.value?.step !== 'complete') await this.progress.send({ action: 'complete' });
    await this.#bridge.finishSetup();
  }

  /** The user may be back from installing or starting an agent. */
  async refreshOnFocus(): Promise<void> {
    if (this.busy.value || !this.progress.state.value) return;
    const attempt = this.installer.attempt.value;
    if (attempt?.awaitingRuntime) return this.run(() => this.installer.prepare(attempt));
    if (attempt || this.projectLink.mode.value || this.#refreshingOnFocus) return;
    this.#refreshingOnFocus = true;
    await this.#refreshQuietly();
    this.#refreshingOnFocus = false;
  }

  /** Disables nothing, and yields to whatever the user does meanwhile. */
  async #refreshQuietly(): Promise<void> {
    const isCurrent = this.#interactions.next();
    try {
      const [agents, saved] = await Promise.all([this.inventory.read(), this.#bridge.getSetupProgress()]);
      if (!isCurrent()) return;
      this.inventory.take(agents);
      this.progress.state.value = saved;
    } catch (failure) {
      if (!isCurrent()) return;
      this.inventory.markNotReady();
      this.#showError(failure);
    }
  }

  #showError(failure: unknown): void {
    const hostId = this.installer.attempt.value?.hostId;
    this.errors.show(failure, { hostId, fallback: 'Setup couldn’t finish this step. Try again.' });
  }
}
