import { deriveResolveId } from '@tarrowind/shared/control-socket/resolve-id.ts';
import type {
  LateReservationResult,
  ReservationResult,
  ResolveRunSnapshot,
  ReuseResult,
} from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { ResolveContext, ResolveContextProvider } from './context-provider.ts';
import { reserveLateDelivery } from './deliveries/late-delivery.ts';
import { DeliveryReports } from './deliveries/reports.ts';
import { Reservations } from './deliveries/reservations.ts';
import { deliveryView } from './deliveries/view.ts';
import { EarlierRuns } from './earlier-runs.ts';
import type { NoteOutcome } from './execution/execution.ts';
import { Executions } from './execution/executions.ts';
import {
  detachedFailure,
  REQUEST_HASH_MISMATCH,
  RUN_NOT_FOUND,
  refusedSnapshot,
  TURN_NOT_CLAIMED,
  workspaceError,
} from './failures.ts';
import { LiveResolveRuns } from './live-runs.ts';
import { countOf, textOf } from './requests/fields.ts';
import { lookupKeyOf } from './requests/lookup-key.ts';
import { type ResolveStartRequest, readStartRequest, requestHash } from './requests/start-request.ts';
import { Reuse } from './reuse.ts';
import { hasEnded, makeRun, type ResolveRun, RUN_LIFETIME_MS, type StoredRun, snapshot } from './run.ts';
import { RunStorage } from './storage/run-storage.ts';

export interface ResolveCoordinatorOptions {
  log: Logger;
  resolveContext: ResolveContextProvider;
}

/**
 * Fetches the context for each prompt once, however many hooks and tools ask for it, and sees to it that each of its
 * phases reaches the model at most once. A hook goes: `start`; `take`, `reserveDelivery` and `commitDelivery` for the
 * fast phase; `join`, `reserveDelivery` and `commitDelivery` for the full one.
 *
 * Every method takes a request's body unchecked and answers a refusal as data. It throws only when nobody is signed
 * in, or when the folder's drive does not answer.
 */
export class ResolveCoordinator {
  readonly #log: Logger;
  readonly #resolveContext: ResolveContextProvider;
  readonly #runs = new LiveResolveRuns();
  readonly #storage: RunStorage;
  readonly #executions: Executions;
  readonly #reports: DeliveryReports;
  readonly #reservations: Reservations;
  readonly #earlier: EarlierRuns;
  readonly #reuse: Reuse;

  constructor({ log, resolveContext }: ResolveCoordinatorOptions) {
    this.#log = log;
    this.#resolveContext = resolveContext;
    this.#storage = new RunStorage(log);
    this.#executions = new Executions(this.#runs, this.#storage);
    this.#reports = new DeliveryReports(log, this.#storage);
    this.#reservations = new Reservations(this.#storage, this.#reports);
    this.#earlier = new EarlierRuns(this.#runs, this.#storage, this.#reports);
    this.#reuse = new Reuse(this.#runs, this.#earlier, resolveContext);
  }

  /** Creates the turn's run, joins it, or brings it back from the disk. It never waits for the service. */
  async start(body: unknown): Promise<ResolveRunSnapshot> {
    const note = this.#noteFor(body);
    const answer = await this.#start(body, note);
    const refusal = answer.phase?.error;
    // Whoever only joins asks for a prompt that another hook asks for too.
    if (refusal && fieldsOf(body).join_only !== true) note(`no context (${refusal.code})`);
    return answer;
  }

  /** Waits for the first phase there is. */
  async take(body: unknown): Promise<ResolveRunSnapshot> {
    const run = await this.#awaitRun(body, (run) => run.hot !== null || hasEnded(run));
    return run ? snapshot(run, true, run.hot ?? lastPhaseOf(run)) : notFound(body);
  }

  /** Waits for the full phase or the failure. */
  async join(body: unknown): Promise<ResolveRunSnapshot> {
    const run = await this.#awaitRun(body, hasEnded);
    return run ? snapshot(run, true, lastPhaseOf(run)) : notFound(body);
  }

  reuse(body: unknown): Promise<ReuseResult> {
    return this.#reuse.reuse(body);
  }

  reserveDelivery(body: unknown): Promise<ReservationResult> {
    return this.#reservations.reserve(this.#runs.authorizedRun(body), fieldsOf(body));
  }

