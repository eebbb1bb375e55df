import type { ReadingMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type { Ground } from './access/ground.ts';
import type { AgentActivity } from './run/live-runs.ts';
import type { WorkflowSlots } from './tasks/slots.ts';

interface ImageWork {
  abortActive(): void;
  stop(): Promise<void>;
}

/** What the engine tells the service: the user signed out, turned Private mode on, or quits. */
export class Lifecycle {
  readonly #ground: Ground;
  readonly #workflowSlots: WorkflowSlots;
  readonly #recent: ReadingMemo;
  readonly #images: ImageWork;

  constructor(ground: Ground, workflowSlots: WorkflowSlots, recent: ReadingMemo, images: ImageWork) {
    this.#ground = ground;
    this.#workflowSlots = workflowSlots;
    this.#recent = recent;
    this.#images = images;
  }

  activitySummary(): AgentActivity {
    return this.#ground.runs.activitySummary();
  }

  /** The service goes on, for whoever signs in next. */
  invalidateLocalSession(): void {
    this.#recent.forget();
    this.#images.abortActive();
    // The runs first: a slot's end aborts its run too, but without saying why.
    this.#ground.runs.abortForSignOut();
    this.#workflowSlots.releaseAll();
  }

  suspendForPrivateMode(accountId: string): void {
    this.#recent.forget();
    this.#ground.runs.suspendForPrivateMode(accountId);
  }

  suspendForLoginPrivateMode(loginAccountId: string): void {
    this.#recent.forget();
    this.#ground.runs.suspendForLoginPrivateMode(loginAccountId);
  }

  /** Resolves when every execution has settled. */
  async stop(): Promise<void> {
    const { queue, runs } = this.#ground;
    const idle = queue.stop();
    const images = this.#images.stop().catch(() => {});
    // Now already, since an admission may wait long for the service; and again for the run that it may still start.
    void runs.abortAll();
    await idle;
    this.#workflowSlots.releaseAll();
    await Promise.all([runs.abortAll(), images]);
  }
}
