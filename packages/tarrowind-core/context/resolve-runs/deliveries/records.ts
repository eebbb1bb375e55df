/** The records of deliveries, and how they are read from a run file that may be damaged or another program's. */
import type { PhaseName } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { fieldsOf, textsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { countOf, isFiniteNumber, isOneOf } from '../requests/fields.ts';

/**
 * The length of this list is also the number of stored reservations that are read, one place for
 * each phase.
 */
export const PHASES = ['hot', 'full', 'failed'] as const;
/** The prompt hook, or the agent's tool server. */
export const OWNERS = ['hook', 'mcp'] as const;
export const OUTCOMES = ['inline_hot', 'inline_full', 'background_full', 'pending', 'failed', 'host_timeout'] as const;
/**
 * The upper bound for request ids, tokens and report ids alike, in UTF-16 units. A longer one
 * makes its whole record unreadable rather than being cut.
 */
export const MAX_ID_LENGTH = 160;

const MAX_STORED_REPORTS = 16;
const MAX_DOCUMENT_IDS = 500;
const MAX_DOCUMENT_ID_LENGTH = 200;

export type DeliveryOutcome = (typeof OUTCOMES)[number];

/** The sole right, for a short while, to show one phase to the model. */
export interface DeliveryReservation {
  phase: PhaseName;
  owner: (typeof OWNERS)[number];
  request_id: string;
  token: string;
  /**
   * Milliseconds as a whole number above the check for 0. Reading does not compare it with the
   * clock, so a reservation that has run out is still returned.
   */
  expires_at: number;
  /** The fast phase had been shown when this was made, so the full one leaves out what that held. */
  suppress_committed_hot: boolean;
}

/** What became of a phase, until the service has accepted it. */
export interface DeliveryReport {
  /** The claim that it settles. */
  id: string;
  outcome: DeliveryOutcome;
  latency_ms: number;
  visible_document_ids: string[];
  detail: DeliveryDetail;
  /**
   * Failed sends so far. The sender doubles its wait with each, from 1 second at 0 to 8 seconds at
   * 3, up to a minute.
   */
  attempts: number;
  /** 0 for at once. */
  next_attempt_at: number;
}

/**
 * The two flags and the elapsed time are there in each detail that is read. An optional field of
 * the wrong type is left out, so its absence means unknown and not false or 0.
 */
export interface DeliveryDetail {
  hook_trusted: boolean;
  tarrowind_used: boolean;
  canary_cohort?: string;
  fallback_path?: string;
  hot_output_bytes?: number;
  full_output_bytes?: number;
  client_elapsed_ms: number;
  required_core_complete?: boolean;
  output_capped?: boolean;
}

/**
 * Cuts to the last entries before checking them, so an unsound entry still uses up a place. The
 * Map is filled in stored order, which lets a later reservation of the same phase replace the
 * earlier one.
 */
export function parseDeliveryReservations(stored: unknown): Map<PhaseName, DeliveryReservation> {
  const reservations = lastEntries(stored, PHASES.length).flatMap((entry) => readReservation(entry) ?? []);
  return new Map(reservations.map((reservation) => [reservation.phase, reservation]));
}

export function parseDeliveryReports(stored: unknown): DeliveryReport[] {
  return lastEntries(stored, MAX_STORED_REPORTS).flatMap((entry) => readReport(entry) ?? []);
}

/**
 * The order matters: unsound and repeated ids go first, so they take no place under the cap. The
 * first occurrence of an id sets its position.
 */
export function cleanDocumentIds(ids: unknown): string[] {
  const sound = textsOf(ids).filter((id) => isTextOfLength(id, 1, MAX_DOCUMENT_ID_LENGTH));
  return [...new Set(sound)].slice(0, MAX_DOCUMENT_IDS);
}

/**
 * Builds a new object field by field, so unknown fields of the input never reach the report. Input
 * that holds no usable field still gives a full detail, with both flags false and the elapsed time
 * 0.
 */
export function readDeliveryDetail(given: unknown): DeliveryDetail {
  const detail = fieldsOf(given);
  const { canary_cohort, fallback_path, hot_output_bytes, full_output_bytes, required_core_complete, output_capped } =
    detail;
  // Spreading false adds nothing, which is how an optional field with the wrong type disappears
  // instead of being set to undefined.
  return {
    hook_trusted: detail.hook_trusted === true,
    tarrowind_used: detail.tarrowind_used === true,
    ...(typeof canary_cohort === 'string' && { canary_cohort: firstUnits(canary_cohort, 80) }),
    ...(typeof fallback_path === 'string' && { fallback_path: firstUnits(fallback_path, 120) }),
    ...(isFiniteNumber(hot_output_bytes) && { hot_output_bytes: countOf(hot_output_bytes) }),
    ...(isFiniteNumber(full_output_bytes) && { full_output_bytes: countOf(full_output_bytes) }),
    client_elapsed_ms: countOf(detail.client_elapsed_ms),
    ...(typeof required_core_complete === 'boolean' && { required_core_complete }),
    ...(typeof output_capped === 'boolean' && { output_capped }),
  };
}

/**
 * One bad field drops the whole reservation, since a claim with a guessed owner, token or end
 * could not be honoured. Only the suppress flag has a fallback: whatever is not exactly true
 * becomes false.
 */
function readReservation(entry: unknown): DeliveryReservation | undefined {
  const { phase, owner, request_id, token, expires_at, suppress_committed_hot } = fieldsOf(entry);
  if (!isOneOf(PHASES, phase) || !isOneOf(OWNERS, owner)) return undefined;
  if (!isTextOfLength(request_id, 8, MAX_ID_LENGTH) || !isTextOfLength(token, 24, MAX_ID_LENGTH)) return undefined;
  if (!isFiniteNumber(expires_at) || expires_at <= 0) return undefined;
  return {
    phase,
    owner,
    request_id,
    token,
    expires_at: Math.floor(expires_at),
    suppress_committed_hot: suppress_committed_hot === true,
  };
}

/**
 * Only the id, the outcome and the latency can make a report unreadable. The rest falls back to
 * neutral values, so a report without a usable next attempt gets 0 and is due at once.
 */
function readReport(entry: unknown): DeliveryReport | undefined {
  const { id, outcome, latency_ms, visible_document_ids, detail, attempts, next_attempt_at } = fieldsOf(entry);
  if (!isTextOfLength(id, 0, MAX_ID_LENGTH) || !isOneOf(OUTCOMES, outcome) || !isFiniteNumber(latency_ms)) {
    return undefined;
  }
  return {
    id,
    outcome,
    latency_ms: countOf(latency_ms),
    visible_document_ids: cleanDocumentIds(visible_document_ids),
    detail: readDeliveryDetail(detail),
    attempts: countOf(attempts),
    next_attempt_at: countOf(next_attempt_at),
  };
}

/**
 * A shorter array comes back whole. The count must be above 0, because slice(-0) would return all
 * entries.
 */
function lastEntries(stored: unknown, count: number): unknown[] {
  return Array.isArray(stored) ? stored.slice(-count) : [];
}

function isTextOfLength(value: unknown, min: number, max: number): value is string {
  return typeof value === 'string' && value.length >= min && value.length <= max;
}
