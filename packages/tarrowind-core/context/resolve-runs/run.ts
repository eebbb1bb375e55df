/** One turn's request for context, and all that has come of it. */
import { randomUUID } from 'node:crypto';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import type {
  PhaseName,
  ResolvePhaseResult,
  ResolveRunRef,
  ResolveRunSnapshot,
} from '@tarrowind/shared/control-socket/resolve-replies.ts';
import type { ApiRequestOptions } from '../../engine/api/requests.ts';
import type { ServiceAccess } from './context-provider.ts';
import type { DeliveryReport, DeliveryReservation } from './deliveries/records.ts';
import type { ResolveLookupKey } from './requests/lookup-key.ts';
import { newCorrelationToken } from './requests/tokens.ts';

/** A run lives this long after its creation or its last phase. */
export const RUN_LIFETIME_MS = 15 * 60_000;

/** What outlives the process, under the names of the run file. */
export interface RunRecord {
  expires_at: number;
  created_at: number;
  request_hash: string;
  identity: ResolveRunRef;
  trace_id: string;
  correlation_token: string;
  hot: ResolvePhaseResult | null;
  hot_document_ids: string[];
  full: ResolvePhaseResult | null;
  failed: ResolvePhaseResult | null;
  /** The project that the service was first asked for. A resumed run asks the same, whatever it learned since. */
  v2_project_id: string | null;
  lookup: ResolveLookupKey | undefined;
  /** As fitted for delivery. */
  hot_payload: ResolvePayload | null;
  /** As received; it never changes. */
  full_payload: ResolvePayload | null;
  full_delivery_payload: ResolvePayload | null;
  /** The deliveries that are recorded, such as "phase:hot". They only grow. */
  delivery_claims: Set<string>;
  delivery_reservations: Map<PhaseName, DeliveryReservation>;
  pending_delivery_reports: DeliveryReport[];
}

/** What every run file holds. Older files lack some of the rest. */
export type StoredRun = Pick<RunRecord, 'expires_at' | 'request_hash' | 'identity'> & Partial<RunRecord>;

export interface ResolveRun extends RunRecord {
  request: { task: string; plugin_version?: string | undefined };
  context: ServiceAccess;
  readonly cancellation: AbortController;
  /** Called on every change. */
  readonly waiters: Set<() => void>;
}

/** A run from its stored record, with a new run's values for whatever that lacks. */
export function makeRun(stored: StoredRun, request: ResolveRun['request'], context: ServiceAccess): ResolveRun {
  return {
    created_at: Date.now(),
    trace_id: randomUUID(),
    correlation_token: newCorrelationToken(),
    hot: null,
    hot_document_ids: [],
    full: null,
    failed: null,
    v2_project_id: context.projectId,
    lookup: undefined,
    hot_payload: null,
    full_payload: null,
    full_delivery_payload: null,
    delivery_claims: new Set(),
    delivery_reservations: new Map(),
    pending_delivery_reports: [],
    ...stored,
    request,
    context,
    cancellation: new AbortController(),
    waiters: new Set(),
  };
}

export function stateOf({ hot, full, failed }: RunRecord): ResolveRunSnapshot['state'] {
  if (full) return 'full';
  if (failed) return 'failed';
  return hot ? 'hot' : 'running';
}

export function hasEnded({ full, failed }: RunRecord): boolean {
  return full !== null || failed !== null;
}

export function snapshot(run: ResolveRun, joined: boolean, phase: ResolvePhaseResult | null): ResolveRunSnapshot {
  return {
    resolve_id: run.identity.resolve_id,
    turn_id: run.identity.turn_id,
    trace_id: run.trace_id,
    state: stateOf(run),
    joined,
    hot_ready: run.hot !== null,
    full_ready: run.full !== null,
    phase,
  };
}

/** In whose name a run speaks to the service. */
export function callerOf({ context, identity, request }: ResolveRun): ApiRequestOptions {
  return { accountId: context.accountId, agentKind: identity.host, agentVersion: request.plugin_version ?? 'dev' };
}
