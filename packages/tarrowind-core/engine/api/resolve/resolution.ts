/** Follows one resolution to its end, picking it up again whenever its stream is lost. */
import { clockLagMs } from '@tarrowind/shared/network/service-clock.ts';
import { pause } from '../attempt.ts';
import { classifyApiFailure, isFinalRefusal, offersNoStream, progressiveResolveUnavailable } from '../errors.ts';
import { isKnownOutage } from '../known-outage.ts';
import { route } from '../operations/route.ts';
import type { ApiRequests } from '../requests.ts';
import type { ResolveV2Event } from './events.ts';
import { openResolveV2Stream, type ResolveStreamOptions } from './stream.ts';

/** What the service matches a folder to a project by. */
export interface ResolveSignals {
  cwd?: string | undefined;
  git_remote?: string | null | undefined;
  git_remotes?: readonly string[] | undefined;
}

export interface ResolveV2Request extends ResolveSignals {
  /** Chosen by the client. Every event echoes it and the turn's id. */
  resolve_id: string;
  turn_id: string;
  task: string;
  session_id?: string | null | undefined;
  host: string;
  plugin_version?: string | null | undefined;
  project_id: string | null;
  /** ISO-8601. No replay begins after it. */
  deadline_at: string;
  workspace_signals: ResolveSignals & {
    git_branch?: string | null | undefined;
    changed_files?: readonly string[] | undefined;
  };
  max_tokens: number;
  kinds?: readonly string[] | undefined;
  invocation_source?: string | undefined;
}

export type ResolveTurn = Pick<ResolveV2Request, 'turn_id' | 'session_id'>;

const REPLAY_DELAYS_MS = [50, 100, 200, 350];
const LATER_REPLAY_DELAY_MS = 500;

/**
 * At most one hot event, then the full or the failed one. A `VextalApiError` with status 404, 405 or 501 means that
 * the service offers no stream, and the one-shot resolve is to be used.
 */
export async function* resolveV2(
  api: ApiRequests,
  request: ResolveV2Request,
  options: ResolveStreamOptions = {},
): AsyncGenerator<ResolveV2Event> {
  const phases = new Phases();
  let firstFailure: unknown;
  try {
    for await (const event of openResolveV2Stream(api, 'POST', '/resolve/v2', datedForService(request), options)) {
      if (!belongsTo(event, request.resolve_id, request)) {
        throw new Error('Vextal progressive resolver returned an event for another turn');
      }
      if (failureCode(event) === 'RESOLVE_V2_UNAVAILABLE' && !phases.started) throw progressiveResolveUnavailable();
      if (phases.admit(event)) yield event;
    }
  } catch (failure) {
    firstFailure = failure;
  }
  if (phases.terminal) return;
  if (options.signal?.aborted) throw firstFailure ?? options.signal.reason;
  const isLeftToCaller = options.asksAgain && !phases.started && classifyApiFailure(firstFailure) !== null;
  if (isLeftToCaller || offersNoStream(firstFailure)) throw firstFailure;
  yield* replayUntilDeadline(api, request, options, phases, firstFailure);
}

/** The service looks at the deadline too. */
function datedForService(request: ResolveV2Request): ResolveV2Request {
  const deadline = Date.parse(request.deadline_at) + clockLagMs();
  return Number.isNaN(deadline) ? request : { ...request, deadline_at: new Date(deadline).toISOString() };
}

async function* replayUntilDeadline(
  api: ApiRequests,
  request: ResolveV2Request,
  options: ResolveStreamOptions,
  phases: Phases,
  firstFailure: unknown,
): AsyncGenerator<ResolveV2Event> {
  const asked = Date.parse(request.deadline_at);
  const deadline = Number.isNaN(asked) ? Date.now() + api.timeoutMs(options) : asked;
  const timeLeft = () => deadline - Date.now();
  let lastFailure: unknown;
  const goesWithout = () => options.onceInOutage === true && isKnownOutage();
  for (let replay = 0; timeLeft() > 0 && !goesWithout(); replay++) {
    try {
      const events = replayResolveV2(api, request.resolve_id, request, { ...options, requestTimeoutMs: timeLeft() });
      for await (const event of events) {
        if (phases.admit(event)) yield event;
      }
      lastFailure = undefined;
    } catch (failure) {
      lastFailure = failure;
    }
    if (phases.terminal) return;
    if (isFinalRefusal(lastFailure)) {
      if (phases.started) throw new Error('Vextal progressive resolver replay was rejected after resolution started');
      break;
    }
    if (timeLeft() <= 0) break;
    await pause(Math.min(REPLAY_DELAYS_MS[replay] ?? LATER_REPLAY_DELAY_MS, timeLeft()), options.signal);
    if (options.signal?.aborted) throw options.signal.reason ?? new Error('request aborted');
  }
  throw (
    firstFailure ??
    lastFailure ??
    new Error('Vextal progressive resolver did not reach a terminal phase before its deadline')
  );
}

/** Everything that the service has of a resolution so far, repeats and placeholders included. */
export async function* replayResolveV2(
  api: ApiRequests,
  resolveId: string,
  turn: ResolveTurn,
  options: ResolveStreamOptions = {},
): AsyncGenerator<ResolveV2Event> {
  const query = new URLSearchParams({ turn_id: turn.turn_id, session_id: turn.session_id ?? '' });
  const path = `${route`/resolve/v2/${resolveId}`}?${query}`;
  for await (const event of openResolveV2Stream(api, 'GET', path, undefined, options)) {
    if (!belongsTo(event, resolveId, turn)) {
      throw new Error('Vextal progressive resolver replay returned an event for another turn');
    }
    yield event;
  }
}

/** How far the caller has been told of a resolution, over all of its streams. */
class Phases {
  started = false;
  terminal = false;

  /** Whether an event is news to the caller. "PENDING" only says that the resolution is still running. */
  admit(event: ResolveV2Event): boolean {
    if (this.terminal || failureCode(event) === 'PENDING' || (event.type === 'hot' && this.started)) return false;
    this.started = true;
    this.terminal = event.type !== 'hot';
    return true;
  }
}

function belongsTo(event: ResolveV2Event, resolveId: string, turn: ResolveTurn): boolean {
  return event.resolve_id === resolveId && event.turn_id === turn.turn_id;
}

function failureCode(event: ResolveV2Event): string | undefined {
  return event.type === 'failed' ? event.error.code : undefined;
}
