/** Learns from the service what became of a call's charge. Nothing here ever sends a model call. */
import { setTimeout as sleep } from 'node:timers/promises';
import { ageOf } from '@tarrowind/shared/age.ts';
import { countOrNull, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { CreditGateway } from '../../engine/identity/folder-identity.ts';
import { type CreditRecord, isOpenCreditState, isReasonCode } from './call-state.ts';
import { usdOf } from './catalogue.ts';
import { type CreditTaskHost, listCreditRecords, writeCreditRecord } from './records.ts';

/**
 * Milliseconds between repeated reads of a held call. They add up to 7.75 seconds, not counting
 * the reads themselves.
 */
export const defaultCreditInspectDelays: readonly number[] = [250, 500, 1000, 2000, 4000];

/**
 * A state outside this list makes the reply unusable, so a new one at the service shows up here as
 * an unreadable record.
 */
const SERVICE_STATES = ['held', 'settled', 'uncertain', 'released'] as const;
const UNAVAILABLE = 'Credit record unavailable';
const MAX_RECORD_BYTES = 65_536;
const READ_LIMIT_MS = 15_000;
const RECHECK_MS = 30_000;
const MAX_CHECK_TIMES = 4096;

/**
 * Holds neither ids nor the admitted and replied flags, so spreading a view over a stored record
 * leaves those as they were.
 */
type CreditInvocationView = Pick<CreditRecord, 'state' | 'chargedUsd' | 'inputTokens' | 'outputTokens' | 'reason'>;

/** The service's own record of a call; null when it has none. */
export async function readCreditInvocation(
  gateway: CreditGateway,
  sessionId: string,
  invocationId: string,
  signal?: AbortSignal,
): Promise<CreditInvocationView | null> {
  // Both ids become part of the request path, so they are checked before it is built.
  if (!isUuid(sessionId) || !isUuid(invocationId)) throw new Error('Invalid invocation');
  const path = `/agent/native/sessions/${sessionId}/model/invocations/${invocationId}`;
  const response = await gateway.send(path, { method: 'GET', signal });
  if (!response.ok) {
    await response.body?.cancel();
    // Having no record is an answer, not a failure: refreshed stores it under a different reason
    // than a read that went wrong.
    if (response.status === 404) return null;
    throw Object.assign(new Error(UNAVAILABLE), { status: response.status });
  }
  const bytes = await readBodyUpTo(response, MAX_RECORD_BYTES);
  // A reply over the limit is not parsed and ends in the same error as one without an invocation.
  const reply = bytes.length > MAX_RECORD_BYTES ? undefined : parseJson(bytes.toString());
  const invocation = isRecord(reply) ? reply.invocation : undefined;
  // A record of another call must not be booked under this one.
  if (!isRecord(invocation) || invocation.invocation_id !== invocationId) throw new Error(UNAVAILABLE);
  return viewOf(invocation);
}

function viewOf(invocation: Record<string, unknown>): CreditInvocationView {
  const state = SERVICE_STATES.find((known) => known === invocation.state);
  const charge = usdOf(invocation.actual_usd);
  // A settled call needs a readable charge of zero or more. Without this check NaN could enter the
  // record and spoil the sum shown to the user.
  if (!state || (state === 'settled' && !(Number.isFinite(charge) && charge >= 0))) throw new Error(UNAVAILABLE);
  // Only a settled call takes its amount from the service. Released is 0 whatever the amount says,
  // and held or uncertain stays null, meaning not known.
  return {
    state,
    chargedUsd: { settled: charge, released: 0, held: null, uncertain: null }[state],
    inputTokens: countOrNull(invocation.input_tokens),
    outputTokens: countOrNull(invocation.output_tokens),
    ...(isReasonCode(invocation.uncertain_reason) && { reason: invocation.uncertain_reason }),
  };
}

/** @param options.wait whether to give the service a few seconds to settle a call that it still holds */
export async function reconcileCreditRecord(
  host: CreditTaskHost,
  sessionId: string,
  invocationId: string,
  { wait, replied }: { wait?: boolean; replied?: boolean } = {},
): Promise<CreditRecord | null> {
  const listed = (await listCreditRecords(host)).find((record) => record.invocationId === invocationId);
  if (!listed) return null;
  // The flag can be set here but not cleared: a false from a caller that did not see the reply
  // leaves a stored true in place.
  let record: CreditRecord = { ...listed, ...(replied && { replied }) };
  // A final state is not asked about again; such a record is only written back, with the flag if
  // it is new.
  if (isOpenCreditState(record.state)) record = await refreshed(host, sessionId, record);
  for (const delay of wait ? host.inspectDelaysMs : []) {
    // Waiting helps only while the service holds the call. With the default delays, a call that is
    // held on the first two reads and settled on the third costs waits of 250 and 500 ms. An
    // uncertain or unreadable state ends the loop at once.
    if (record.state !== 'held') break;
    await sleep(delay);
    record = await refreshed(host, sessionId, record);
  }
  // Written once, after the last read, so the states seen in between are not stored. A failed
  // write reaches the caller.
  await writeCreditRecord(host, record);
  return record;
}

/**
 * Turns every failure, including a read that exceeds its 15 seconds, into the state "unreadable"
 * instead of throwing. That state counts as open, so a later reconciliation asks again.
 */
async function refreshed(host: CreditTaskHost, sessionId: string, record: CreditRecord): Promise<CreditRecord> {
  try {
    const gateway = await host.gateway();
    if (!gateway) throw new Error(UNAVAILABLE);
    const view = await readCreditInvocation(
      gateway,
      sessionId,
      record.invocationId,
      AbortSignal.timeout(READ_LIMIT_MS),
    );
    return { ...record, ...(view ?? { state: 'unreadable', reason: 'no_record' }) };
  } catch {
    return { ...record, state: 'unreadable', reason: 'record_unavailable' };
  }
}

/** @param checkedAt kept by the caller, so that a polled task asks about each call only twice a minute */
export async function reconcileCreditRecords(
  host: CreditTaskHost,
  sessionId: string,
  checkedAt: Map<string, number>,
): Promise<void> {
  for (const { state, invocationId } of await listCreditRecords(host)) {
    // A call not yet in the map counts as checked in 1970 and is therefore due immediately.
    if (!isOpenCreditState(state) || ageOf(checkedAt.get(invocationId) ?? 0) < RECHECK_MS) continue;
    // Noted before the request, so that an overlapping poll skips this call and a failed write is
    // not retried at once.
    checkedAt.set(invocationId, Date.now());
    await reconcileCreditRecord(host, sessionId, invocationId);
  }
  // Keeps the map from growing without end. Clearing it costs no more than one early check of each
  // call still open.
  if (checkedAt.size > MAX_CHECK_TIMES) checkedAt.clear();
}
