/** A run as the bytes of its file, and back. */
import { hasBundle, type ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import type { ResolvePhaseResult } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { fieldsOf, isFilled, isRecord, textsOf } from '@tarrowind/shared/json.ts';
import { parseDeliveryReports, parseDeliveryReservations } from '../deliveries/records.ts';
import { isFiniteNumber, isOptionalText, textOf } from '../requests/fields.ts';
import { isLookupKey } from '../requests/lookup-key.ts';
import { type RunRecord, type StoredRun, stateOf } from '../run.ts';

/**
 * `decodeRun` throws on any other number, and `readUnexpired` then deletes the file, so raising
 * this drops the runs already stored.
 */
const VERSION = 1;
/**
 * Each name is both the property read from the run and the key written to the file, and the order
 * here is their order in the file.
 */
const PAYLOAD_MEMBERS = ['hot_payload', 'full_payload', 'full_delivery_payload'] as const;

/** A run is written some ten times a turn, and most of its bytes, maybe megabytes, are payloads that never change. */
const encodedPayloads = new WeakMap<ResolvePayload, Buffer>();

/**
 * Returns the file in pieces, to be written one after another, so that the kept bytes of a payload
 * go out again without being serialised or joined into one large string.
 */
export function encodeRun(run: RunRecord): Buffer[] {
  // `state` is derived from the phases and `decodeRun` does not read it back. A `lookup` that is
  // undefined leaves no key at all.
  const before = JSON.stringify({
    version: VERSION,
    expires_at: run.expires_at,
    created_at: run.created_at,
    request_hash: run.request_hash,
    identity: run.identity,
    trace_id: run.trace_id,
    correlation_token: run.correlation_token,
    state: stateOf(run),
    hot: run.hot,
    hot_document_ids: run.hot_document_ids,
    full: run.full,
    failed: run.failed,
    v2_project_id: run.v2_project_id,
    lookup: run.lookup,
  });
  // A Set or a Map would serialise as `{}`, hence the arrays. The keys of the reservations are not
  // written, only their values.
  const after = JSON.stringify({
    delivery_claims: [...run.delivery_claims],
    delivery_reservations: [...run.delivery_reservations.values()],
    pending_delivery_reports: parseDeliveryReports(run.pending_delivery_reports),
  });
  // `before` loses its closing brace and `after` its opening one, which makes one object of the
  // pieces: `{"version":1,…` then `,"hot_payload":null` and the other payloads, then
  // `,"delivery_claims":[]…}`.
  return [
    Buffer.from(before.slice(0, -1)),
    ...PAYLOAD_MEMBERS.flatMap((member) => [Buffer.from(`,"${member}":`), encodePayload(run[member])]),
    Buffer.from(`,${after.slice(1)}`),
  ];
}

/** Fails unless this is the file of that run. A member that is damaged reads as one that is missing. */
export function decodeRun(value: unknown, resolveId: string): StoredRun {
  const file = fieldsOf(value);
  const { request_hash, expires_at, created_at, trace_id, correlation_token, v2_project_id, lookup } = file;
  const { resolve_id, turn_id, host, session_id } = fieldsOf(file.identity);
  const isOwn = file.version === VERSION && resolve_id === resolveId && isOptionalText(session_id);
  if (!isOwn || typeof request_hash !== 'string' || !isFiniteNumber(expires_at)) {
    throw new Error('invalid resolve run file');
  }
  // The spread members are left out when unusable, so that `makeRun` keeps its own value for them.
  // A key that is present but undefined would overwrite that value.
  return {
    expires_at,
    request_hash,
    identity: { resolve_id, turn_id: textOf(turn_id), host: textOf(host), session_id },
    ...(isFiniteNumber(created_at) && { created_at }),
    ...(isFilled(trace_id) && { trace_id }),
    ...(isFilled(correlation_token) && { correlation_token }),
    ...(isOptionalText(v2_project_id) && v2_project_id !== undefined && { v2_project_id }),
    ...(isLookupKey(lookup) && { lookup }),
    hot: phaseIn(file.hot),
    hot_document_ids: textsOf(file.hot_document_ids),
    full: phaseIn(file.full),
    failed: phaseIn(file.failed),
    hot_payload: payloadIn(file.hot_payload),
    full_payload: payloadIn(file.full_payload),
    full_delivery_payload: payloadIn(file.full_delivery_payload),
    delivery_claims: new Set(textsOf(file.delivery_claims)),
    delivery_reservations: parseDeliveryReservations(file.delivery_reservations),
    pending_delivery_reports: parseDeliveryReports(file.pending_delivery_reports),
  };
}

/**
 * The bytes are kept by object identity: a payload changed in place would still be written as it
 * first was, so a change needs a new object.
 */
function encodePayload(payload: ResolvePayload | null): Buffer {
  if (!payload) return Buffer.from('null');
  const bytes = encodedPayloads.get(payload) ?? lastingBuffer(JSON.stringify(payload));
  encodedPayloads.set(payload, bytes);
  return bytes;
}

/** `Buffer.from` cuts a short text's bytes from a shared block of 64 KB, which a kept payload would hold whole. */
function lastingBuffer(text: string): Buffer {
  // This memory is not zeroed, so its size must be exactly what `write` fills. That is the count
  // of bytes, not of characters: "é" takes two.
  const buffer = Buffer.allocUnsafeSlow(Buffer.byteLength(text));
  buffer.write(text);
  return buffer;
}

/**
 * Checks only that the member is an object. The cast vouches for nothing inside it.
 */
function phaseIn(member: unknown): ResolvePhaseResult | null {
  return isRecord(member) ? (member as unknown as ResolvePhaseResult) : null;
}

function payloadIn(member: unknown): ResolvePayload | null {
  return hasBundle(member) ? (member as ResolvePayload) : null;
}
