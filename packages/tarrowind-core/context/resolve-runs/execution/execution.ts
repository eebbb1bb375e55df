import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import { isFinalRefusal, offersNoStream, VextalApiError } from '../../../engine/api/errors.ts';
import { beginWait, isKnownOutage } from '../../../engine/api/known-outage.ts';
import type { ApiRequestOptions } from '../../../engine/api/requests.ts';
import type { ResolveV2Event } from '../../../engine/api/resolve/events.ts';
import { legacyFastPayload } from '../../hook-text/reductions.ts';
import type { ResolveContext, ServiceAccess } from '../context-provider.ts';
import { isDegraded } from '../deliveries/reservations.ts';
import { serviceError, toResolveError, workspaceError } from '../failures.ts';
import type { LiveResolveRuns } from '../live-runs.ts';
import { countOf } from '../requests/fields.ts';
import { lookupKeyOf } from '../requests/lookup-key.ts';
import type { ResolveStartRequest } from '../requests/start-request.ts';
import { callerOf, type ResolveRun, RUN_LIFETIME_MS } from '../run.ts';
import type { RunStorage } from '../storage/run-storage.ts';
import { addFailure, addPhase, checkBoundary } from './phases.ts';

const MAX_TOKENS = 2200;
const MAX_SERVICE_TIMEOUT_MS = 8000;
/** A network may also swallow requests. A stream that this cuts short has been answered, and is replayed. */
const TRY_IN_OUTAGE_MS = 2000;

/** Logs what a prompt got, such as "full context". Of a failure it takes only codes: the words may quote the prompt. */
export type NoteOutcome = (outcome: string) => void;

/** Fetches one run's phases: from the service's stream, or from its one-shot resolve where it offers no stream. */
export class Execution {
  readonly #run: ResolveRun;
  readonly #request: ResolveStartRequest;
  /** The provider's answer to that request. The run's own context may since have learned its project. */
  readonly #folder: ResolveContext;
  readonly #runs: LiveResolveRuns;
  readonly #storage: RunStorage;

  constructor(
    run: ResolveRun,
    request: ResolveStartRequest,
    folder: ResolveContext,
    runs: LiveResolveRuns,
    storage: RunStorage,
  ) {
    this.#run = run;
    this.#request = request;
    this.#folder = folder;
    this.#runs = runs;
    this.#storage = storage;
  }

