/** Credit funding as the panels meet it: the one-time agreement, and records that are dropped when they are unsound. */

import { parseCreditEndpoint, parseCreditUsageView } from '@tarrowind/shared/agent/credit-views.ts';
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import type { AgentChannelHooks } from './hooks.ts';

export function filterCreditEndpoints<Endpoint extends ModelEndpoint>({ endpoints }: { endpoints: Endpoint[] }) {
  const claimsCredit = (endpoint: Endpoint) => 'funding' in endpoint || 'creditConsent' in endpoint;
  return { endpoints: endpoints.filter((one) => !claimsCredit(one) || parseCreditEndpoint(one)) };
}

export function filterCreditUsage(status: RunStatus): RunStatus {
  const { creditFunding, ...rest } = status;
  return parseCreditUsageView(creditFunding) ? status : rest;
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
