/** What a coding agent's prompt hook does with the app, whichever agent it serves. */
import { randomUUID } from 'node:crypto';
import {
  tarrowindCommitResolveDelivery,
  tarrowindReportResolveDelivery,
  tarrowindReserveResolveDelivery,
  tarrowindResolveJoin,
  tarrowindResolveStart,
  tarrowindResolveTake,
  tarrowindStatus,
} from '@tarrowind/shared/control-socket/calls.ts';
import { resolvedContextEnvelope } from '@tarrowind/shared/control-socket/resolve-envelope.ts';
import type {
  ReservationResult,
  ResolvePhaseResult,
  ResolveRunRef,
  ResolveRunSnapshot,
} from '@tarrowind/shared/control-socket/resolve-replies.ts';

const TURN_DEADLINE_MS = 8000;
/** More than the client's own limits, so that a busy computer makes this hook slow rather than wrong. */
const PATIENT = { timeoutMs: TURN_DEADLINE_MS };

export interface Turn {
  host: string;
  session_id: string | undefined;
  turn_id: string;
  /** The user's prompt. */
  task: string;
  cwd: string;
}

/** Hands a phase, in its envelope, to the model. */
export type Show = (text: string) => void;

/**
 * Shows the turn's fast phase as soon as it is there, and then its full one. Answers nothing when the full phase was
 * shown, and otherwise a sentence that says why it was not.
 */
export async function deliverContext(turn: Turn, show: Show): Promise<string | undefined> {
  const startedAt = Date.now();
  const deadline = startedAt + TURN_DEADLINE_MS;
  const started = await tarrowindResolveStart<ResolveRunSnapshot>(
    {
      ...turn,
      deadline_at: new Date(deadline).toISOString(),
    },
    PATIENT,
  );
  if (!started) return whyNoAnswer();
  if (started.phase?.error) return failureSentence(started.phase);

  const ref = { resolve_id: started.resolve_id, turn_id: turn.turn_id, host: turn.host, session_id: turn.session_id };
  const untilDeadline = () => ({ ...ref, wait_ms: deadline - Date.now() });
  const first = await tarrowindResolveTake<ResolveRunSnapshot>(untilDeadline());
  if (first?.phase?.type === 'hot') await deliverPhase(ref, first.phase, startedAt, show);

  const last = await tarrowindResolveJoin<ResolveRunSnapshot>(untilDeadline());
  if (!last) return whyNoAnswer();
  if (last.phase) return deliverPhase(ref, last.phase, startedAt, show);
  await tarrowindReportResolveDelivery({ ...ref, ...aboutThisHook(startedAt), outcome: 'host_timeout' });
  return `Vextal did not answer within ${TURN_DEADLINE_MS / 1000} seconds. Try again.`;
}

async function deliverPhase(ref: ResolveRunRef, ready: ResolvePhaseResult, startedAt: number, show: Show) {
  const { type } = ready;
  const asked = { ...ref, phase: type };
  const reservation = await tarrowindReserveResolveDelivery<ReservationResult>(
    {
      ...asked,
      owner: 'hook',
      request_id: randomUUID(),
    },
    PATIENT,
  );
  const commit = (result: object) =>
    tarrowindCommitResolveDelivery(
      {
        ...asked,
        ...aboutThisHook(startedAt),
        reservation_token: reservation?.reservation_token,
        ...result,
      },
      PATIENT,
    );

  if (type === 'failed') {
    await commit({ outcome: 'failed' });
    return failureSentence(ready);
  }
  if (!reservation) return whyNoAnswer();
  // The reserved text counts, not the one seen before: another hook may have shown the fast phase meanwhile.
  const { phase, status } = reservation;
  if (status === 'unavailable') return 'Tarrowind could not record the delivery. Check that the disk is not full.';
  if (!phase) return 'Another hook has taken the context of this turn.';
  if (phase.output_capped || phase.required_core_complete === false) {
    await commit({ outcome: 'failed' });
    return "The project's required context is incomplete or too long for a hook, so none of it was delivered.";
  }
  const text = resolvedContextEnvelope(type, phase.rendered ?? '', phase.hook_resolve_ref);
  show(text);
  await commit({
    outcome: `inline_${type}`,
    visible_document_ids: phase.visible_document_ids,
    output_bytes: Buffer.byteLength(text),
  });
  return undefined;
}

function aboutThisHook(startedAt: number) {
  return { hook_trusted: true, tarrowind_used: true, hook_latency_ms: Date.now() - startedAt };
}

function failureSentence({ error }: ResolvePhaseResult): string {
  return `The context could not be fetched: ${error?.message}`;
}

/** The client answers nothing alike for an absent app and for a refusal; the app's status tells them apart. */
async function whyNoAnswer(): Promise<string> {
  const status = await tarrowindStatus();
  if (!status) return 'Tarrowind is not running. Start it and try again.';
  if (status.auth.state !== 'ok')
    return 'Tarrowind is not signed in. Sign in from its window, or as `npm start` tells you, and try again.';
  return 'Tarrowind did not take the request. The prompt may be over 64 KiB; otherwise its log says why.';
}
