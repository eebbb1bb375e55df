/** Every way in which a run ends short of its answer. */
import type { RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { modelFailures } from '@tarrowind/shared/failures/tasks.ts';
import type { RunGuardEvent, TurnFailure } from './outcomes.ts';

/**
 * Names no run, as the constants below are shared between runs: the loop adds the `runId` when it
 * passes `guard` on. Without a `guard`, no guard event is sent.
 */
export interface Ending extends Pick<RunResult, 'status' | 'turnFailure' | 'toolFailure'> {
  reason: string;
  guard?: Omit<RunGuardEvent, 'runId'>;
}

/** Carries an ending from the step that met it up to the loop. */
export class RunEnded extends Error {
  readonly ending: Ending;

  constructor(ending: Ending) {
    // The reason doubles as the error's message, but the loop reads `ending`, which also carries
    // the status and the guard event.
    super(ending.reason);
    this.ending = ending;
  }
}

const ending = (status: Ending['status'], kind: RunGuardEvent['kind'], reason: string): Ending => ({
  status,
  reason,
  guard: { kind },
});
/**
 * For a state that the journal or a report leaves open. The status asks for attention instead of
 * calling the run failed, since the work may have been done.
 */
const uncertain = (reason: string) => ending('needs_attention', 'reconciliation_required', reason);
const invalidTool = (reason: string) => ending('needs_attention', 'invalid_tool', reason);
/**
 * Carries no guard event, so the caller learns of it from the result alone.
 */
const failed = (reason: string): Ending => ({ status: 'error', reason });

/**
 * The reasons also serve as keys: `isLasting` recognises some of these endings by their text. Two
 * endings that shared a reason could not be told apart there, and a result that was kept with an
 * older wording would no longer be recognised.
 */
export const ENDINGS = {
  turnLimit: ending('limited', 'turn_limit', 'The run reached its maximum model turns.'),
  tokenLimit: ending('limited', 'token_limit', 'The remaining token budget cannot cover another invocation.'),
  contextWindow: ending('limited', 'token_limit', 'The request exceeds the configured model context window.'),
  inputCost: ending('limited', 'cost_limit', 'The remaining cost budget cannot cover another invocation.'),
  outputCost: ending('limited', 'cost_limit', 'The remaining cost budget cannot cover another output token.'),
  outputLimit: ending('limited', 'token_limit', 'The model reached its output limit before completing the turn.'),

  cancelled: ending('aborted', 'cancelled', 'The run was cancelled.'),
  cancelledInTool: ending(
    'aborted',
    'cancelled',
    'The run was cancelled. Any pending tool effect must be reconciled before resuming.',
  ),

  unsafeReservation: failed('The invocation reservation is outside safe numeric limits.'),
  refused: failed('The model refused this request.'),
  internal: failed('The run stopped because an internal contract could not be satisfied.'),

  invocationUnknown: uncertain('The invocation journal could not confirm whether this request already ran.'),
  invocationPending: uncertain('A previous invocation is unconfirmed. Reconcile it before resuming this run.'),
  invocationState: uncertain('The journal returned an invalid invocation state.'),
  invocationMismatch: uncertain('The saved invocation does not match this run.'),
  continuationIncomplete: uncertain('The saved provider continuation is incomplete.'),
  reportUnconfirmed: uncertain(
    'Usage reporting is unconfirmed. Resume with the same run ID after restoring the reporting service.',
  ),
  usageIncomplete: uncertain(
    'The provider did not report complete token usage. Its reservation is retained; reconcile usage before continuing.',
  ),
  completionUnchecked: uncertain(
    'Completion could not be checked for unresolved work. Reconcile the original requests before continuing.',
  ),

  unexpectedCalls: invalidTool('The provider returned tool calls without a tool-call completion.'),
  missingCalls: invalidTool('The provider stopped for tools without supplying a completed tool call.'),
  unusableCall: invalidTool('A completed tool call failed validation. No tools in this turn were executed.'),

  noticeUnsaved: uncertain(
    'A tool call with invalid arguments was not executed, but saving that outcome was not confirmed.',
  ),
  toolUnknown: uncertain('The tool journal could not confirm whether this operation already ran.'),
  toolPending: uncertain('A previous tool operation is unconfirmed. It will not be replayed.'),
  toolState: uncertain('The journal returned an invalid tool state.'),
  toolMismatch: uncertain('The saved tool result does not match this operation.'),
  toolUnconfirmed: uncertain('The tool effect or its durable receipt is unconfirmed. It will not be replayed.'),
};

/**
 * Typed as a full record, so a new kind of turn failure does not compile until it has a text here.
 */
const TURN_FAILURES: Record<TurnFailure, string> = {
  receipt:
    'The model replied, but saving that completed turn was not confirmed. Nothing in the reply was acted on. Reconcile it before resuming.',
  reply:
    'The model’s reply could not be read as a valid response or tool call. Nothing in the reply was acted on. Reconcile it before resuming.',
  request: 'The provider request did not complete, so its outcome is unconfirmed. Reconcile it before resuming.',
};

export function turnFailed(turnFailure: TurnFailure): Ending {
  // The reason is for reading. `turnFailure` goes along so that a caller can tell the three cases
  // apart without matching the text.
  return { ...uncertain(TURN_FAILURES[turnFailure]), turnFailure };
}

/**
 * For usage that is already spent, unlike the limits in `ENDINGS`, which stop a call before it is
 * made.
 */
export function overran(kind: 'cost_limit' | 'token_limit'): Ending {
  return ending('limited', kind, 'Provider usage exceeded its reserved envelope; further execution was stopped.');
}

export function notPermitted(tool: string): Ending {
  return ending('needs_attention', 'permission_denied', `Permission was not granted for ${tool}.`);
}

/**
 * The reason holds the tool and the count, so it differs from run to run and cannot be looked up
 * in `LASTING`. `toolFailure` is what marks this ending as lasting.
 */
export function keptCallingWrongly(tool: string, count: number): Ending {
  return {
    status: 'needs_attention',
    reason: `The model could not form a valid call to ${tool} in ${count} attempts in a row. No tool in those turns was executed.`,
    guard: { kind: 'invalid_tool', count },
    toolFailure: 'invalid_calls',
  };
}

/**
 * The count goes only into the guard event. The reason stays a fixed text, which `LASTING` needs
 * in order to find it.
 */
export function keptRepeating(count: number): Ending {
  return { status: 'needs_attention', reason: modelFailures.repeatedTools, guard: { kind: 'repeated_tools', count } };
}

/** Besides errors and wrong calls. A journal that does not know its own operation may come from before an update. */
const LASTING = new Set<string | undefined>([
  modelFailures.repeatedTools,
  ENDINGS.unexpectedCalls.reason,
  ENDINGS.missingCalls.reason,
  ENDINGS.unusableCall.reason,
  ENDINGS.continuationIncomplete.reason,
  ENDINGS.invocationUnknown.reason,
  ENDINGS.invocationMismatch.reason,
  ENDINGS.toolUnknown.reason,
  ENDINGS.toolMismatch.reason,
]);

/** Whether what the run has recorded would lead it to the same end again. */
export function isLasting({ status, reason, toolFailure }: RunResult): boolean {
  // An unconfirmed report or a pending operation is not lasting, since that state can be settled
  // outside the run. A completed run has no reason, and `undefined` is not in the set, so it gives
  // false.
  return status === 'error' || toolFailure !== undefined || LASTING.has(reason);
}

/** The step's result. Its failure ends the run in this way, or as cancelled if that is why it failed. */
export async function orEnd<T>(signal: AbortSignal, onFailure: Ending, step: () => Promise<T>): Promise<T> {
  try {
    // The `await` is needed: a promise returned bare would reject after the `try` had been left,
    // and the caller would get the raw error.
    return await step();
  } catch {
    // The signal is read after the failure, so a step that broke because of a cancellation does
    // not count as, say, an unknown journal state. The step's own error is dropped, even if it was
    // a `RunEnded`.
    throw new RunEnded(signal.aborted ? ENDINGS.cancelled : onFailure);
  }
}
