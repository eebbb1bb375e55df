/** Why the gateway refused a call, in the user's words. */
import { isReasonCode } from './call-state.ts';
import { creditNotSent, creditNotSwitched, creditRetry } from './texts.ts';

export interface CreditRefusal {
  code: string;
  message: string;
  /** The refusal is a spending limit. */
  costLimit: boolean;
  notSent: boolean;
}

const ALREADY_SENT = '409 native_credit_already_dispatched';
const COST_LIMITS = ['402 account_spending_limit', '402 run_cap'];

const unsent = (why: string, advice?: string) => `${why}${creditNotSent}${advice ? ` ${advice}` : ''}`;

/** By status and code, else by the status alone. */
const MESSAGES: Record<string, string> = {
  '402 credit_balance': unsent(
    'This workspace does not have enough Vextal credit for the next model call, so the task stopped.',
    'Add credit, then start a new task.',
  ),
  '402 account_spending_limit': unsent('This workspace reached its monthly AI spending limit, so the task stopped.'),
  '402 run_cap': unsent(
    'This task reached the spending cap it started with, so it stopped.',
    'Review the saved work before starting a new task with a higher cost limit.',
  ),
  402: unsent('Vextal could not set credit aside for the next model call, so the task stopped.'),
  '403 credits_mode_required': unsent(
    'This workspace is not paying with Vextal credits, so a credit-funded task cannot run.',
  ),
  401: unsent(
    'Vextal did not accept this Tarrowind’s sign-in for a credit-funded call.',
    'Sign in to Vextal again, then start a new task.',
  ),
  403: unsent('Vextal refused this credit-funded call for this sign-in or session.'),
  404: unsent('Vextal credit funding is not available for this account.'),
  [ALREADY_SENT]: `Vextal already sent this model call once. ${creditRetry}`,
  '409 native_credit_request_conflict': unsent(
    'Vextal already holds a different request under this call’s identifier, so this one was refused.',
    'Start a new task.',
  ),
  '409 model_pricing_unavailable': unsent(
    'This model is not available for credit-funded calls.',
    'Choose another model in Models.',
  ),
  409: unsent(
    'Vextal refused this credit-funded call because the task’s session or project context changed.',
    'Start a new task.',
  ),
  413: unsent(
    'This request is too large for a credit-funded call.',
    'Start a smaller task, or use a model connection with your own key.',
  ),
  400: unsent(
    'Vextal did not accept this request for a credit-funded call. It may contain something credit funding does not cover, such as an image.',
  ),
};

/** Any other failure may have come after the provider was called. */
export function isRefusalStatus(status: number): boolean {
  return status in MESSAGES;
}

export function creditRefusal(status: number, given: unknown): CreditRefusal {
  const code = isReasonCode(given) ? given : `http_${status}`;
  const reason = `${status} ${code}`;
  return {
    code,
    message: `${MESSAGES[reason] ?? MESSAGES[status]}${creditNotSwitched}`,
    costLimit: COST_LIMITS.includes(reason),
    notSent: reason !== ALREADY_SENT,
  };
}
