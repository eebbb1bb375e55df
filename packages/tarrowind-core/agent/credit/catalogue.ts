/** The models that credits pay for, their prices, and the connection that leads to them. */

import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { fieldsOf, isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { isPrivateNetworkHost } from '@tarrowind/shared/network/private-host.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { creditEndpointId, creditFundingTexts } from './texts.ts';

export const creditMaxOutputTokens = 64_000;
export const creditMaxRunCapUsd = 10_000;

const MAX_MODELS = 200;
/**
 * One to 240 characters, starting with a letter or digit. An id that does not fit drops its whole
 * model from the catalogue.
 */
const MODEL_ID = /^[A-Za-z0-9][A-Za-z0-9._:/@+[\],=-]{0,239}$/;

export interface CreditModel {
  id: string;
  label: string;
  inputUsdPerMillion: number;
  outputUsdPerMillion: number;
}

export interface CreditCatalogue {
  /** "credits" when the workspace pays with them. */
  accessMode: string;
  models: CreditModel[];
}

/** Leaves out what it cannot use. */
export function parseCreditCatalogue(reply: unknown): CreditCatalogue {
  const { access_mode, models } = fieldsOf(reply);
  const byId = new Map<string, CreditModel>();
  // The cut comes before any check, so unusable entries count towards the 200 as well. A reply
  // without a list of models gives an empty catalogue instead of an error.
  for (const listed of Array.isArray(models) ? models.slice(0, MAX_MODELS) : []) {
    const model = modelOf(listed);
    // The first entry of an id wins; a later duplicate cannot change its price.
    if (model && !byId.has(model.id)) byId.set(model.id, model);
  }
  return { accessMode: typeof access_mode === 'string' ? access_mode : '', models: [...byId.values()] };
}

function modelOf(listed: unknown): CreditModel | undefined {
  if (!isRecord(listed) || listed.provider !== 'anthropic') return undefined;
  const { registry_id: id, label } = listed;
  // The service prices a thousand tokens, the catalogue a million: "0.003" becomes 3. An amount
  // that cannot be read stays NaN through the multiplication and is caught by the price check
  // below, as are zero and negative prices.
  const inputUsdPerMillion = usdOf(listed.price_input_1k) * 1000;
  const outputUsdPerMillion = usdOf(listed.price_output_1k) * 1000;
  const isPriced = [inputUsdPerMillion, outputUsdPerMillion].every((price) => Number.isFinite(price) && price > 0);
  if (typeof id !== 'string' || !MODEL_ID.test(id) || !isPriced) return undefined;
  return { id, label: isFilled(label) ? firstUnits(label, 200) : id, inputUsdPerMillion, outputUsdPerMillion };
}

/** The service writes an amount as a number or as a decimal text. Anything else is NaN. */
export function usdOf(amount: unknown): number {
  // The type test comes first because Number(null) is 0, which would turn an absent amount into a
  // real one.
  return typeof amount === 'number' || isFilled(amount) ? Number(amount) : Number.NaN;
}

/** Equal but for what a conversion between units loses. */
export function samePrice(a: number, b: number): boolean {
  // The tolerance is relative above 1 USD and fixed below it: 3e-9 for a price of 3, 1e-9 for
  // 0.25. Without the finite checks any finite price would equal an infinite b, since both sides
  // of the comparison would be Infinity.
  return Number.isFinite(a) && Number.isFinite(b) && Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(b));
}

/**
 * Describes the gateway as a model endpoint. The adapter needs only the base URL and so passes no
 * options; consent is then left out entirely, which differs from a consent of false. Trailing
 * slashes are removed because callers append paths that begin with one. A base URL that does not
 * parse throws.
 */
export function creditEndpoint(
  gateway: { baseUrl: string },
  { consented, models = [] }: { consented?: boolean; models?: CreditModel[] } = {},
): ModelEndpoint {
  const { protocol, hostname } = new URL(gateway.baseUrl);
  return {
    id: creditEndpointId,
    name: creditFundingTexts.endpointName,
    baseUrl: `${gateway.baseUrl.replace(/\/+$/, '')}/agent/native`,
    protocol: 'anthropic-messages',
    kind: 'provider',
    auth: 'none',
    privateNetwork: protocol === 'http:' && isPrivateNetworkHost(hostname),
    localInference: false,
    funding: 'credits',
    ...(consented !== undefined && { creditConsent: consented }),
    models: models.map(({ id, ...offer }) => ({ id, tools: 'supported', contextWindow: null, ...offer })),
  };
}