  /** Never fails: the run does. A run that the app's stop interrupts is left as it is. */
  async execute(note: NoteOutcome): Promise<void> {
    const run = this.#run;
    const { signal } = run.cancellation;
    // A run that came back from the disk for reuse has not seen its hook's request yet.
    run.request = this.#request;
    this.#workFor(run.context);
    const endWait = beginWait();
    let why: string | undefined;
    try {
      await this.#followStream().catch((failure) => {
        if (!offersNoStream(failure) || run.hot || run.full) throw failure;
        return this.#resolveAtOnce();
      });
      why = run.failed?.error?.code;
    } catch (failure) {
      if (signal.aborted && this.#runs.stopped) return;
      if (!signal.aborted && !isFinalRefusal(failure)) endWait();
      const cause = signal.aborted ? signal.reason : failure;
      if (addFailure(run, workspaceError(failure) ?? toResolveError(cause))) this.#announce();
      why = traceForLog(cause);
    }
    // A hook shows nothing of the others.
    const [full, hot] = [run.full, run.hot].map((phase) => (phase && isDegraded(phase) ? null : phase));
    if (run.full && !full) why = 'required documents are incomplete or too long';
    // A project that holds nothing yet also gives a full context.
    if (full) note(`full context (${full.visible_document_ids?.length} documents)`);
    else note(`${hot ? 'only fast' : 'no'} context (${why})`);
  }

  async #followStream(): Promise<void> {
    const run = this.#run;
    const { turn_id, task, session_id, host, plugin_version = null, deadline_at } = this.#request;
    const signals = this.#folder.workspaceSignals;
    const request = {
      resolve_id: run.identity.resolve_id,
      turn_id,
      task,
      session_id,
      host,
      plugin_version,
      project_id: run.v2_project_id,
      deadline_at,
      workspace_signals: signals,
      cwd: signals.cwd,
      git_remote: signals.git_remote,
      git_remotes: signals.git_remotes,
      max_tokens: MAX_TOKENS,
    };
    let terminal = false;
    // Read to its end: leaving a stream early closes its connection, and the next prompt would pay for a new one.
    const options = { ...this.#options(), traceId: run.trace_id, onceInOutage: true };
    for await (const event of run.context.api.resolveV2(request, options)) {
      if (event.type === 'failed' && event.error.code === 'RESOLVE_V2_UNAVAILABLE') {
        throw new VextalApiError('POST /resolve/v2 -> 404: progressive resolve unavailable', 404);
      }
      await this.#apply(event);
      terminal ||= event.type !== 'hot';
    }
    if (!terminal) throw new Error('progressive resolve stream ended before a terminal event');
  }

  async #resolveAtOnce(): Promise<void> {
    const run = this.#run;
    const { resolveLegacyContext, workspaceSignals } = this.#folder;
    if (resolveLegacyContext) this.#workFor(await resolveLegacyContext());
    const { api, accountId, projectId } = run.context;
    const request = {
      task: this.#request.task,
      project_id: projectId,
      cwd: workspaceSignals.cwd,
      git_remote: workspaceSignals.git_remote,
      session_id: this.#request.session_id,
      invocation_source: 'prompt_hook',
      binding_source: projectId ? 'workspace_pin' : 'unresolved',
      max_tokens: MAX_TOKENS,
    };
    const answer: ResolvePayload | null = await api.resolve(request, this.#options());
    const facts = {
      resolve_id: run.identity.resolve_id,
      turn_id: run.identity.turn_id,
      trace_id: run.trace_id,
      account_id: accountId,
      project_id: projectId,
      timing: { total_ms: countOf(fieldsOf(answer?.latency_ms).total), cache: 'cold' },
      metrics: { db_calls: 0 },
    };
    await this.#apply({ ...facts, type: 'hot', payload: legacyFastPayload(answer) });
    await this.#apply({ ...facts, type: 'full', payload: answer });
  }

  async #apply(event: ResolveV2Event): Promise<void> {
    const run = this.#run;
    checkBoundary(run, event);
    if (!run.context.projectId && event.project_id) {
      this.#workFor({ ...run.context, projectId: event.project_id });
      if (!(await this.#storage.queuePersist(run))) {
        throw new Error('canonical resolve boundary could not be persisted');
      }
    }
    run.trace_id = event.trace_id || run.trace_id;
    if (event.type === 'failed' ? addFailure(run, serviceError(event.error)) : addPhase(run, event)) this.#announce();
  }

  #workFor(access: ServiceAccess): void {
    this.#run.context = access;
    this.#run.lookup = lookupKeyOf(this.#request, { ...access, workspaceSignals: this.#folder.workspaceSignals });
  }

  #announce(): void {
    const run = this.#run;
    this.#runs.notify(run);
    // An expired run has left, and its file may by now be that of a new one for the same turn.
    if (this.#runs.get(run.identity.resolve_id) !== run) return;
    run.expires_at = Date.now() + RUN_LIFETIME_MS;
    this.#storage.persistSoon(run);
  }

  #options(): ApiRequestOptions {
    const timeLeft = Date.parse(this.#request.deadline_at) - Date.now();
    return {
      ...callerOf(this.#run),
      signal: this.#run.cancellation.signal,
      requestTimeoutMs: Math.min(Math.max(1, timeLeft), isKnownOutage() ? TRY_IN_OUTAGE_MS : MAX_SERVICE_TIMEOUT_MS),
    };
  }
}
