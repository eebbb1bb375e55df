import { isContextChanged, nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import { outsideRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { nativeCodeMessages } from '@tarrowind/shared/failures/tasks.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import type { Ground } from '../access/ground.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import type { RunContext } from '../context/create-run-context.ts';
import { closeConversation } from '../records/continuable.ts';
import type { RunRecords } from '../records/run-records.ts';
import { isStopped, type NativeRun, type RunAttempt } from '../run/run.ts';
import { settleHostStop } from '../run/stop-causes.ts';
import type { CliRuns } from './cli/run-cli.ts';
import type { ModelRuns } from './model/run-models.ts';
import type { WorkingTreeReservations } from './working-tree-reservations.ts';

export interface DispatcherParts {
  ground: Ground;
  authority: LiveAuthority;
  records: RunRecords;
  reservations: WorkingTreeReservations;
  /** Both take a run to its end state. What they throw ends it as "error", or as "aborted" after a stop. */
  cliRuns: CliRuns;
  modelRuns: ModelRuns;
  context: RunContext;
  /** An execution has settled. */
  onEnd(run: NativeRun): void;
}

/** Starts executions in the background, and sees to it that each one ends in a saved state, however it fails. */
export class Dispatcher {
  readonly #parts: DispatcherParts;

  constructor(parts: DispatcherParts) {
    this.#parts = parts;
  }

  /** The run counts as executing as soon as this returns. */
  dispatch(run: NativeRun): Promise<void> {
    const { attempt } = run;
    attempt.execution = outsideRequestMemo(() => this.#execute(run)).finally(() => {
      attempt.approval?.answer(false);
      attempt.execution = undefined;
      // The run stays in memory until the app quits, and through these it would hold a client of the service.
      attempt.authorizeLiveStop = undefined;
      this.#parts.authority.forget(run);
      this.#parts.onEnd(run);
    });
    return attempt.execution;
  }

  /** Saves a run that had ended as starting, and dispatches it. If it cannot be saved, it stays as it was. */
  async dispatchAgain(run: NativeRun, attempt: RunAttempt): Promise<void> {
    const before = { ...run };
    const { error, stopCause, ...snapshot } = run.snapshot;
    Object.assign(run, {
      attempt,
      usageStopRequested: false,
      workflowInterrupted: false,
      snapshot: { ...snapshot, state: 'starting' },
    });
    await this.#parts.records.save(run).catch((failure) => {
      Object.assign(run, before);
      throw failure;
    });
    void this.dispatch(run);
  }

  /** For a CLI run whose agent was never started. A failure is left to the next task in that folder, which finds no process. */
  async releaseUnusedReservation({ cli, snapshot }: NativeRun): Promise<void> {
    if (!cli?.reservationHeld || cli.dispatched) return;
    await this.#parts.reservations.release(snapshot.id).then(
      () => Object.assign(cli, { reservationHeld: false }),
      () => this.#parts.ground.log.warn('agent: a working tree’s reservation could not be released'),
    );
  }

  async #execute(run: NativeRun): Promise<void> {
    const { ground, authority, cliRuns, modelRuns } = this.#parts;
    const agent = run.cli?.provider ?? run.request.models.map(({ model }) => model.model).join(', ');
    ground.log.info(`agent: task ${run.snapshot.id.slice(0, 8)} starts with ${agent} in ${redactForLog(run.cwd)}`);
    try {
      const identity = await authority.current(run);
      await (run.cli ? cliRuns : modelRuns).execute(run, identity);
    } catch (failure) {
      await this.#recordFailure(run, failure);
    }
    if (run.cli && run.attempt.captureSuspended) await closeConversation(run).catch(() => {});
    const { id, state, stopCause, error } = run.snapshot;
    ground.log.info(
      `agent: task ${id.slice(0, 8)} ended ${state}${stopCause ? ` (${stopCause.reason})` : ''}${error ? `: ${error}` : ''}`,
    );
  }

  async #recordFailure(run: NativeRun, failure: unknown): Promise<void> {
    const { ground, records, context } = this.#parts;
    const { snapshot, attempt } = run;
    // Its message may quote a key or the task.
    if (!isStopped(run)) ground.log.warn(`agent: task ${snapshot.id.slice(0, 8)} failed (${traceForLog(failure)})`);
    await this.releaseUnusedReservation(run);
    snapshot.state = isStopped(run) ? 'aborted' : 'error';
    if (attempt.captureSuspended) snapshot.error = nativeCodeMessages.NATIVE_PRIVATE_MODE;
    else if (isStopped(run)) delete snapshot.error;
    else snapshot.error = nativeErrorMessage(failure);
    if (!isStopped(run) && isContextChanged(failure)) snapshot.stopCause = { reason: 'context_changed' };
    else delete snapshot.stopCause;
    settleHostStop(run);
    // In Private mode both must fail; otherwise the run on disk reads as interrupted, which is true enough.
    await records.save(run).catch(() => {});
    await context.markUnfinishedMemories(run).catch(() => {});
  }
}
