/*
 * Holds the newest accepted page observation in memory and lets readers wait for one. `receive`
 * ignores what does not match the scope or is out of time, keeps the rest by time of observation
 * and wakes the readers. `read` loops over check and sleep until a fresh page is kept, 25 seconds
 * have passed or a signal aborts.
 */
import { ToolRefusal } from '../../agent/run-loop/tool.ts';
import type { RelayMessage } from '../../devices/sealed/envelope.ts';
import { sameDeviceIdentity } from '../../devices/sealed/identity.ts';
import { isWorkflowPageUrl, WorkflowPageSnapshot } from '../../engine/api/records/workflow-pages.ts';
import { WakeUps } from '../wake-ups.ts';
import { assertReady, type StageScope } from './scope.ts';

const FRESH_MS = 60_000;
const CLOCK_LEAD_MS = 5000;
const WAIT_MS = 25_000;
const SCOPE_IDS = ['accountId', 'projectId', 'runId', 'handoffId', 'stepId'] as const;

/** The newest sight of the project's Work page in the reviewer's browser. It is never stored. */
export class ObservedPage {
  readonly #scope: StageScope;
  readonly #wakeUps = new WakeUps();
  #kept: WorkflowPageSnapshot | undefined;

  constructor(scope: StageScope) {
    this.#scope = scope;
  }

  /** False when the observation is ignored. */
  async receive(message: RelayMessage): Promise<boolean> {
    const { data: snapshot } = WorkflowPageSnapshot.safeParse(message.payload);
    if (!snapshot || !isFor(this.#scope, message, snapshot) || !isFresh(snapshot)) return false;
    await assertReady(this.#scope);
    // An older observation that arrives late is accepted and wakes the readers, but does not
    // replace the newer one.
    if (snapshot.observedAt >= (this.#kept?.observedAt ?? 0)) this.#kept = snapshot;
    this.#wakeUps.wakeAll();
    return true;
  }

  /** Waits a while for a fresh one. */
  async read(callSignal: AbortSignal): Promise<WorkflowPageSnapshot> {
    const deadline = performance.now() + WAIT_MS;
    const signal = AbortSignal.any([callSignal, this.#scope.signal]);
    for (;;) {
      // Taken before the checks, so that a page arriving while `assertReady` is awaited still ends
      // the sleep below.
      const sleep = this.#wakeUps.fromNow();
      signal.throwIfAborted();
      await assertReady(this.#scope);
      if (this.#kept && isFresh(this.#kept)) return this.#kept;
      if (performance.now() >= deadline) throw new ToolRefusal('Live browser observation unavailable');
      await sleep(deadline - performance.now(), signal);
    }
  }
}

function isFor(scope: StageScope, { sender, runId, expiresAt }: RelayMessage, snapshot: WorkflowPageSnapshot): boolean {
  return (
    sameDeviceIdentity(sender, scope.peer) &&
    runId === scope.runId &&
    expiresAt > Date.now() &&
    SCOPE_IDS.every((id) => snapshot[id] === scope[id]) &&
    isWorkflowPageUrl(snapshot.page.url, scope.accountId, scope.projectId)
  );
}

function isFresh({ observedAt }: WorkflowPageSnapshot): boolean {
  // Negative when the browser's clock is ahead: 3 seconds ahead gives -3000 and passes, 50 seconds
  // ahead gives -50,000 and does not.
  const age = Date.now() - observedAt;
  return age >= -CLOCK_LEAD_MS && age <= FRESH_MS;
}
