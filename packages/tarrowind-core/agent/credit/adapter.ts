/** A provider whose calls go through the service's credit gateway, and the account of what they cost. */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { creditStops, creditTexts } from '@tarrowind/shared/failures/credit.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { createProviderAdapter } from '../providers/adapter.ts';
import type { ProviderAdapter } from '../providers/contract.ts';
import { AgentProviderError } from '../providers/provider-error.ts';
import { invocationUuid } from '../records/digests.ts';
import type { CreditRecord } from './call-state.ts';
import { creditEndpoint } from './catalogue.ts';
import { type CreditCallContext, GatewayCall } from './gateway-call.ts';
import { creditStopMessage } from './notices.ts';
import { reconcileCreditRecord } from './reconcile.ts';
import { type CreditTaskHost, listCreditRecords } from './records.ts';

export type { CreditCallContext };

/** The provider adapter insists on a key; the gateway call drops its headers. */
const PLACEHOLDER_KEY = 'paid-with-credits';

export interface CreditAdapter {
  adapter: ProviderAdapter;
  /** The charge of a call that has ended. Null when it was never sent, or refused. */
  charge(report: { invocationId: string }): Promise<CreditRecord | null>;
  /** Why the task stops, for a call that a restart left pending. */
  interrupted(operationId: string): Promise<Sentence>;
  /** The same for a charge that the service does not confirm. */
  unconfirmed(): Sentence;
}

export function createCreditAdapter(host: CreditTaskHost, context: CreditCallContext): CreditAdapter {
  const { sessionId } = context;
  const replied = new Set<string>();
  return {
    adapter: {
      async *stream(messages, tools, options) {
        const gateway = (await context.check()).creditGateway;
        if (!gateway) throw new AgentRefusal('NATIVE_CREDIT_UNAVAILABLE');
        if (host.localOnly) throw new AgentRefusal('NATIVE_CREDIT_LOCAL_ONLY');
        const call = new GatewayCall(host, context, gateway, options.invocationId);
        try {
          yield* createProviderAdapter({
            protocol: 'anthropic-messages',
            endpoint: `${creditEndpoint(gateway).baseUrl}/sessions/${sessionId}/model`,
            apiKey: PLACEHOLDER_KEY,
            fetch: (_address, request) => call.creditGatewayFetch(request),
          }).stream(messages, tools, options);
          replied.add(call.uuid);
        } catch (error) {
          reportFailure(context, call, error);
          throw error;
        }
      },
    },
    async charge({ invocationId }) {
      const uuid = invocationUuid(invocationId);
      const record = await reconcileCreditRecord(host, sessionId, uuid, { wait: true, replied: replied.has(uuid) });
      return record?.state === 'refused' ? null : record;
    },
    async interrupted(operationId) {
      const invocationId = invocationUuid(operationId);
      // If the news cannot be saved, the record as it stands still keeps a sent call from being told as free.
      await reconcileCreditRecord(host, sessionId, invocationId).catch(() => {});
      return creditStopMessage({ kind: 'interrupted', invocationId }, await listCreditRecords(host));
    },
    unconfirmed: () => host.notice() ?? creditTexts.retry,
  };
}

function reportFailure(context: CreditCallContext, { dispatched, uuid }: GatewayCall, error: unknown): void {
  const status = error instanceof AgentProviderError ? error.status : undefined;
  if (!dispatched) {
    context.failed(creditTexts.unsent, error);
  } else if (status !== undefined) {
    context.failed(creditStops.failed.of({ status }), error);
  } else {
    context.failed(creditStopMessage({ kind: 'cut_off', invocationId: uuid }, []), error, uuid);
  }
}
