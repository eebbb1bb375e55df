import { hasBundle, type ResolvePayload, readPayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { CODEX_ADDITIONAL_CONTEXT_MAX_BYTES } from '@tarrowind/shared/control-socket/protocol.ts';
import { bundleItemIds } from '../bundle/bundle-items.ts';
import { omitFastDelivered } from './after-fast.ts';
import { type FittedPhase, fitHookEnvelope } from './envelope.ts';
import type { ContextPhase } from './fit-body.ts';

export interface PhaseRequest {
  phase: ContextPhase;
  hotPayload: ResolvePayload | null;
  fullPayload: ResolvePayload | null;
  /** The model has seen the fast phase, so the full one must not repeat it. */
  hotCommitted: boolean;
  /** What the fast phase showed; every document of its payload when not given. */
  hotDocumentIds?: readonly string[] | undefined;
  task: string;
  host: string;
  hookResolveRef: string | null;
}

/**
 * One phase of a turn's context, fitted into the prompt hook's byte budget. The payloads may be just as the service
 * sent them; they are checked here and left untouched. Content that does not fit is dropped or cut, never an error.
 */
export function renderProgressivePhase(request: PhaseRequest): FittedPhase {
  const { phase, task, host, hookResolveRef } = request;
  const fitted = fitHookEnvelope(payloadToDeliver(request), task, host, {
    phase,
    hookResolveRef,
    maxAdditionalContextBytes: CODEX_ADDITIONAL_CONTEXT_MAX_BYTES,
  });
  if (fitted.outputBytes > CODEX_ADDITIONAL_CONTEXT_MAX_BYTES) {
    throw new Error('progressive hook output exceeds its UTF-8 byte budget');
  }
  return fitted;
}

function payloadToDeliver({ phase, hotPayload, fullPayload, hotCommitted, hotDocumentIds }: PhaseRequest) {
  const given = phase === 'hot' ? hotPayload : fullPayload;
  if (!hasBundle(given)) throw new Error(`progressive ${phase} payload is unavailable`);
  const payload = readPayload(given);
  if (phase === 'hot' || !hotCommitted || !hotPayload) return payload;

  const fast = readPayload(hotPayload);
  return omitFastDelivered(payload, fast, hotDocumentIds ?? bundleItemIds(fast));
}
