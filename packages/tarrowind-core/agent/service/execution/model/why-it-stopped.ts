/** Turns the loop's endings and the providers' failures into what the user reads. */
import { failureFacts, isEndpointUnavailable, isStatusBetween } from '@tarrowind/shared/agent/errors.ts';
import type { GuardLimit, RunResult, RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { modelFailures, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { ENDINGS } from '../../../run-loop/endings.ts';
import type { RunGuardEvent } from '../../../run-loop/outcomes.ts';

export interface Explanation {
  text: Sentence;
  cause?: RunStopCause | undefined;
}

/**
 * Looked up by the exact reason text that the loop gives. The repeated-tools sentence serves as
 * its own key, and both cost endings share one sentence.
 */
const SENTENCE_OF_REASON = new Map([
  [ENDINGS.tokenLimit.reason, modelFailures.tokenLimit],
  [ENDINGS.contextWindow.reason, modelFailures.contextWindow],
  [ENDINGS.inputCost.reason, modelFailures.costLimit],
  [ENDINGS.outputCost.reason, modelFailures.costLimit],
  [modelFailures.repeatedTools, modelFailures.repeatedTools],
  [ENDINGS.reportUnconfirmed.reason, taskFailures.usageUnconfirmed],
  [ENDINGS.usageIncomplete.reason, taskFailures.usageIncomplete],
]);

/**
 * Guard kinds without an entry yield no limit, and explainResult then returns the sentence without
 * a cause.
 */
const LIMIT_OF_GUARD: Partial<Record<RunGuardEvent['kind'], GuardLimit>> = {
  turn_limit: 'turns',
  token_limit: 'tokens',
  cost_limit: 'cost',
  repeated_tools: 'repeated_steps',
};

/** For a result that neither completed nor was stopped, when no failure on the way has explained it. */
export function explainResult(result: RunResult, guard: RunGuardEvent['kind'] | undefined): Explanation {
  // The order decides: an unreadable reply or an unsaved turn comes before an invalid tool call,
  // and the reason text counts only when none of these is set.
  const { status, reason = '', turnFailure, toolFailure } = result;
  if (turnFailure === 'reply')
    return { text: taskFailures.unreadableReply, cause: { reason: 'model_reply_unreadable' } };
  if (turnFailure === 'receipt') return { text: taskFailures.unsavedTurn, cause: { reason: 'turn_not_saved' } };
  if (toolFailure) return { text: taskFailures.invalidToolCalls, cause: { reason: 'tool_call_invalid' } };

  const text = SENTENCE_OF_REASON.get(reason) ?? taskFailures.didNotComplete;
  if (reason === ENDINGS.reportUnconfirmed.reason) return { text, cause: { reason: 'usage_unconfirmed' } };
  // Example: status 'limited' with the input-cost reason and the guard 'cost_limit' gives the cost
  // sentence and the limit 'cost'. With another status, and no repeated tools, a guard seen on the
  // way is not named as the cause.
  const limit = (status === 'limited' || reason === modelFailures.repeatedTools) && guardLimit(guard, reason);
  return limit ? { text, cause: { reason: 'guard_limit', limit } } : { text };
}

/**
 * The reason is asked before the guard, because workOnTask passes the last guard event it saw,
 * which need not be the one that ended the run.
 */
function guardLimit(guard: RunGuardEvent['kind'] | undefined, reason: string): GuardLimit | undefined {
  if (reason === ENDINGS.contextWindow.reason) return 'context_window';
  if (reason === ENDINGS.outputLimit.reason) return 'output';
  return guard && LIMIT_OF_GUARD[guard];
}

/**
 * An unavailable endpoint takes precedence as the cause, whatever sentence was chosen.
 */
export function explainProviderFailure(failure: unknown): Explanation {
  const text = providerErrorMessage(failure);
  if (isEndpointUnavailable(failure)) return { text, cause: { reason: 'endpoint_unavailable' } };
  // Recognises a malformed reply by the very sentence that providerErrorMessage returns for it, so
  // the two must keep using the same constant.
  return text === taskFailures.unreadableReply ? { text, cause: { reason: 'model_reply_unreadable' } } : { text };
}

/** Never the provider's own words: they may quote the key. */
function providerErrorMessage(failure: unknown): Sentence {
  // The status counts only for the code 'provider_error'. There a 503 gives the server sentence, a
  // 429 the rate-limit one, and a status outside the listed cases and the 5xx range the general
  // connection sentence.
  const { code, status } = failureFacts(failure);
  if (code === 'malformed_reply') return taskFailures.unreadableReply;
  if (code !== 'provider_error') return taskFailures.connectionTurnFailed;
  switch (status) {
    case 401:
    case 403:
      return modelFailures.keyRejected;
    case 404:
      return modelFailures.notFound;
    case 400:
    case 413:
    case 422:
      return modelFailures.requestRejected;
    case 429:
      return modelFailures.rateLimited;
    default:
      return isStatusBetween(status, 500, 599) ? modelFailures.serverError : taskFailures.connectionTurnFailed;
  }
}
