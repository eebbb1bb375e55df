/** What the service's events make of a run. */
import type { ResolveError } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import type { ResolveV2BundleEvent, ResolveV2Event } from '../../../engine/api/resolve/events.ts';
import { renderProgressivePhase } from '../../hook-text/phase.ts';
import { fittedMembers } from '../deliveries/view.ts';
import { failurePhase } from '../failures.ts';
import { formatHookReference } from '../requests/tokens.ts';
import { hasEnded, type ResolveRun } from '../run.ts';

/** Fails for an event of another turn, account or project: its content must not reach this agent. */
export function checkBoundary({ identity, context }: ResolveRun, event: ResolveV2Event): void {
  if (event.resolve_id !== identity.resolve_id || event.turn_id !== identity.turn_id) {
    throw new Error('progressive resolver event identity mismatch');
  }
  if (event.account_id !== context.accountId) throw new Error('progressive resolver event account boundary mismatch');
  if (context.projectId && event.project_id !== context.projectId) {
    throw new Error('progressive resolver event project boundary mismatch');
  }
}

/** Fits the event's payload for the hook, and tells whether the phase was new. One that fails leaves no trace. */
export function addPhase(run: ResolveRun, event: ResolveV2BundleEvent): boolean {
  const { type, payload, timing } = event;
  if (!payload) throw new Error(`${type} event had no resolve payload`);
  if (run[type]) return false;

  const { resolve_id, turn_id, host } = run.identity;
  const hookResolveRef = formatHookReference({ resolveId: resolve_id, token: run.correlation_token });
  const fitted = renderProgressivePhase({
    phase: type,
    hotPayload: type === 'hot' ? payload : null,
    fullPayload: type === 'full' ? payload : null,
    hotCommitted: false,
    task: run.request.task,
    host,
    hookResolveRef,
  });
  run[type] = {
    type,
    resolve_id,
    turn_id,
    trace_id: run.trace_id,
    audit_id: event.audit_id ?? payload.audit_id ?? null,
    completed_at: new Date().toISOString(),
    timing_ms: timing.total_ms,
    stages: timing.stages ?? null,
    metrics: event.metrics,
    error: null,
    hook_resolve_ref: hookResolveRef,
    ...fittedMembers(fitted),
  };
  if (type === 'hot') {
    run.hot_payload = fitted.payload;
    run.hot_document_ids = fitted.visibleDocumentIds;
  } else {
    run.full_payload = payload;
    run.full_delivery_payload = fitted.payload;
  }
  return true;
}

/** Tells whether the failure counted: not once the run has ended. A fast phase stays available. */
export function addFailure(run: ResolveRun, error: ResolveError): boolean {
  if (hasEnded(run)) return false;
  run.failed = { ...failurePhase(run.identity, run.trace_id, error), audit_id: run.hot?.audit_id ?? null };
  return true;
}
