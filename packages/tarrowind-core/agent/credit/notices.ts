/** Tells the user what was charged, what is still unconfirmed, and why a task stopped. */
import type { CreditUsageView } from '@tarrowind/shared/agent/views/run-status.ts';
import { charged, charges, creditStops, uncertainCallsNotice } from '@tarrowind/shared/failures/credit.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { type CreditRecord, isFinalCreditState, isOpenCreditState } from './call-state.ts';
import { creditFundingTexts } from './texts.ts';

/** Kept with a task that stopped during a call, so that its text can improve as the charge becomes known. */
export interface CreditStop {
  /**
   * The kind decides how creditStopMessage words a charge that is not yet final.
   */
  kind: 'interrupted' | 'cut_off' | 'unconfirmed';
  invocationId: string;
  text: Sentence;
}

/** @param current the call in progress, which is open and yet no cause for concern */
export function creditUsageView(records: readonly CreditRecord[], current?: string): CreditUsageView {
  // The current call is left out of the notice and of the uncertain count, but its charge joins
  // the sum once it is settled. Open, released and refused calls add nothing to the sum.
  const notice = creditNotice(records, current);
  return {
    label: creditFundingTexts.label,
    disclosure: creditFundingTexts.taskDisclosure,
    chargedUsd: records.reduce((sum, { state, chargedUsd }) => sum + (state === 'settled' ? (chargedUsd ?? 0) : 0), 0),
    uncertainCalls: countTroubles(records, current).open,
    ...(notice && { notice }),
  };
}

export function creditNotice(records: readonly CreditRecord[], current?: string): Sentence | undefined {
  const { lost, open } = countTroubles(records, current);
  return uncertainCallsNotice(lost, open);
}

/**
 * Lost calls were paid for without a reply recorded as complete; open ones have no final state
 * yet. Take a settled call with a reply, a settled one without, a held one and a refused one: lost
 * is 1 and open is 1.
 */
function countTroubles(records: readonly CreditRecord[], current: string | undefined) {
  const others = records.filter(({ invocationId }) => invocationId !== current);
  return {
    lost: others.filter(({ state, replied }) => state === 'settled' && !replied).length,
    open: others.filter(({ state }) => isOpenCreditState(state)).length,
  };
}

/**
 * A record is written before its call is sent, so no record counts as no charge. Amounts show four
 * decimals: 0.01234 reads $0.0123. A settled record without an amount falls through to
 * unconfirmed.
 */
export function creditChargeSentence(record?: CreditRecord): string {
  if (!record || record.state === 'refused') return charges.none;
  if (record.state === 'settled' && record.chargedUsd !== null)
    return charged.of({ amount: `$${record.chargedUsd.toFixed(4)}` });
  return record.state === 'released' ? charges.released : charges.unconfirmed;
}

export function creditStopMessage(
  stop: Pick<CreditStop, 'kind' | 'invocationId'>,
  records: readonly CreditRecord[],
): Sentence {
  const record = records.find(({ invocationId }) => invocationId === stop.invocationId);
  // Set only for a final state. A missing or open record leaves it undefined, so a cut-off call is
  // told as possibly charged, never as free. That is what the adapter gets when it passes an empty
  // list right after the failure.
  const known = record && isFinalCreditState(record.state) ? creditChargeSentence(record) : undefined;
  switch (stop.kind) {
    case 'interrupted':
      return creditStops.interrupted.of({ charge: creditChargeSentence(record) });
    case 'cut_off':
      return creditStops.cutOff.of({ charge: known ?? charges.possible });
    case 'unconfirmed':
      // The notice covers all records, including the stopped call itself, and takes precedence.
      // Only when there is nothing to report does the text fall back to this one call, with its
      // charge if that is final.
      return creditNotice(records) ?? creditStops.unconfirmed.of({ charge: known ? `${known} ` : '' });
  }
}
