/** The way to a task's model: no call leaves before the service has admitted it and its destination is checked. */
import { codedError, isEndpointUnavailable } from '@tarrowind/shared/agent/errors.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { neverConnected, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { type CreditAdapter, createCreditAdapter } from '../../../credit/adapter.ts';
import { creditUsageView } from '../../../credit/notices.ts';
import { listCreditRecords } from '../../../credit/records.ts';
import { createProviderAdapter } from '../../../providers/adapter.ts';
import type { ModelFetch, ProviderAdapter } from '../../../providers/contract.ts';
import { AgentProviderError } from '../../../providers/provider-error.ts';
import type { ModelRun } from './model-run.ts';
import { explainProviderFailure } from './why-it-stopped.ts';

/** A server answers so instead of beginning. Its other errors may come after its model has worked. */
const TOO_BUSY = new Set([503, 529]);

export function checkedProvider(model: ModelRun, credit: CreditAdapter | undefined): ProviderAdapter {
  const { protocol, baseUrl: endpoint } = model.endpoint;
  const settings = { protocol, endpoint, apiKey: () => providerKey(model) };
  return {
    async *stream(messages, tools, options) {
      await model.beforehand(options.invocationId, async () => {
        // A call paid with credits is admitted once the gateway has accepted it.
        if (!credit) await model.admit(options.invocationId);
        await model.recheck();
      });
      model.startedAt.set(options.invocationId, performance.now());
      model.run.attempt.isAtWork = true;
      const request = new ModelRequest();
      const adapter = credit?.adapter ?? createProviderAdapter({ ...settings, fetch: request.send });
      try {
        yield* adapter.stream(messages, tools, options);
      } catch (failure) {
        if (failure instanceof AgentProviderError) model.explainStop(explainProviderFailure(failure));
        else model.explainServiceFailure('admission', failure);
        // A call that is paid with credits has an account of its own, which its report asks.
        if (!credit && !request.mayHaveWorked) await model.strike(options.invocationId);
        throw failure;
      }
    },
  };
}

/** Knows of one call whether its model may have worked on it. */
class ModelRequest {
  mayHaveWorked = false;

  readonly send: ModelFetch = async (address, request) => {
    this.mayHaveWorked = true;
    const response = await serviceFetch(address, request).catch((failure) => {
      this.mayHaveWorked = !neverConnected(failure);
      throw failure;
    });
    this.mayHaveWorked = !isTurnedDown(response.status);
    return response;
  };
}

/** 408 is also how a gateway tells that the model behind it took too long. */
function isTurnedDown(status: number): boolean {
  return (status >= 400 && status < 500 && status !== 408) || TOO_BUSY.has(status);
}

/** A failure is explained here, since the adapter takes any for one of the provider's. */
async function providerKey(model: ModelRun): Promise<string> {
  try {
    const identity = await model.recheck();
    if (model.endpoint.auth === 'none') return '';
    const key = await model.services.connections.keys.read(identity, model.endpoint);
    // The keyring may have waited for the user.
    await model.recheck();
    if (!key) throw codedError('NATIVE_KEY_MISSING', 'Provider key is not configured');
    return key;
  } catch (failure) {
    model.explainServiceFailure('admission', failure);
    throw failure;
  }
}

/** The adapter of a model that is paid with credits, or the sentence that says why it cannot run. */
export async function openCredit(model: ModelRun, runCapUsd: number): Promise<CreditAdapter | Sentence> {
  const { run, route, services } = model;
  const { sessionId, context } = model.frozen;
  if (run.request.localOnly) return agentCodeMessages.NATIVE_CREDIT_LOCAL_ONLY;
  if (runCapUsd <= 0) return agentCodeMessages.NATIVE_CREDIT_REQUEST;
  if (!sessionId || !context.auditId || !context.bundleId) return agentCodeMessages.NATIVE_CREDIT_SESSION;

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
