/** All that the panels show and allow for the connection that is paid with the account's credits. */

import {
  type CreditModelOffer,
  parseCreditEndpoint,
  parseCreditUsageView,
} from '@tarrowind/shared/agent/credit-views.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { count, creditAmount } from './amounts.ts';

/**
 * True where the action is offered for the connection.
 */
export type ConnectionActions = Record<'details' | 'key' | 'probe' | 'publish' | 'editPrices' | 'localOnly', boolean>;

export interface CreditEndpointView {
  name: string;
  sent: string;
  models: { id: string; title: string; price: string }[];
  consented: boolean;
  consent: string;
  limit: string;
}

export interface CreditFundingView {
  label: string;
  disclosure: string;
  charge: string;
  uncertain?: string;
  notice?: string;
}

interface CreditChoice {
  endpoint: unknown;
  model: string;
  maxCostUsd: number;
  maxOutputTokens: number;
  localOnly: boolean;
}

/**
 * The messages below write both maximums out as text, and creditEndpointView repeats the cost. A
 * change here has to be made there too.
 */
const MAX_TASK_COST_USD = 10_000;
const MAX_OUTPUT_TOKENS = 64_000;

/**
 * The whole record has to parse. One that fails in any part is treated as an ordinary connection,
 * not as a broken one with credits.
 */
export function creditFunded(endpoint: unknown): boolean {
  return parseCreditEndpoint(endpoint) !== null;
}

/**
 * Null both for an ordinary connection and for a model that is not listed. A caller that must tell
 * these apart asks creditFunded first, as creditPreferenceProblem does.
 */
export function creditListedModel(endpoint: unknown, model: string): CreditModelOffer | null {
  return parseCreditEndpoint(endpoint)?.models.find(({ id }) => id === model) ?? null;
}

/**
 * With credits all six are false. For other connections all are true, except that key is false
 * where auth is 'none'.
 */
export function connectionActions(endpoint?: unknown): ConnectionActions {
  const own = !creditFunded(endpoint);
  const keyless = isRecord(endpoint) && endpoint.auth === 'none';
  return { details: own, key: own && !keyless, probe: own, publish: own, editPrices: own, localOnly: own };
}

export function creditEndpointView(endpoint: unknown): CreditEndpointView | null {
  const credit = parseCreditEndpoint(endpoint);
  if (!credit) return null;
  // Only a literal true counts, so a missing consent reads as not yet given.
  const consented = credit.creditConsent === true;
  // A title repeats the id in brackets only where the label differs: label "Swift" with id
  // "swift-2" gives "Swift (swift-2)".
  return {
    name: credit.name,
    sent: 'Tasks that use this connection are sent to Vextal’s server and to the model provider. Each model call is charged to this workspace’s Vextal credits at the prices listed here. No API key is used.',
    models: credit.models.map(({ id, label, inputUsdPerMillion, outputUsdPerMillion }) => ({
      id,
      title: label === id ? label : `${label} (${id})`,
      price: `Input ${creditAmount(inputUsdPerMillion)} · output ${creditAmount(outputUsdPerMillion)} per million tokens`,
    })),
    consented,
    consent: consented
      ? 'The one-time agreement for Vextal credits is recorded on this computer for this account.'
      : 'The one-time agreement for Vextal credits is not recorded on this computer yet. Tarrowind asks for it in its own window the first time you save a model on this connection or start a task with one.',
    limit:
      'A maximum cost per task above $0 is required. It is sent to Vextal as the task’s spending cap, and can be at most $10,000.',
  };
}

/** @param error the run's error text: a notice that only repeats it is left out */
export function creditFundingView(creditFunding: unknown, error?: string): CreditFundingView | null {
  const usage = parseCreditUsageView(creditFunding);
  if (!usage) return null;
  const { label, disclosure, chargedUsd, uncertainCalls, notice } = usage;
  // The plural is also built for a count of 0, but the field is added below only when the count is
  // above 0.
  const uncertain =
    uncertainCalls === 1
      ? 'One model call this task sent has no confirmed charge yet and is not included in that amount.'
      : `${count(uncertainCalls)} model calls this task sent have no confirmed charge yet and are not included in that amount.`;
  // Spreading false adds no key, so uncertain and notice are absent, not undefined, when there is
  // nothing to say.
  return {
    label,
    disclosure,
    charge: `Vextal charged ${creditAmount(chargedUsd)} for this task so far. This is the charge Vextal’s server has recorded, not an estimate made on this computer.`,
    ...(uncertainCalls > 0 && { uncertain }),
    ...(notice && notice !== error && { notice }),
  };
}

/** Why these settings cannot be paid with credits. Null when they can, or when the connection is another. */
export function creditPreferenceProblem(choice: CreditChoice): string | null {
  // The checks run in a fixed order and the first that fails gives the answer. A local-only choice
  // with a cost of 0 is told about local-only, and about the cost only once that is settled.
  const { endpoint, model, maxCostUsd, maxOutputTokens, localOnly } = choice;
  if (!creditFunded(endpoint)) return null;
  if (!creditListedModel(endpoint, model)) {
    return 'Choose one of the models listed for Vextal credits. Other models cannot be paid for with credits.';
  }
  if (localOnly) {
    return 'Vextal credits send the task to Vextal’s server and the model provider, so this model cannot be local-only. Turn off local-only inference for it.';
  }
  // NaN is false in every comparison and would pass both cost checks, so it is refused here by
  // name. Infinity stops here as well and gets the message about a missing amount.
  if (!Number.isFinite(maxCostUsd) || maxCostUsd <= 0) {
    return 'Vextal credits need a maximum cost per task above $0. Enter the most this task may be charged.';
  }
  // The maximum itself is allowed: 10,000 passes and 10,000.01 does not. The token limit below
  // works the same way.
  if (maxCostUsd > MAX_TASK_COST_USD) return 'The maximum cost per task for Vextal credits can be at most $10,000.';
  if (maxOutputTokens > MAX_OUTPUT_TOKENS) {
    return 'Vextal credits allow at most 64,000 output tokens per turn. Lower the output limit.';
  }
  return null;
}
