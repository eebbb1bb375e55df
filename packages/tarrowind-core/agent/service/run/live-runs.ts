import { isStopped, isUnderWay, type NativeRun } from './run.ts';

export interface AgentActivity {
  running: number;
  /** Tasks whose coding CLI waits for an approval. */
  waiting: number;
}

/** The runs that this process knows: those that execute, and those that were loaded for a request. */
export class LiveRuns {
  readonly #runs = new Map<string, NativeRun>();

  get(runId: string): NativeRun | undefined {
    return this.#runs.get(runId);
  }

  add(run: NativeRun): void {
    this.#runs.set(run.snapshot.id, run);
  }

  forget(runId: string): void {
    this.#runs.delete(runId);
  }

  isExecuting(runId: string): boolean {
    return this.#runs.get(runId)?.attempt.execution !== undefined;
  }

  active(): NativeRun[] {
    return [...this.#runs.values()].filter(({ attempt }) => attempt.execution);
  }

  activitySummary(): AgentActivity {
    const working = this.active().filter((run) => !isStopped(run) && isUnderWay(run.snapshot));
    const waiting = working.filter(({ attempt }) => attempt.cliSession?.pendingApproval()).length;
    return { running: working.length - waiting, waiting };
  }

  suspendForPrivateMode(accountId: string): void {
    for (const run of this.active()) if (run.accountId === accountId) suspend(run);
  }

  suspendForLoginPrivateMode(loginAccountId: string): void {
    for (const run of this.active()) if (run.loginAccountId === loginAccountId) suspend(run);
  }

  abortForSignOut(): void {
    for (const run of this.active()) {
      run.attempt.accessCause ??= { reason: 'access_changed', detail: 'signed_out' };
      abortSilently(run);
    }
  }

  /** For a quit. Resolves when every execution has settled. */
  async abortAll(): Promise<void> {
    for (const { attempt } of this.#runs.values()) attempt.controller.abort();
    await Promise.all(this.active().map(({ attempt }) => attempt.execution));
  }
}

function suspend(run: NativeRun): void {
  run.attempt.captureSuspended = true;
  abortSilently(run);
}

/** Unlike after the user's Stop, no usage is reported any more. */
function abortSilently(run: NativeRun): void {
  run.usageStopRequested = false;
  run.attempt.controller.abort();
}
