/** Credit funding as the panels meet it: the one-time agreement, and records that are dropped when they are unsound. */
import { closed, int, list, unique } from '@tarrowind/shared/contracts/fields.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import type { ModelEndpoint } from '@tarrowind/shared/native/views/models.ts';
import type { RunStatus } from '@tarrowind/shared/native/views/run-status.ts';
import { z } from 'zod';
import { creditEndpointId } from '../../../credit/texts.ts';
import { filled } from './checks.ts';
import type { AgentChannelHooks } from './hooks.ts';

const lines = (max: number) => filled(max).regex(/^[\t\n -~\x80-\uffff]*$/);
const Price = z.number().positive().max(1_000_000);

const CreditUsageView = closed({
  label: lines(200),
  disclosure: lines(2000),
  chargedUsd: z.number().min(0).max(1_000_000),
  uncertainCalls: int(0, 100_000),
  notice: lines(2000).exactOptional(),
});

const CreditModelOffer = closed({
  id: lines(240),
  tools: z.enum(['supported', 'unsupported', 'unknown']),
  contextWindow: int(1).nullable(),
  label: lines(200),
  inputUsdPerMillion: Price,
  outputUsdPerMillion: Price,
});

const CreditEndpoint = closed({
  id: z.literal(creditEndpointId),
  name: lines(100),
  baseUrl: lines(2048),
  protocol: z.literal('anthropic-messages'),
  kind: z.literal('provider'),
  auth: z.literal('none'),
  privateNetwork: z.boolean(),
  localInference: z.literal(false),
  funding: z.literal('credits'),
  creditConsent: z.boolean().exactOptional(),
  approved: z.boolean().exactOptional(),
  models: unique(list(CreditModelOffer, 0, 200), ({ id }) => id, 'must be distinct'),
});

export function filterCreditEndpoints<Endpoint extends ModelEndpoint>({ endpoints }: { endpoints: Endpoint[] }) {
  const claimsCredit = (endpoint: Endpoint) => 'funding' in endpoint || 'creditConsent' in endpoint;
  return { endpoints: endpoints.filter((one) => !claimsCredit(one) || CreditEndpoint.safeParse(one).success) };
}

export function filterCreditUsage(status: RunStatus): RunStatus {
  const { creditFunding, ...rest } = status;
  return creditFunding && CreditUsageView.safeParse(creditFunding).success ? status : rest;
}

/** Runs a step, and once more when all that it lacked was the user's agreement and they now give it. */
export async function withCreditConsent<T>(hooks: AgentChannelHooks, cwd: string, step: () => Promise<T>): Promise<T> {
  try {
    return await step();
  } catch (error) {
    if (!hooks.approveCredits || errorCode(error) !== 'NATIVE_CREDIT_CONSENT') throw error;
    const localIntentId = await hooks.captureIntent(cwd);
    if (!(await hooks.approveCredits({ cwd }))) throw error;
    await hooks.call('agent.credits.consent', { cwd, localIntentId });
    return step();
  }
}
