import type { ResolveContext } from '../context-provider.ts';
import type { LiveResolveRuns } from '../live-runs.ts';
import type { ResolveStartRequest } from '../requests/start-request.ts';
import { hasEnded, type ResolveRun } from '../run.ts';
import type { RunStorage } from '../storage/run-storage.ts';
import { Execution, type NoteOutcome } from './execution.ts';

/** The runs that are being fetched from the service, each by at most one execution. */
export class Executions {
  readonly #runs: LiveResolveRuns;
  readonly #storage: RunStorage;
  readonly #underWay = new Map<ResolveRun, Promise<void>>();

  constructor(runs: LiveResolveRuns, storage: RunStorage) {
    this.#runs = runs;
    this.#storage = storage;
  }

  /** @param note called once if this begins an execution, unless the app's stop leaves that to the turn's next start */
  ensureExecution(run: ResolveRun, request: ResolveStartRequest, context: ResolveContext, note: NoteOutcome): void {
    if (this.#underWay.has(run) || this.#runs.stopped || hasEnded(run)) return;
    const execution = new Execution(run, request, context, this.#runs, this.#storage).execute(note);
    this.#underWay.set(
      run,
      execution.finally(() => this.#underWay.delete(run)),
    );
  }

  async settled(): Promise<void> {
    await Promise.all(this.#underWay.values());
  }
}
