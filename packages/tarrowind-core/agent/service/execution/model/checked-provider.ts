/** The way to a task's model: no call leaves before the service has admitted it and its destination is checked. */
import { isEndpointUnavailable } from '@tarrowind/shared/agent/errors.ts';
import { type CreditAdapter, createCreditAdapter } from '../../../credit/adapter.ts';
import { creditUsageView } from '../../../credit/notices.ts';
import { listCreditRecords } from '../../../credit/records.ts';
import { creditError } from '../../../credit/texts.ts';
import { createProviderAdapter } from '../../../providers/adapter.ts';
import type { ProviderAdapter } from '../../../providers/contract.ts';
import type { ModelRun } from './model-run.ts';
import { explainProviderFailure } from './why-it-stopped.ts';

export function checkedProvider(model: ModelRun, credit: CreditAdapter | undefined): ProviderAdapter {
  const { protocol, baseUrl } = model.endpoint;
  const adapter =
    credit?.adapter ?? createProviderAdapter({ protocol, endpoint: baseUrl, apiKey: () => providerKey(model) });
  return {
    async *stream(messages, tools, options) {
      await model.beforehand(options.invocationId, async () => {
        // A call paid with credits is admitted once the gateway has accepted it.
        if (!credit) await model.admit(options.invocationId);
        await model.recheck();
      });
      model.startedAt.set(options.invocationId, performance.now());
      try {
        yield* adapter.stream(messages, tools, options);
      } catch (failure) {
        model.explainStop(explainProviderFailure(failure));
        throw failure;
      }
    },
  };
}

async function providerKey(model: ModelRun): Promise<string> {
  const identity = await model.recheck();
  if (model.endpoint.auth === 'none') return '';
  const key = await model.services.connections.keys.read(identity, model.endpoint);
  // The keyring may have waited for the user.
  await model.recheck();
  if (!key) throw new Error('Provider key is not configured');
  return key;
}

/** The adapter of a model that is paid with credits, or the sentence that says why it cannot run. */
export async function openCredit(model: ModelRun, runCapUsd: number): Promise<CreditAdapter | string> {
  const { run, route, services } = model;
  const { sessionId, context } = model.frozen;
  if (run.request.localOnly) return creditError('NATIVE_CREDIT_LOCAL_ONLY').message;
  if (runCapUsd <= 0) return creditError('NATIVE_CREDIT_REQUEST').message;
  if (!sessionId || !context.auditId || !context.bundleId) return creditError('NATIVE_CREDIT_SESSION').message;

  const host = services.credit.creditHost(run);
  run.snapshot.creditFunding = creditUsageView(await listCreditRecords(host));
  delete run.creditStop;
  return createCreditAdapter(host, {
    sessionId,
    modelRunId: route.modelRunId,
    runCapUsd,
    manifestHash: context.manifestHash,
    check: () => model.recheck(),
    admit: (callId) => model.admit(callId),
    refused(text, costLimit) {
      model.explainStop({ text, cause: costLimit ? { reason: 'guard_limit', limit: 'cost' } : undefined });
    },
    failed(text, failure, invocationId) {
      const cause = isEndpointUnavailable(failure) ? ({ reason: 'endpoint_unavailable' } as const) : undefined;
      if (invocationId) model.explainCreditStop({ kind: 'cut_off', invocationId, text }, cause);
      else model.explainStop({ text, cause });
    },
  });
}
