/** The checks of what a window is told about paying with credits. A record that fails in any part counts as absent. */
import { isFilled, isRecord } from '../json.ts';
import { isAmount, isCount } from './budget-view.ts';
import type { EndpointModel, ModelEndpoint } from './views/models.ts';
import type { CreditUsageView, RunStatus } from './views/run-status.ts';

/** Reserved: no connection of a user's own may have it. */
export const creditEndpointId = '7c2e9a41-0f5b-4d38-b6a2-13e5f0000001';

export type CreditModelOffer = Required<Omit<EndpointModel, 'toolsSource' | 'contextWindowSource'>>;

export interface CreditEndpoint extends ModelEndpoint {
  funding: 'credits';
  approved?: boolean;
  models: CreditModelOffer[];
}

type Check = (value: unknown) => boolean;

const MAX_USD = 1_000_000;
const MAX_OFFERS = 200;
const CONTROL_CHARACTER = /(?![\t\n\x80-\x9f])\p{Cc}/u;

const text = (most: number) => (value: unknown) =>
  isFilled(value) && value.length <= most && !CONTROL_CHARACTER.test(value);
const oneOf =
  (...allowed: unknown[]) =>
  (value: unknown) =>
    allowed.includes(value);
const isPrice: Check = (value) => isAmount(value) && value > 0 && value <= MAX_USD;

const USAGE: Record<keyof CreditUsageView, Check> = {
  label: text(200),
  disclosure: text(2_000),
  chargedUsd: (value) => isAmount(value) && value <= MAX_USD,
  uncertainCalls: (value) => isCount(value) && value <= 100_000,
  notice: (value) => value === undefined || text(2_000)(value),
};

const OFFER: Record<keyof CreditModelOffer, Check> = {
  id: text(240),
  tools: oneOf('supported', 'unsupported', 'unknown'),
  contextWindow: (value) => value === null || (isCount(value) && value > 0),
  label: text(200),
  inputUsdPerMillion: isPrice,
  outputUsdPerMillion: isPrice,
};

const ENDPOINT: Record<keyof CreditEndpoint, Check> = {
  id: oneOf(creditEndpointId),
  funding: oneOf('credits'),
  name: text(100),
  baseUrl: text(2_048),
  protocol: oneOf('anthropic-messages'),
  kind: oneOf('provider'),
  auth: oneOf('none'),
  privateNetwork: oneOf(true, false),
  localInference: oneOf(false),
  creditConsent: oneOf(true, false, undefined),
  approved: oneOf(true, false, undefined),
  models: (offers) =>
    Array.isArray(offers) &&
    offers.length <= MAX_OFFERS &&
    offers.every(parseCreditModelOffer) &&
    new Set(offers.map(({ id }) => id)).size === offers.length,
};

export function parseCreditUsageView(value: unknown): CreditUsageView | null {
  return fits(value, USAGE) ? (value as CreditUsageView) : null;
}

export function parseCreditModelOffer(value: unknown): CreditModelOffer | null {
  return fits(value, OFFER) ? (value as CreditModelOffer) : null;
}

export function parseCreditEndpoint(value: unknown): CreditEndpoint | null {
  return fits(value, ENDPOINT) ? (value as CreditEndpoint) : null;
}

export function filterCreditEndpoints<Endpoint extends ModelEndpoint>({ endpoints }: { endpoints: Endpoint[] }) {
  const claimsCredit = (endpoint: Endpoint) => 'funding' in endpoint || 'creditConsent' in endpoint;
  return { endpoints: endpoints.filter((one) => !claimsCredit(one) || parseCreditEndpoint(one)) };
}

export function filterCreditUsage(status: RunStatus): RunStatus {
  const { creditFunding, ...rest } = status;
  return parseCreditUsageView(creditFunding) ? status : rest;
}

function fits(value: unknown, checks: Record<string, Check>): boolean {
  return (
    isRecord(value) &&
    Object.keys(value).every((key) => Object.hasOwn(checks, key)) &&
    Object.entries(checks).every(([key, holds]) => holds(value[key]))
  );
}
