/** Context for one turn: at once, or as a stream of a fast and a full phase that can be replayed by its id. */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import type { Row } from '../data/tables.ts';
import { found, json, Refusal, type Reply } from '../http/route.ts';
import { hotPart, type Payload, type Question, questionSchema } from '../resolver/payload.ts';
import { resolveContext } from '../resolver/resolve-context.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';
import { placeSchema, projectIdFor } from './rules/project-match.ts';

type Resolution = Row<'resolutions'>;

/**
 * The pair that a replay or report must repeat to reach a resolution. A session may be missing or
 * null.
 */
const turn = z.object({ turn_id: z.string().min(1), session_id: z.string().nullish() });
const oneShotRequest = placeSchema.extend(questionSchema.shape);
const streamRequest = oneShotRequest.extend({
  ...turn.shape,
  resolve_id: z.string().min(1),
  workspace_signals: placeSchema.nullish(),
});
const deliveryReport = turn.extend({
  outcome: z.enum(['inline_hot', 'inline_full', 'background_full', 'pending', 'failed', 'host_timeout']),
  latency_ms: z.number().min(0),
  visible_document_ids: z.array(z.string()).default([]),
  detail: z.record(z.string(), z.unknown()).default({}),
});

/**
 * Built into a replay while events are outstanding and never stored, so a later replay can end
 * with the real last event.
 */
const PENDING = { type: 'failed', error: { code: 'PENDING', message: 'still resolving', retryable: true } };

export const resolveEndpoints: Endpoint[] = [
  { method: 'POST', path: '/resolve', handle: resolveAtOnce },
  { method: 'POST', path: '/resolve/v2', handle: resolveInPhases },
  { method: 'GET', path: '/resolve/v2/:id', handle: replay },
  { method: 'POST', path: '/resolve/v2/:id/delivery', writes: 'work', handle: recordDelivery },
];

function resolveAtOnce(call: AccountCall): Reply {
  const started = performance.now();
  const request = oneShotRequest.parse(call.body);
  const payload = payloadFor(call, projectIdFor(call, request), request);
  return json({ ...payload, latency_ms: { total: Math.round(performance.now() - started) } });
}

/** A stream is stored for its replay, so private mode has none. A second POST of one id joins the first. */
function resolveInPhases(call: AccountCall): Reply {
  // The check comes before parsing, so even a malformed request gets the 404 here.
  if (!call.switches.resolveV2 || call.mode === 'private') {
    throw new Refusal(404, 'not_found', 'progressive resolve unavailable');
  }
  const request = streamRequest.parse(call.body);
  const known = call.store.get('resolutions', request.resolve_id);
  const resolution = known ? ownResolution(call, known, request) : startResolution(call, request);
  // The generator does nothing until its body is read. Parsing and the ownership check are done by
  // then, so their refusals can still set the status.
  return ndjson(eventsWhenReady(resolution, call.switches.breakAfterHot, call.signal));
}

/**
 * Works out both phases at once and stores them with the delay after which each is due. Stream and
 * replay then read the same row, and time alone decides what they may show.
 */
function startResolution(call: AccountCall, request: z.output<typeof streamRequest>): Resolution {
  const { hotDelayMs, fullDelayMs, hotPayload, resolveFailure } = call.switches;
  const startedAt = Date.now();
  // What the request itself sends wins over the workspace signals, even a null: a null
  // `git_remote` hides the one in the signals.
  const projectId = projectIdFor(call, { ...request.workspace_signals, ...request });
  const payload = payloadFor(call, projectId, request);
  const { audit_id } = payload;
  // A failure replaces only the last event; hot still goes out before it.
  const last = resolveFailure ? { type: 'failed', error: resolveFailure } : { type: 'full', audit_id, payload };
  // The larger delay keeps full from coming before hot: with 500 and 200, both are due at 500 ms.
  // The trace id is the second part of `traceparent`, so "00-abc-def-01" gives "abc"; without the
  // header the split has no second part and a random id is used. A missing session is stored as an
  // empty string, the form that `ownResolution` compares with.
  return call.store.put('resolutions', {
    id: request.resolve_id,
    account_id: call.account.id,
    user_id: call.user.id,
    project_id: projectId,
    turn_id: request.turn_id,
    session_id: request.session_id ?? '',
    trace_id: String(call.headers.traceparent).split('-')[1] ?? randomUUID(),
    started_at: startedAt,
    events: [
      { after_ms: hotDelayMs, event: { type: 'hot', audit_id, payload: hotPayload ?? hotPart(payload) } },
      { after_ms: Math.max(hotDelayMs, fullDelayMs), event: last },
    ],
  });
}

