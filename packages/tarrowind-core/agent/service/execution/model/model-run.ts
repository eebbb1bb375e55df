import { contextStageError } from '@tarrowind/shared/agent/context-failures.ts';
import { isContextChanged, nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import type { CreditStop } from '../../../credit/notices.ts';
import { invocationUuid } from '../../../records/digests.ts';
import { ToolRefusal } from '../../../run-loop/tool.ts';
import { journalKey } from '../../../store/operation-journal.ts';
import type { FrozenContext } from '../../context/frozen-context.ts';
import { isRetryableNetworkError } from '../../context/offline-context.ts';
import { isStopped, type NativeRun } from '../../run/run.ts';
import { accessChange } from '../../run/stop-causes.ts';
import type { ModelRunServices } from './model-run-services.ts';
import { checkRoute, type ModelRoute } from './route.ts';
import type { Explanation } from './why-it-stopped.ts';

/**
 * One model at work on a task, as its provider, tools, journal and reports all see it: where it may send, which of its
 * calls the service has admitted, and what first went wrong.
 */
export class ModelRun {
  readonly services: ModelRunServices;
  readonly run: NativeRun;
  readonly route: ModelRoute;
  readonly endpoint: ModelEndpoint;
  readonly frozen: FrozenContext;
  /** When each call of this execution was sent, by the loop's id of it. */
  readonly startedAt = new Map<string, number>();
  readonly #admitted = new Set<string>();
  readonly #neverBegun = new Set<string>();
  #firstStop: Explanation | undefined;

  constructor(
    services: ModelRunServices,
    run: NativeRun,
    route: ModelRoute,
    endpoint: ModelEndpoint,
    frozen: FrozenContext,
  ) {
    this.services = services;
    this.run = run;
    this.route = route;
    this.endpoint = endpoint;
    this.frozen = frozen;
  }

  /** The loop only knows that a step failed. The first failure says why; later ones mostly follow from it. */
  get firstStop(): Explanation | undefined {
    return this.#firstStop;
  }

  explainStop(explanation: Explanation): void {
    this.#firstStop ??= explanation;
    this.services.authority.forget(this.run);
  }

  explainCreditStop(stop: CreditStop, cause?: RunStopCause): void {
    if (!this.#firstStop) this.run.creditStop = stop;
    this.explainStop({ text: stop.text, cause });
  }

  explainServiceFailure(stage: 'admission' | 'usage', failure: unknown): void {
    const task = this.run.snapshot.id.slice(0, 8);
    if (!this.#firstStop) this.services.ground.log.warn(`agent: task ${task}, ${stage}: ${redactForLog(failure)}`);
    const otherwise = stage === 'usage' ? ({ reason: 'usage_unconfirmed' } as const) : undefined;
    this.explainStop({
      text: nativeErrorMessage(contextStageError(stage, failure)),
      cause: isContextChanged(failure) ? { reason: 'context_changed' } : (accessChange(failure) ?? otherwise),
    });
  }

  current(): Promise<FolderIdentity> {
    return this.services.authority.current(this.run);
  }

  async recheck(): Promise<FolderIdentity> {
    const refusal = 'Endpoint destination changed during execution';
    return (await checkRoute(this.services, this.run, this.route, refusal)).identity;
  }

  wasAdmitted(callId: string): boolean {
    return this.#admitted.has(callId);
  }

  /** Before a call is sent and before each effect that it asks for, as the project's rules may have changed since. */
  async admit(callId: string): Promise<void> {
    try {
      await this.#register(callId);
    } catch (failure) {
      this.explainServiceFailure('admission', failure);
      throw failure;
    }
  }

  beforeEffect(operationId: string): Promise<void> {
    return this.admit(callOf(operationId));
  }

  /** Takes the steps of a call or a tool that come before any effect. If they fail, nothing was done. */
  async beforehand<T>(operationId: string, steps: () => Promise<T>): Promise<T> {
    try {
      return await steps();
    } catch (failure) {
      // A refusal is the tool's result, and is recorded as that.
      if (failure instanceof ToolRefusal) throw failure;
      if (isRetryableNetworkError(failure)) this.explainServiceFailure('admission', failure);
      await this.strike(operationId);
      throw failure;
    }
  }

  /**
   * Takes an operation that surely had no effect out of the journal again, so that the resumed task may do it. A
   * workflow has its own ways, and a stopped run is not resumed.
   */
  async strike(operationId: string): Promise<void> {
    const { run, route } = this;
    if (run.workflowBinding || run.workflowControlled || isStopped(run)) return;
    const key = journalKey(route.modelRunId, operationId);
    await run.store.remove(key);
    run.artifacts = run.artifacts.filter((artifact) => artifact !== key);
    this.#neverBegun.add(operationId);
  }

  wasNeverBegun(operationId: string): boolean {
    return this.#neverBegun.has(operationId);
  }

  async #register(callId: string): Promise<void> {
    const { route, endpoint } = this;
    const { sessionId, context } = this.frozen;
    const identity = await this.recheck();
    if (sessionId) {
      await identity.request(`/agent/native/sessions/${sessionId}/turns`, {
        invocation_id: invocationUuid(callId),
        run_id: route.modelRunId,
        bound_audit_id: context.auditId,
        context_bundle_id: context.bundleId,
        context_manifest_hash: context.manifestHash,
        provider: route.model.provider,
        model: route.model.model,
        ...(endpoint.funding === 'credits'
          ? { funding_mode: 'credits' }
          : { endpoint_id: endpoint.id, funding_mode: endpoint.auth === 'none' ? 'local' : 'byok' }),
      });
    }
    this.#admitted.add(callId);
  }
}

/** The id of the model call that asked for a tool operation. */
export function callOf(operationId: string): string {
  const callId = operationId.replace(/:tool:(\d+):\d+$/, ':invocation:$1');
  if (callId === operationId) throw new Failure(UNEXPLAINED, 'Invalid tool operation identity');
  return callId;
}
