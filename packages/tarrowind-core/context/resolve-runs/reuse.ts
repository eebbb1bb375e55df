/** Gives the agent's own tools the context that its hook has asked for already, instead of asking the service again. */

import { isAbsolute, resolve } from 'node:path';
import type { ReuseResult } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { fieldsOf, isFilled } from '@tarrowind/shared/json.ts';
import type { ResolveContextProvider } from './context-provider.ts';
import { deliveryView } from './deliveries/view.ts';
import type { EarlierRuns } from './earlier-runs.ts';
import type { LiveResolveRuns } from './live-runs.ts';
import { countOf, isOptionalText, textOf } from './requests/fields.ts';
import { isInScope, type ResolveLookupKey, taskHash, workspaceFingerprint } from './requests/lookup-key.ts';
import { type HookReference, isSameToken, parseHookReference } from './requests/tokens.ts';
import { normaliseWorkspaceSignals } from './requests/workspace-signals.ts';
import { hasEnded, makeRun, type ResolveRun, type StoredRun } from './run.ts';

/**
 * Limits the search by scope only; a reference is not bound by it.
 */
const REUSE_WINDOW_MS = 60_000;
const MAX_WAIT_MS = 4000;
const MAX_PROFILE_LENGTH = 128;
/**
 * Counted before trimming, so blanks around the task count too.
 */
const MAX_TASK_LENGTH = 4000;

interface ReuseRequest {
  /** Its session may be empty when there is a reference. */
  wanted: ResolveLookupKey;
  /**
   * Undefined when none was sent or when it does not have the right form. The search then goes by
   * scope.
   */
  reference: HookReference | undefined;
  task: string;
  waitMs: number;
}

/**
 * In a search by scope, miss means that nothing recent is there, mismatch that what is there does
 * not fit, and ambiguous that more than one run fits.
 */
type NoRun = 'miss' | 'mismatch' | 'ambiguous';

/**
 * Answers one call at a time from runs in memory or on disk, and keeps no state of its own. A
 * reference, when there is one, decides which run is meant; otherwise scope, task and profile must
 * point to exactly one.
 */
export class Reuse {
  readonly #runs: LiveResolveRuns;
  readonly #earlier: EarlierRuns;
  readonly #resolveContext: ResolveContextProvider;

  constructor(runs: LiveResolveRuns, earlier: EarlierRuns, resolveContext: ResolveContextProvider) {
    this.#runs = runs;
    this.#earlier = earlier;
    this.#resolveContext = resolveContext;
  }

  async reuse(body: unknown): Promise<ReuseResult> {
    const request = readReuseRequest(body);
    // An unsound body gets the same answer as a run that is not there, so the caller needs no
    // separate case for it.
    if (!request) return emptyResult('miss');
    this.#runs.dropExpiredMemory();
    const run = await (request.reference ? this.#byReference(request, request.reference) : this.#byScope(request));
    if (typeof run === 'string') return emptyResult(run);
    // Returns when the run has ended or the time is up. Either way the result is built from what
    // the run holds then, which may be the fast phase or nothing yet.
    await this.#runs.waitFor(run, () => hasEnded(run), request.waitMs);
    return resultOf(run);
  }

  async #byReference(request: ReuseRequest, { resolveId, token }: HookReference): Promise<ResolveRun | NoRun> {
    // The session is taken from the stored key, so it always agrees: the token takes its place as
    // proof. Account, project, host, folder, remotes, task and profile must still match.
    const correlatedReuseMatches = ({ lookup, correlation_token }: StoredRun) =>
      lookup !== undefined &&
      correlation_token !== undefined &&
      isSameToken(correlation_token, token) &&
      isSameKey(lookup, { ...request.wanted, session_id: lookup.session_id });
    const run = await this.#earlier.find(resolveId, (stored) =>
      correlatedReuseMatches(stored) ? this.#revive(stored, request) : undefined,
    );
    // Checked again on the run that is returned, so a live run has to pass the same test as a
    // stored one. An unknown id and a wrong token give the same answer.
    return run && correlatedReuseMatches(run) ? run : 'mismatch';
  }

  async #byScope(request: ReuseRequest): Promise<ResolveRun | NoRun> {
    const candidates = await this.#earlier.inScope(request.wanted, REUSE_WINDOW_MS);
    if (candidates.length === 0) return 'miss';
    // Two places are enough: a second match already makes the answer ambiguous, however many
    // follow.
    const [match, rival] = candidates.filter(({ lookup }) => isSameKey(lookup, request.wanted));
    if (!match) return 'mismatch';
    if (rival) return 'ambiguous';
    // The candidates only name a run. Its stored form is compared once more before it is revived.
    const run = await this.#earlier.find(match.resolve_id, (stored) =>
      stored.created_at && isSameKey(stored.lookup, request.wanted) ? this.#revive(stored, request) : undefined,
    );
    // A run whose folder the service gave to another account has left its first marker behind.
    return run?.context.accountId === request.wanted.account_id ? run : 'mismatch';
  }

  /** A stored run comes back only while its folder still belongs to the same account. */
  async #revive(stored: StoredRun, { wanted, task }: ReuseRequest): Promise<ResolveRun | undefined> {
    const { cwd, account_id, project_id } = wanted;
    // Asks who owns the folder now, as the stored key only tells who owned it when the run was
    // kept.
    const context = await this.#resolveContext({ cwd, project_id, workspace_signals: { cwd } });
    if (context.accountId !== account_id || context.projectId !== project_id) return undefined;
    // Only the task is known here; the rest of the hook's request is not.
    return makeRun(stored, { task }, context);
  }
}

