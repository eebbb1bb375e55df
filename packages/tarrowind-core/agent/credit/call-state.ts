/** What is known of one call that was paid with credits. */

export type CreditState = 'dispatched' | 'held' | 'settled' | 'released' | 'refused' | 'uncertain' | 'unreadable';

export interface CreditRecord {
  version: 1;
  invocationId: string;
  runId: string;
  state: CreditState;
  /** Known once the call is settled or released. */
  chargedUsd: number | null;
  inputTokens: number | null;
  outputTokens: number | null;
  updatedAt: string;
  reason?: string;
  /** The gateway accepted the call, and the service admitted the turn. */
  admitted?: true;
  /** The reply arrived in full. */
  replied?: true;
}

export function isFinalCreditState(state: CreditState): boolean {
  return state === 'refused' || state === 'settled' || state === 'released';
}

export function isOpenCreditState(state: CreditState): boolean {
  return !isFinalCreditState(state);
}

export function dispatchedRecord(invocationId: string, runId: string): CreditRecord {
  const unknown = { chargedUsd: null, inputTokens: null, outputTokens: null };
  return { version: 1, invocationId, runId, state: 'dispatched', ...unknown, updatedAt: new Date(0).toISOString() };
}

/** Whether a word of the service is fit to be stored as a reason. */
export function isReasonCode(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z_]{1,64}$/.test(value);
}
