/** Tells the user what was charged, what is still unconfirmed, and why a task stopped. */
import type { CreditUsageView } from '@tarrowind/shared/agent/views/run-status.ts';
import { type CreditRecord, isFinalCreditState, isOpenCreditState } from './call-state.ts';
import { creditFundingTexts, creditRetry } from './texts.ts';

/** Kept with a task that stopped during a call, so that its text can improve as the charge becomes known. */
export interface CreditStop {
  kind: 'interrupted' | 'cut_off' | 'unconfirmed';
  invocationId: string;
  text: string;
}

/** @param current the call in progress, which is open and yet no cause for concern */
export function creditUsageView(records: readonly CreditRecord[], current?: string): CreditUsageView {
  const notice = creditNotice(records, current);
  return {
    label: creditFundingTexts.label,
    disclosure: creditFundingTexts.taskDisclosure,
    chargedUsd: records.reduce((sum, { state, chargedUsd }) => sum + (state === 'settled' ? (chargedUsd ?? 0) : 0), 0),
    uncertainCalls: countTroubles(records, current).open,
    ...(notice && { notice }),
  };
}

export function creditNotice(records: readonly CreditRecord[], current?: string): string | undefined {
  const { lost, open } = countTroubles(records, current);
  if (lost + open === 0) return undefined;
  const calls = (count: number) => (count === 1 ? 'one model call' : `${count} model calls`);
  const them = (count: number) => (count === 1 ? 'it' : 'them');
  return [
    lost > 0 &&
      `The reply to ${calls(lost)} this task sent was lost before the task received it. Vextal still charged for ${them(lost)}.`,
    open > 0 &&
      `Vextal has not confirmed the charge for ${calls(open)} this task sent. The credit set aside for ${them(open)} stays unavailable until Vextal confirms or releases it.`,
    creditRetry,
  ]
    .filter(Boolean)
    .join(' ');
}

function countTroubles(records: readonly CreditRecord[], current: string | undefined) {
  const others = records.filter(({ invocationId }) => invocationId !== current);
  return {
    lost: others.filter(({ state, replied }) => state === 'settled' && !replied).length,
    open: others.filter(({ state }) => isOpenCreditState(state)).length,
  };
}

export function creditChargeSentence(record?: CreditRecord): string {
  if (!record || record.state === 'refused') return 'It was not sent, and nothing was charged for it.';
  if (record.state === 'settled' && record.chargedUsd !== null)
    return `Vextal charged $${record.chargedUsd.toFixed(4)} for it.`;
  if (record.state === 'released') return 'Vextal did not charge for it.';
  return 'Vextal has not confirmed its charge, and the credit set aside for it stays unavailable until Vextal confirms or releases it.';
}

export function creditStopMessage(
  stop: Pick<CreditStop, 'kind' | 'invocationId'>,
  records: readonly CreditRecord[],
): string {
  const record = records.find(({ invocationId }) => invocationId === stop.invocationId);
  const known = record && isFinalCreditState(record.state) ? creditChargeSentence(record) : undefined;
  switch (stop.kind) {
    case 'interrupted':
      return `This task was interrupted during a credit-funded model call. ${creditChargeSentence(record)} ${creditRetry}`;
    case 'cut_off':
      return `The reply to this credit-funded call stopped before it finished. ${known ?? 'Vextal may still charge for it.'} ${creditRetry}`;
    case 'unconfirmed':
      return (
        creditNotice(records) ??
        `Vextal had not confirmed the charge for a model call when this task stopped. ${known ? `${known} ` : ''}${creditRetry}`
      );
  }
}