function readReuseRequest(body: unknown): ReuseRequest | undefined {
  const fields = fieldsOf(body);
  const { account_id, project_id = null, host, task, request_profile } = fields;
  const session_id = textOf(fields.session_id).trim();
  const reference = parseHookReference(fields.hook_resolve_ref);
  const cwd = textOf(fields.cwd);
  // A relative folder is refused, because resolving it would depend on the engine's own working
  // directory.
  if (!isFilled(account_id) || !isOptionalText(project_id) || !isFilled(host) || !isAbsolute(cwd)) return undefined;
  if (!session_id && !reference) return undefined;
  if (!isFilled(task) || task.length > MAX_TASK_LENGTH) return undefined;
  if (!isFilled(request_profile) || request_profile.length > MAX_PROFILE_LENGTH) return undefined;
  // Built by the same steps as lookupKeyOf: trimmed session, resolved folder, hashes of normalised
  // remotes and trimmed task. If one side changed alone, no stored run would be found any more.
  const wanted = {
    account_id,
    project_id: project_id ?? null,
    host,
    session_id,
    cwd: resolve(cwd),
    workspace_fingerprint: workspaceFingerprint(normaliseWorkspaceSignals(fields.workspace_signals, cwd)),
    task_hash: taskHash(task),
    request_profile,
  };
  // Anything but a finite number waits 0 ms, as does a negative one; 9000 is cut to 4000.
  return { wanted, reference, task, waitMs: Math.min(countOf(fields.wait_ms), MAX_WAIT_MS) };
}

function isSameKey(key: ResolveLookupKey | undefined, wanted: ResolveLookupKey): boolean {
  return (
    isInScope(key, wanted) && key?.task_hash === wanted.task_hash && key.request_profile === wanted.request_profile
  );
}

function resultOf(run: ResolveRun): ReuseResult {
  const { resolve_id, turn_id, session_id = null } = run.identity;
  const ofRun = { resolve_id, turn_id, session_id, trace_id: run.trace_id, error: run.failed?.error ?? null };
  // The full payload wins over the fast one. A run that failed after its fast phase is therefore
  // still reused, with the error beside the result.
  const received = run.full_payload ?? run.hot_payload;
  // The members of the run are spread last, so they replace the nulls of the empty result.
  if (!received) return { ...emptyResult(run.failed ? 'failed' : 'pending'), ...ofRun };

  const phase = run.full_payload ? 'full' : 'hot';
  const view = deliveryView(run, phase);
  return {
    status: 'reused',
    ...ofRun,
    phase,
    required_core_complete: view.phase?.required_core_complete ?? null,
    output_capped: view.phase?.output_capped ?? null,
    result: view.payload ?? received,
  };
}

function emptyResult(status: ReuseResult['status']): ReuseResult {
  return {
    status,
    resolve_id: null,
    turn_id: null,
    session_id: null,
    trace_id: null,
    phase: null,
    required_core_complete: null,
    output_capped: null,
    result: null,
    error: null,
  };
}
