/** One stream of the progressive resolver, from the request to its last event. */
import { randomBytes } from 'node:crypto';
import { within } from '@tarrowind/shared/async/within.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { Attempt } from '../attempt.ts';
import { clipText, refusedRequest, summarizeHttpError } from '../errors.ts';
import { type ApiRequestOptions, type ApiRequests, MAX_ERROR_TEXT } from '../requests.ts';
import { type ResolveV2Event, readResolveV2Response } from './events.ts';

export interface ResolveStreamOptions extends Omit<ApiRequestOptions, 'includeAccount' | 'maxRetries'> {
  traceId?: string | undefined;
  /** For whom somebody waits: in a known outage it is tried only once. */
  onceInOutage?: boolean;
  /** The caller itself asks again after an outage. */
  asksAgain?: boolean;
}

const NDJSON = 'application/x-ndjson';

/**
 * Asks once and yields the events as they come. The time-out covers the whole stream, and before it the renewal of an
 * expired token, which in an outage may hang as well.
 */
export async function* openResolveV2Stream(
  api: ApiRequests,
  method: 'GET' | 'POST',
  path: string,
  body: unknown,
  options: ResolveStreamOptions,
): AsyncGenerator<ResolveV2Event> {
  const prepared = await within(
    api.timeoutMs(options),
    api.prepare(method, path, body, NDJSON, options),
    'Your sign-in could not be renewed in time. Check your internet connection and try again.',
  );
  const { url, init, accountId } = prepared;
  if (options.traceId) init.headers.traceparent = traceparent(options.traceId);
  const attempt = new Attempt(url, api.timeoutMs(options), options.signal);
  try {
    const response = await api.sendWithToken(prepared, () =>
      attempt.send(init).catch((failure) => {
        throw attempt.noReply(failure);
      }),
    );
    const { status } = response;
    if (!response.ok) {
      const text = await response.text().catch(() => '');
      const reply = parseJson(text);
      const refusal = await api.noteAuthOutcome(status, reply, accountId);
      throw refusedRequest(method, path, status, refusalText(status, reply, text), refusal);
    }
    if (!response.headers.get('content-type')?.toLowerCase().includes(NDJSON)) {
      await response.body?.cancel().catch(() => {});
      throw new Error('Vextal progressive resolver returned an unexpected response type');
    }
    await api.noteAuthOutcome(status, null, accountId);
    yield* readResolveV2Response(response);
  } catch (failure) {
    // A body that breaks off fails as `fetch` does.
    throw failure instanceof TypeError ? attempt.noReply(failure) : failure;
  } finally {
    attempt.end();
  }
}

/** W3C Trace Context, sampled. */
function traceparent(traceId: string): string {
  const digits = traceId.replaceAll('-', '').toLowerCase();
  const trace = /^[0-9a-f]{32}$/.test(digits) ? digits : sha256Hex(traceId).slice(0, 32);
  return `00-${trace}-${randomBytes(8).toString('hex')}-01`;
}

function refusalText(status: number, reply: unknown, text: string): string {
  if (status >= 500) return `HTTP ${status} (upstream response suppressed)`;
  const error = isRecord(reply) ? reply.error : undefined;
  const said = (isRecord(error) ? [error.message, error.code] : [error]).find((it) => it && typeof it === 'string');
  return typeof said === 'string' ? clipText(said, MAX_ERROR_TEXT) : summarizeHttpError(status, text);
}
