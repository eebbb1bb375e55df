import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { bundleDocuments, bundleItemIds, requiredCoreIds } from '../bundle/bundle-items.ts';
import { CONTEXT_EXCEEDED, fits, HOOK_BODY_MAX_BYTES, hookRenderer, leastBytes, type Selection } from './budget.ts';
import { greedyFill } from './greedy-fill.ts';
import { MORE_PINNED, mandatoryContextWithin } from './mandatory-context.ts';
import { mandatoryOnlyCandidate, markRequiredCoreUndelivered, stripToMandatory } from './reductions.ts';

/** Less than any form writes around a document, and enough to refuse thousands of empty ones unrendered. */
const LEAST_MARKUP_BYTES = 20;

export type ContextPhase = 'hot' | 'full';

export interface FittedBody extends Selection {
  rendered: string;
  /** The delivery is degraded: its required core is incomplete, or nothing fitted. */
  capped: boolean;
}

/**
 * The most of a payload that fits a budget of UTF-8 bytes: all of it; else the mandatory content with as many
 * documents as fit; else the core with as many pins as fit, in their shortest form. Nothing optional joins an
 * incomplete core.
 */
export function fitHookBody(
  payload: ResolvePayload,
  task: string,
  host: string,
  budget = HOOK_BODY_MAX_BYTES,
  phase: ContextPhase = 'full',
): FittedBody {
  const render = hookRenderer(payload, task, host);
  const documents = bundleDocuments(payload.bundle);
  if (documents.reduce((sum, document) => sum + leastBytes(document) + LEAST_MARKUP_BYTES, 0) <= budget) {
    const rendered = render(payload);
    if (fits(rendered, budget)) return { rendered, capped: false, visibleDocumentIds: bundleItemIds(payload), payload };
  }

  const hasMandatory = requiredCoreIds(payload).length > 0 || Boolean(payload.bundle.pinned?.length);
  const mandatory = hasMandatory ? mandatoryOnlyCandidate(payload, budget) : undefined;
  const degraded = mandatory?.payload.bundle.required_core_status?.complete === false;

  if (!degraded) {
    const filled = greedyFill(payload, task, host, budget, phase !== 'hot');
    const rendered = render(filled.payload);
    if (fits(rendered, budget)) return { rendered, capped: false, ...filled };
  }
  if (mandatory) {
    const rendered = mandatoryContextWithin(mandatory.payload, budget);
    const [given, shown] = [payload, mandatory.payload].map(({ bundle }) => bundle.pinned?.length ?? 0);
    const telling = rendered + (phase === 'full' && given !== shown ? MORE_PINNED : '');
    for (const text of [telling, rendered])
      if (fits(text, budget)) return { rendered: text, capped: degraded, ...mandatory };
  }
  return nothingDelivered(payload);
}

export function nothingDelivered(payload: ResolvePayload): FittedBody {
  return {
    rendered: CONTEXT_EXCEEDED,
    capped: true,
    visibleDocumentIds: new Set(),
    payload: markRequiredCoreUndelivered(stripToMandatory(payload)),
  };
}
