/** Why the gateway refused a call, in the user's words. */
import { creditRefusals } from '@tarrowind/shared/failures/credit.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isReasonCode } from './call-state.ts';

export interface CreditRefusal {
  code: string;
  message: Sentence;
  /** The refusal is a spending limit. */
  costLimit: boolean;
  notSent: boolean;
}

const ALREADY_SENT = '409 native_credit_already_dispatched';
const COST_LIMITS = ['402 account_spending_limit', '402 run_cap'];

const sentences: Partial<Record<string, Sentence>> = creditRefusals;

/** Any other failure may have come after the provider was called. */
export function isRefusalStatus(status: number): boolean {
  return status in creditRefusals;
}

export function creditRefusal(status: number, given: unknown): CreditRefusal {
  const code = isReasonCode(given) ? given : `http_${status}`;
  const reason = `${status} ${code}`;
  return {
    code,
    message: sentences[reason] ?? sentences[status] ?? creditRefusals[400],
    costLimit: COST_LIMITS.includes(reason),
    notSent: reason !== ALREADY_SENT,
  };
}
