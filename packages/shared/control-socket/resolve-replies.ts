/** What the `resolve.` methods answer to the agents' hooks and tools. */
import type { ResolvePayload } from '../app-records/resolve-payload.ts';

export type PhaseName = 'hot' | 'full' | 'failed';

export interface ResolveError {
  code: string;
  message: string;
  retryable: boolean;
}

/** Names a run. A session that is null and one that is absent are not the same. */
export interface ResolveRunRef {
  resolve_id: string;
  turn_id: string;
  host: string;
  session_id?: string | null | undefined;
}

/** One phase of a run. The optional members are those that a failure lacks. */
export interface ResolvePhaseResult {
  type: PhaseName;
  resolve_id: string;
  turn_id: string;
  trace_id: string;
  audit_id: string | null;
  /** The text for the model, without its envelope. */
  rendered: string | null;
  completed_at: string;
  timing_ms: number | null;
  stages: object | null;
  metrics: object | null;
  error: ResolveError | null;
  required_core_complete?: boolean;
  output_capped?: boolean;
  /** Lets the agent's tools find this run without knowing its session. */
  hook_resolve_ref?: string;
  visible_document_ids?: string[];
}

export interface ResolveRunSnapshot {
  resolve_id: string;
  turn_id: string;
  trace_id: string;
  state: 'running' | PhaseName;
  /** The run was there before this request. */
  joined: boolean;
  hot_ready: boolean;
  full_ready: boolean;
  phase: ResolvePhaseResult | null;
}

export interface ReservationResult {
  status: 'reserved' | 'delivered' | 'busy' | 'unavailable';
  reservation_token: string | null;
  expires_at: number | null;
  retry_after_ms: number;
  phase: ResolvePhaseResult | null;
  result: ResolvePayload | null;
}

export interface LateReservationResult extends ReservationResult {
  /** The earlier run, against which the caller commits or releases. */
  source: ResolveRunRef | null;
}

export interface ReuseResult {
  status: 'reused' | 'pending' | 'failed' | 'miss' | 'mismatch' | 'ambiguous';
  resolve_id: string | null;
  turn_id: string | null;
  session_id: string | null;
  trace_id: string | null;
  phase: 'hot' | 'full' | null;
  required_core_complete: boolean | null;
  output_capped: boolean | null;
  result: ResolvePayload | null;
  error: ResolveError | null;
}
