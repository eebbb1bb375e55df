import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { CODEX_ADDITIONAL_CONTEXT_MAX_BYTES } from '@tarrowind/shared/control-socket/protocol.ts';
import { resolvedContextEnvelope } from '@tarrowind/shared/control-socket/resolve-envelope.ts';
import { fits, HOOK_BODY_MAX_BYTES } from './budget.ts';
import { type ContextPhase, type FittedBody, fitHookBody, nothingDelivered } from './fit-body.ts';

const ENVELOPE_FLOOR_BYTES = 256;

export interface FittedPhase {
  /** The whole envelope, as the hook will write it. */
  rendered: string;
  /** What is stored and handed to the hook. */
  body: string;
  /** The delivery is degraded: its required core is incomplete, or nothing fitted. */
  capped: boolean;
  requiredCoreComplete: boolean;
  /** The UTF-8 size of `rendered`. */
  outputBytes: number;
  visibleDocumentIds: string[];
  /** What was delivered; it shares nothing with the payload that was given. */
  payload: ResolvePayload;
}

export interface EnvelopeOptions {
  phase?: ContextPhase;
  hookResolveRef?: string | null;
  maxAdditionalContextBytes?: number;
}

/** Fits a payload into the bytes that the envelope leaves of the hook's budget. */
export function fitHookEnvelope(
  payload: ResolvePayload,
  task: string,
  host: string,
  options: EnvelopeOptions = {},
): FittedPhase {
  const { phase = 'full', hookResolveRef, maxAdditionalContextBytes = CODEX_ADDITIONAL_CONTEXT_MAX_BYTES } = options;
  const wrap = (body: string) => resolvedContextEnvelope(phase, body, hookResolveRef);
  const budget = Math.min(
    CODEX_ADDITIONAL_CONTEXT_MAX_BYTES,
    Math.max(ENVELOPE_FLOOR_BYTES, Math.floor(maxAdditionalContextBytes)),
  );
  const room = Math.max(0, budget - Buffer.byteLength(wrap('')));

  const fitted = fitHookBody(payload, task, host, Math.min(HOOK_BODY_MAX_BYTES, room), phase);
  const envelope = wrap(fitted.rendered);
  if (fits(envelope, budget)) return phaseOf(envelope, fitted);

  const notice = nothingDelivered(payload);
  const noticeEnvelope = wrap(notice.rendered);
  if (!fits(noticeEnvelope, budget)) throw new Error('progressive hook envelope exceeds its UTF-8 byte budget');
  return { ...phaseOf(noticeEnvelope, notice), requiredCoreComplete: false };
}

function phaseOf(envelope: string, { rendered, capped, visibleDocumentIds, payload }: FittedBody): FittedPhase {
  return {
    rendered: envelope,
    body: rendered,
    capped,
    requiredCoreComplete: payload.bundle.required_core_status?.complete !== false,
    outputBytes: Buffer.byteLength(envelope),
    visibleDocumentIds: [...visibleDocumentIds],
    payload: structuredClone(payload),
  };
}