  reserveLateDelivery(body: unknown): Promise<LateReservationResult> {
    return reserveLateDelivery(this.#runs.authorizedRun(body), fieldsOf(body), this.#earlier, this.#reservations);
  }

  commitDelivery(body: unknown): Promise<boolean> {
    return this.#reservations.commit(this.#runs.authorizedRun(body), fieldsOf(body));
  }

  releaseDelivery(body: unknown): Promise<boolean> {
    return this.#reservations.release(this.#runs.authorizedRun(body), fieldsOf(body));
  }

  reportDelivery(body: unknown): Promise<boolean> {
    return this.#reservations.report(this.#runs.authorizedRun(body), fieldsOf(body));
  }

  /** Unfinished runs stay on disk as they are, for the next `start` of their turn to resume. */
  async stop(): Promise<void> {
    this.#runs.stop();
    await Promise.all([this.#executions.settled(), this.#reports.stop()]);
    await this.#storage.stop();
  }

  /** One line for each prompt, or support could not tell a hook that never asks from one that gets nothing. */
  #noteFor(body: unknown): NoteOutcome {
    const { host, cwd } = fieldsOf(body);
    const askedAt = performance.now();
    return (outcome) => {
      const ms = Math.round(performance.now() - askedAt);
      this.#log.debug(redactForLog(`prompt: ${outcome} for ${textOf(host)} after ${ms} ms, in ${textOf(cwd)}`));
    };
  }

  async #start(body: unknown, note: NoteOutcome): Promise<ResolveRunSnapshot> {
    const request = readStartRequest(body);
    if ('code' in request) return detachedFailure(textOf(fieldsOf(body).turn_id), request);
    let context: ResolveContext;
    try {
      context = await this.#resolveContext(request);
    } catch (failure) {
      const error = workspaceError(failure);
      if (!error) throw failure;
      return detachedFailure(request.turn_id, error);
    }
    const resolveId = deriveResolveId(context.accountId, request.host, request.session_id, request.turn_id);
    this.#runs.dropExpiredMemory();
    return this.#runs.exclusively(resolveId, () => this.#joinOrCreate(resolveId, request, context, note));
  }

  async #joinOrCreate(
    id: string,
    request: ResolveStartRequest,
    context: ResolveContext,
    note: NoteOutcome,
  ): Promise<ResolveRunSnapshot> {
    const identity = { resolve_id: id, turn_id: request.turn_id, host: request.host, session_id: request.session_id };
    const request_hash = requestHash(request, context);
    const live = this.#runs.get(id);
    const stored = live ? undefined : await this.#storage.load(id);
    const known = live ?? stored;
    if (known && (known.request_hash !== request_hash || belongsToAnother(stored, context))) {
      return refusedSnapshot(identity, REQUEST_HASH_MISMATCH, known.trace_id);
    }
    if (!known && request.join_only) return refusedSnapshot(identity, TURN_NOT_CLAIMED);

    const record = stored ?? { identity, request_hash, expires_at: Date.now() + RUN_LIFETIME_MS };
    const run = live ?? this.#bringToLife(record, request, context);
    this.#executions.ensureExecution(run, request, context, note);
    if (!known) this.#storage.persistSoon(run);
    return snapshot(run, known !== undefined, null);
  }

  #bringToLife(record: StoredRun, request: ResolveStartRequest, context: ResolveContext): ResolveRun {
    const { lookup = lookupKeyOf(request, context), v2_project_id = context.projectId } = record;
    // The stored key knows the project that the service named for a folder without one.
    const projectId = lookup ? lookup.project_id : context.projectId;
    const run = makeRun({ ...record, lookup, v2_project_id }, request, { ...context, projectId });
    this.#runs.add(run);
    this.#reports.queueDeliveryFlush(run);
    return run;
  }

  async #awaitRun(body: unknown, isReady: (run: ResolveRun) => boolean): Promise<ResolveRun | undefined> {
    const run = this.#runs.authorizedRun(body);
    if (run) await this.#runs.waitFor(run, () => isReady(run), countOf(fieldsOf(body).wait_ms));
    return run;
  }
}

function belongsToAnother(stored: StoredRun | undefined, { accountId }: ResolveContext): boolean {
  return stored?.lookup !== undefined && stored.lookup.account_id !== accountId;
}

function lastPhaseOf(run: ResolveRun) {
  return deliveryView(run, 'full').phase ?? run.failed;
}

function notFound(body: unknown): ResolveRunSnapshot {
  const { resolve_id, turn_id } = fieldsOf(body);
  return refusedSnapshot({ resolve_id: textOf(resolve_id), turn_id: textOf(turn_id) }, RUN_NOT_FOUND);
}
