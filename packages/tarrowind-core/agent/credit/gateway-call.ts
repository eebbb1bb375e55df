/** One model call through the credit gateway: recorded first, and sent at most once. */
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import type { ServiceRequest, ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { CreditGateway } from '../../engine/identity/folder-identity.ts';
import type { ModelResponse } from '../providers/contract.ts';
import { invocationUuid } from '../records/digests.ts';
import { type CreditRecord, dispatchedRecord } from './call-state.ts';
import { creditMaxRunCapUsd } from './catalogue.ts';
import { creditModelRequest } from './gateway-request.ts';
import { type CreditTaskHost, writeCreditRecord } from './records.ts';
import { creditRefusal, isRefusalStatus } from './refusals.ts';

const MAX_REFUSAL_BYTES = 16_384;

/** What the calls of one model's run have in common. */
export interface CreditCallContext {
  sessionId: string;
  modelRunId: string;
  /** The cost limit that the run starts with. */
  runCapUsd: number;
  manifestHash: string;
  /** Checks identity and destination again, and gives the identity as it is now. */
  check(): Promise<{ creditGateway?: CreditGateway }>;
  /** Has the service admit the turn. It gets the run loop's id of the call. */
  admit(invocationId: string): Promise<unknown>;
  /** Both say why the task stops. `failed` names the call when its reply was cut off. */
  refused(message: Sentence, costLimit: boolean): void;
  failed(message: Sentence, error: unknown, invocationId?: string): void;
}

export class GatewayCall {
  readonly uuid: string;
  readonly #host: CreditTaskHost;
  readonly #context: CreditCallContext;
  readonly #gateway: CreditGateway;
  readonly #loopId: string;
  #used = false;
  #dispatched = false;

  constructor(host: CreditTaskHost, context: CreditCallContext, gateway: CreditGateway, loopId: string) {
    this.uuid = invocationUuid(loopId);
    this.#host = host;
    this.#context = context;
    this.#gateway = gateway;
    this.#loopId = loopId;
  }

  /** From then on the call may cost money, whatever else happens. */
  get dispatched(): boolean {
    return this.#dispatched;
  }

  /** Takes the place of the provider adapter's request, whose address and headers are left behind. */
  async creditGatewayFetch(request: ServiceRequest): Promise<ModelResponse> {
    if (this.#used) throw new Error('This model call was already sent');
    this.#used = true;
    const body = this.#bodyFor(String(request.body));
    const { sessionId, modelRunId } = this.#context;
    await this.#context.check();
    await writeCreditRecord(this.#host, dispatchedRecord(this.uuid, modelRunId), { create: true, current: this.uuid });
    this.#dispatched = true;

    const path = `/agent/native/sessions/${sessionId}/model/anthropic-messages`;
    const response = await this.#gateway.send(path, { method: 'POST', body, signal: request.signal ?? undefined });
    const answeredFor = response.headers.get('Vextal-Native-Invocation-Id');
    if (answeredFor === null) return isRefusalStatus(response.status) ? this.#refused(response) : response;
    try {
      if (answeredFor !== this.uuid) throw new Error('The gateway answered for a different call');
      if (response.ok) await this.#accepted();
      return response;
    } catch (error) {
      await response.body?.cancel();
      throw error;
    }
  }

  #bodyFor(providerBody: string): string {
    const { sessionId, modelRunId, runCapUsd, manifestHash } = this.#context;
    const isCapped = runCapUsd > 0 && runCapUsd <= creditMaxRunCapUsd;
    if (!isUuid(sessionId) || !isUuid(modelRunId) || !isSha256Hex(manifestHash) || !isCapped) {
      throw new Error('Invalid credit-funded call');
    }
    return JSON.stringify({
      invocation_id: this.uuid,
      run_id: modelRunId,
      run_cap_usd: runCapUsd,
      context_manifest_hash: manifestHash,
      request: creditModelRequest(providerBody),
    });
  }

  async #accepted(): Promise<void> {
    await this.#context.admit(this.#loopId);
    await this.#note({ state: 'held', admitted: true });
  }

  async #refused(response: ServiceResponse): Promise<ModelResponse> {
    const { code, message, costLimit, notSent } = creditRefusal(response.status, await readRefusalCode(response));
    this.#context.refused(message, costLimit);
    if (notSent) await this.#note({ state: 'refused', reason: code });
    return { ok: false, status: response.status, body: null };
  }

  /** A record that stays "dispatched" is put right by its reconciliation, so this never fails the call. */
  async #note(change: Partial<CreditRecord>): Promise<void> {
    const record = { ...dispatchedRecord(this.uuid, this.#context.modelRunId), ...change };
    await writeCreditRecord(this.#host, record, { current: this.uuid }).catch(() => {});
  }
}

async function readRefusalCode(response: ServiceResponse): Promise<unknown> {
  const bytes = await readBodyUpTo(response, MAX_REFUSAL_BYTES).catch(() => undefined);
  const reply = bytes && bytes.length <= MAX_REFUSAL_BYTES ? parseJson(bytes.toString()) : undefined;
  return isRecord(reply) ? reply.code : undefined;
}
