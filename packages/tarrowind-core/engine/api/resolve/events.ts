/** The events of the progressive resolver and how they are read from its newline-delimited JSON. */

import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';

interface EventFacts {
  resolve_id: string;
  turn_id: string;
  trace_id: string;
  account_id: string;
  project_id: string | null;
  timing: { total_ms: number; stages?: Record<string, number>; cache?: string };
  metrics: { db_calls: number };
  /** Without it, the payload's holds. */
  audit_id?: string | null;
}

/** The fast bundle ("hot") or the complete one ("full"). */
export interface ResolveV2BundleEvent extends EventFacts {
  type: 'hot' | 'full';
  payload: ResolvePayload;
}

export interface ResolveV2FailedEvent extends EventFacts {
  type: 'failed';
  error: { code: string; message: string; retryable: boolean };
}

export type ResolveV2Event = ResolveV2BundleEvent | ResolveV2FailedEvent;

const MAX_LINE_BYTES = 2 * 1024 * 1024;
const LINE_FEED = 0x0a;

export function readResolveV2Response(response: ServiceResponse): AsyncGenerator<ResolveV2Event> {
  return readNdjsonEvents(response.body, parseResolveV2Event);
}

/** Each line of a body as soon as it is whole. The body is released however the reading ends. */
export async function* readNdjsonEvents<Event>(
  body: AsyncIterable<Uint8Array> | null,
  parse: (value: unknown) => Event,
): AsyncGenerator<Event> {
  let empty = true;
  for await (const line of linesOf(body ?? [])) {
    empty = false;
    const text = line.trim();
    if (!text) continue;
    const value = parseJson(text);
    if (value === undefined) throw new Error('Vextal progressive resolver returned invalid NDJSON');
    yield parse(value);
  }
  if (empty) throw new Error('Vextal progressive resolver returned an empty response body');
}

/** Splits bytes, not text, and joins a line's pieces once: no byte is looked at again when more arrive. */
async function* linesOf(chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): AsyncGenerator<string> {
  let pieces: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of chunks) {
    for (let start = 0; start < chunk.length; ) {
      const lineFeed = chunk.indexOf(LINE_FEED, start);
      const end = lineFeed < 0 ? chunk.length : lineFeed;
      size += end - start;
      if (size > MAX_LINE_BYTES) throw new Error('Vextal progressive resolver returned an oversized event');
      pieces.push(chunk.subarray(start, end));
      start = end + 1;
      if (lineFeed < 0) break;
      yield Buffer.concat(pieces, size).toString();
      pieces = [];
      size = 0;
    }
  }
  if (size > 0) yield Buffer.concat(pieces, size).toString();
}

/** Checked by hand: a prompt hook waits for this, and must not wait for a schema library to load. */
export function parseResolveV2Event(value: unknown): ResolveV2Event {
  if (!isRecord(value)) throw new Error('Vextal progressive resolver returned a non-object event');
  if (!hasEventFacts(value)) throw new Error('Vextal progressive resolver returned a malformed event');
  if (value.type !== 'failed' && !value.payload) {
    throw new Error(`Vextal progressive resolver returned ${value.type} without a payload`);
  }
  if (value.type === 'failed' && !value.error) {
    throw new Error('Vextal progressive resolver returned failed without an error receipt');
  }
  return value as unknown as ResolveV2Event;
}

function hasEventFacts(event: Record<string, unknown>): boolean {
  const { type, resolve_id, turn_id, trace_id, account_id, project_id, timing, metrics } = event;
  return (
    (type === 'hot' || type === 'full' || type === 'failed') &&
    [resolve_id, turn_id, trace_id, account_id].every((id) => typeof id === 'string') &&
    (project_id === null || typeof project_id === 'string') &&
    isRecord(timing) &&
    typeof timing.total_ms === 'number' &&
    isRecord(metrics) &&
    typeof metrics.db_calls === 'number'
  );
}
