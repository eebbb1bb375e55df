/** Turns the loop's endings and the providers' failures into what the user reads. */
import { failureFacts, isEndpointUnavailable, isStatusBetween } from '@tarrowind/shared/agent/errors.ts';
import type { GuardLimit, RunResult, RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import {
  connectionTurnFailedText,
  didNotCompleteText,
  invalidToolCallsText,
  unreadableReplyText,
  unsavedTurnText,
} from '../../../records/stop-texts.ts';
import { ENDINGS, REPEATED_TOOLS_REASON } from '../../../run-loop/endings.ts';
import type { RunGuardEvent } from '../../../run-loop/outcomes.ts';

export interface Explanation {
  text: string;
  cause?: RunStopCause | undefined;
}

const COST_LIMIT =
  'This task reached its saved cost limit before the next model call. Review Maximum cost per task in Models before starting more work.';

const TEXT_OF_REASON = new Map([
  [
    ENDINGS.tokenLimit.reason,
    'This task reached its total token limit before the next model call. Review Maximum tokens per task in Models, or start a smaller task. The saved task was not restarted.',
  ],
  [
    ENDINGS.contextWindow.reason,
    'The next request exceeds this model’s configured context window. Review its context setting in Models or choose a model with more capacity. Required project rules were not removed.',
  ],
  [ENDINGS.inputCost.reason, COST_LIMIT],
  [ENDINGS.outputCost.reason, COST_LIMIT],
  [REPEATED_TOOLS_REASON, REPEATED_TOOLS_REASON],
  [ENDINGS.reportUnconfirmed.reason, 'Usage reporting was not confirmed. Review this task before starting more work.'],
  [
    ENDINGS.usageIncomplete.reason,
    'The model did not report complete token usage. Review this task before continuing.',
  ],
]);

const LIMIT_OF_GUARD: Partial<Record<RunGuardEvent['kind'], GuardLimit>> = {
  turn_limit: 'turns',
  token_limit: 'tokens',
  cost_limit: 'cost',
  repeated_tools: 'repeated_steps',
};

/** For a result that neither completed nor was stopped, when no failure on the way has explained it. */
export function explainResult(result: RunResult, guard: RunGuardEvent['kind'] | undefined): Explanation {
  const { status, reason = '', turnFailure, toolFailure } = result;
  if (turnFailure === 'reply') return { text: unreadableReplyText, cause: { reason: 'model_reply_unreadable' } };
  if (turnFailure === 'receipt') return { text: unsavedTurnText, cause: { reason: 'turn_not_saved' } };
  if (toolFailure) return { text: invalidToolCallsText, cause: { reason: 'tool_call_invalid' } };

  const text = TEXT_OF_REASON.get(reason) ?? didNotCompleteText;
  if (reason === ENDINGS.reportUnconfirmed.reason) return { text, cause: { reason: 'usage_unconfirmed' } };
  const limit = (status === 'limited' || reason === REPEATED_TOOLS_REASON) && guardLimit(guard, reason);
  return limit ? { text, cause: { reason: 'guard_limit', limit } } : { text };
}

function guardLimit(guard: RunGuardEvent['kind'] | undefined, reason: string): GuardLimit | undefined {
  if (reason === ENDINGS.contextWindow.reason) return 'context_window';
  if (reason === ENDINGS.outputLimit.reason) return 'output';
  return guard && LIMIT_OF_GUARD[guard];
}

export function explainProviderFailure(failure: unknown): Explanation {
  const text = providerErrorMessage(failure);
  if (isEndpointUnavailable(failure)) return { text, cause: { reason: 'endpoint_unavailable' } };
  return text === unreadableReplyText ? { text, cause: { reason: 'model_reply_unreadable' } } : { text };
}

/** Never the provider's own words: they may quote the key. */
function providerErrorMessage(failure: unknown): string {
  const { code, status } = failureFacts(failure);
  if (code === 'malformed_reply') return unreadableReplyText;
  if (code !== 'provider_error') return connectionTurnFailedText;
  switch (status) {
    case 401:
    case 403:
      return 'The model provider rejected the saved API key or this account’s access to the model. Open Models, set the key again for this connection and check the model, before starting more work.';
    case 404:
      return 'The model server could not find this model. Load it in the model server, or choose a model the server lists in Models, before starting more work.';
    case 400:
    case 413:
    case 422:
      return 'The model server rejected this request. The model may not support tool calls, or the request may exceed the context length loaded in the server. Check both in the model server and in Models before starting more work.';
    case 429:
      return 'The model provider is rate limiting this connection. Wait before starting more work.';
    default:
      return isStatusBetween(status, 500, 599)
        ? 'The model server reported an internal error. Check the model server before starting more work.'
        : connectionTurnFailedText;
  }
}