function payloadFor(call: AccountCall, projectId: string | null, question: Question): Payload {
  const { payload, tokensSaved } = resolveContext(call, call.account.id, projectId, question);
  // Private mode still gets its context but leaves no audit, so its savings are not recorded.
  if (call.mode !== 'private') {
    call.store.put('audits', { account_id: call.account.id, tokens_saved: tokensSaved });
  }
  return payload;
}

async function* eventsWhenReady(resolution: Resolution, breakAfterHot: boolean, signal: AbortSignal) {
  for (const { after_ms, event } of resolution.events) {
    // Counted from the stored start, not from this call. If full is due at 1,000 ms and a second
    // POST joins after 400, it gets hot at once and waits about 600 for full.
    const left = timeLeft(resolution, after_ms);
    // A timer can fire a millisecond early, and a report that follows the last event must find the run ended.
    if (left > 0) await sleep(left + 1, undefined, { signal });
    // Reports the planned delay, not the measured one, so a replay repeats the same line.
    yield line(resolution, event, after_ms);
    // Thrown after the first event has been yielded, so the reader gets hot and then a broken
    // stream.
    if (breakAfterHot) throw new Error('The stream was told to break.');
  }
}

/** Answers at once with what is ready, and says when more is to come. */
function replay(call: AccountCall): Reply {
  const resolution = ownResolution(call, call.store.get('resolutions', call.id), turn.parse(call.query));
  const ready = resolution.events.filter(({ after_ms }) => timeLeft(resolution, after_ms) <= 0);
  const lines = ready.map(({ event, after_ms }) => line(resolution, event, after_ms));
  // The pending line comes last and carries the time elapsed so far, as it has no planned delay.
  if (!hasEnded(resolution)) lines.push(line(resolution, PENDING, Date.now() - resolution.started_at));
  return ndjson(lines.join(''));
}

function recordDelivery(call: AccountCall): Reply {
  const report = deliveryReport.parse(call.body);
  const resolution = ownResolution(call, call.store.get('resolutions', call.id), report);
  // Only "inline_hot" has to wait for the end of the run; the other outcomes are accepted earlier
  // too.
  if (report.outcome === 'inline_hot' && !hasEnded(resolution)) {
    throw new Refusal(409, 'resolve_pending', 'the resolution has not ended yet');
  }
  call.store.put('deliveries', { ...report, resolve_id: resolution.id });
  return json({ ok: true });
}

function ownResolution(
  call: AccountCall,
  resolution: Resolution | undefined,
  asked: z.output<typeof turn>,
): Resolution {
  // All four must agree, so knowing an id is not enough. A missing resolution fails the first
  // comparison and gives the same 404 as a foreign one.
  const own =
    resolution?.account_id === call.account.id &&
    resolution.user_id === call.user.id &&
    resolution.turn_id === asked.turn_id &&
    resolution.session_id === (asked.session_id ?? '');
  return found(own ? resolution : undefined, 'resolution');
}

/**
 * Zero or less means due. Started at 1,000 with a delay of 300, an event has 100 ms left at 1,200.
 */
function timeLeft(resolution: Resolution, afterMs: number): number {
  return resolution.started_at + afterMs - Date.now();
}

function hasEnded(resolution: Resolution): boolean {
  return resolution.events.every(({ after_ms }) => timeLeft(resolution, after_ms) <= 0);
}

function line(resolution: Resolution, event: object, totalMs: number): string {
  const { id, turn_id, trace_id, account_id, project_id } = resolution;
  const measures = { timing: { total_ms: totalMs, cache: 'cold' }, metrics: { db_calls: 0 } };
  // The closing newline ends each event, so lines can be streamed singly or joined without a
  // separator.
  return `${JSON.stringify({ resolve_id: id, turn_id, trace_id, account_id, project_id, ...measures, ...event })}\n`;
}

function ndjson(body: Reply['body']): Reply {
  return { status: 200, headers: { 'content-type': 'application/x-ndjson' }, body };
}
