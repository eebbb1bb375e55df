import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import type { PhaseName, ResolvePhaseResult } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import type { FittedPhase } from '../../hook-text/envelope.ts';
import { renderProgressivePhase } from '../../hook-text/phase.ts';
import type { ResolveRun } from '../run.ts';

export interface DeliveryView {
  phase: ResolvePhaseResult | null;
  payload: ResolvePayload | null;
}

/** A hook asks for this view three times, to join, reserve and commit, and what it is made from never changes. */
const viewsAfterFast = new WeakMap<ResolveRun, DeliveryView>();

/** A phase as it would be delivered now: once the model has seen the fast one, the full one holds only what is new. */
export function deliveryView(
  run: ResolveRun,
  phase: PhaseName,
  hotCommitted = run.delivery_claims.has('phase:hot'),
): DeliveryView {
  if (phase === 'hot') return { phase: run.hot, payload: run.hot_payload };
  if (phase === 'failed') return { phase: run.failed, payload: null };
  const { full, full_payload, hot_payload } = run;
  if (!full || !full_payload) return { phase: null, payload: null };
  if (!hotCommitted || !hot_payload) return { phase: full, payload: run.full_delivery_payload ?? full_payload };
  const known = viewsAfterFast.get(run);
  if (known) return known;

  const fitted = renderProgressivePhase({
    phase: 'full',
    hotPayload: hot_payload,
    fullPayload: full_payload,
    hotCommitted,
    hotDocumentIds: run.hot_document_ids,
    task: run.request.task,
    host: run.identity.host,
    hookResolveRef: full.hook_resolve_ref ?? null,
  });
  const view = { phase: { ...full, ...fittedMembers(fitted) }, payload: fitted.payload };
  viewsAfterFast.set(run, view);
  return view;
}

/** The members of a phase that its fitting decides. */
export function fittedMembers({ body, requiredCoreComplete, capped, visibleDocumentIds }: FittedPhase) {
  return {
    rendered: body,
    required_core_complete: requiredCoreComplete,
    output_capped: capped,
    visible_document_ids: visibleDocumentIds,
  };
}
