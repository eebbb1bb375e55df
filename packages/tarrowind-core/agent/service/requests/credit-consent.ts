import { errorCode } from '@tarrowind/shared/errors.ts';
import type { AgentChannelHooks } from './hooks.ts';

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
