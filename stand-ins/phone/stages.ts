/** The phone's side of a workflow: it seals a stage's task, opens its result, and reviews its children. */
import { randomUUID } from 'node:crypto';
import type { DeviceClient } from '@tarrowind/core/devices/relay/device-client.ts';
import { SHORT_LIFE_MS } from '@tarrowind/core/devices/relay/send.ts';
import type { DeviceIdentity } from '@tarrowind/core/devices/sealed/identity.ts';
import type { OpenedStageResult, StageBinding } from '@tarrowind/core/devices/sealed/workflow-records.ts';
import type { WorkflowPageSnapshot } from '@tarrowind/core/engine/api/records/workflow-pages.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import type { NativeChildRequest } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import type { WorkflowRoleConfiguration } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { SealedOutput } from '../service/data/workflow-tables.ts';
import type { StageOrder } from '../service/workflows/control-routes.ts';
import type { WorkflowOrders } from '../service/workflows/orders.ts';
import { resultHashOf } from '../service/workflows/results.ts';
import { waitFor } from './wait-for.ts';

/**
 * In UTF-16 or other units as `firstUnits` counts them. It bounds only what `relay` hands to a
 * parent; the `text` of a `StageResult` is left whole.
 */
const MAX_RELAYED_TEXT = 16_000;

/** As a role's status tells it. */
export type Role = Pick<WorkflowRoleConfiguration, 'approvalId' | 'execution'>;

/**
 * A child's stage is sealed with none of these, so its step is always the one that fits its role.
 */
export interface StageOptions {
  /** Laid over the step that fits the role. */
  step?: Partial<StageOrder['step']>;
  /** That of another stage, so that the two may talk. */
  flowId?: string;
  featureId?: string;
}

export interface StageResult extends OpenedStageResult {
  /** The agent's answer. */
  text: string;
  /** What the service sees of it. */
  output: SealedOutput;
}

/** A child that the parent has asked for, with its task opened. */
export interface AskedChild {
  /**
   * As the service lists it, with its `protected_request` still sealed.
   */
  request: NativeChildRequest;
  /**
   * Goes unchanged into the child's input on approval.
   */
  task: string;
  /** Of the role that the request names. */
  approvalId: string;
  /** Starts it on that role. */
  approve(role: Role): Promise<ReviewedChild>;
  decline(): Promise<void>;
}

/**
 * Approval only starts the child. The parent gets nothing from it until `relay` is called.
 */
export interface ReviewedChild {
  stage: PhoneStage;
  /** Waits for the child's result, and hands its text to the parent. */
  relay(): Promise<StageResult>;
}

/**
 * Shared by a phone's stages and by the stages of their children.
 */
export interface StageParts {
  client: DeviceClient;
  identity: DeviceIdentity;
  orders: WorkflowOrders;
  /**
   * Must work without its object, since `say` takes it out of the parts before calling it.
   */
  now(): number;
}

/** The device client checks the trust itself; a phone has nothing to add. */
const allowed = async () => {};

/**
 * The phone makes the handoff and run ids itself and seals the input under them before the service
 * hears of the stage. The flow id comes from the service's answer, whether or not `options` named
 * one.
 */
export async function startStage(
  parts: StageParts,
  role: Role,
  input: object,
  options: StageOptions,
): Promise<PhoneStage> {
  const { binding, order } = await sealStage(parts, role, input, options);
  return new PhoneStage(parts, binding, (await parts.orders.start(order)).flow_id);
}

/**
 * Keeps the binding that its input was sealed under, because the same binding is needed to open
 * the result. Nothing of the stage's progress is held here; each look asks the service again.
 */
export class PhoneStage {
  readonly handoffId: string;
  readonly runId: string;
  readonly flowId: string;
  readonly #parts: StageParts;
  readonly #binding: StageBinding;
  /**
   * Counts this object's own messages: the first `say` sends 1, the second 2.
   */
  #sequence = 0;

  constructor(parts: StageParts, binding: StageBinding, flowId: string) {
    this.handoffId = binding.handoffId;
    this.runId = binding.runId;
    this.flowId = flowId;
    this.#parts = parts;
    this.#binding = binding;
  }

  /** As the service has it now. */
  state(): ReturnType<WorkflowOrders['stage']> {
    return this.#parts.orders.stage(this.handoffId);
  }

  /**
   * A claim shows as a lease on the handoff. It says nothing of whether the run has got any
   * further.
   */
  async claimed(): Promise<void> {
    await waitFor(async () => (await this.state()).handoff.lease_id, 'The computer did not claim the stage.');
  }

  /** Waits for it. Fails at once when the run has ended without one. */
  async result(withinMs?: number): Promise<StageResult> {
    // Output is looked at before the status, so a run that has ended with output still counts as
    // delivered. Without output, a run that is still `running` gives a falsy value and the wait
    // goes on, while any other status throws.
    const delivered = async () => {
      const { handoff, run } = await this.state();
      if (!handoff.output && run.status !== 'running')
        throw new Error(`The run ended without a result: ${run.status}.`);
      return handoff.output;
    };
    const output = await waitFor(delivered, 'No result came.', withinMs);
    // An output can be present without a sealed result, and then there is nothing for the phone to
    // open.
    if (!output.protected_result) throw new Error('The result stayed on its computer.');
    const opened = await this.#parts.client.readWorkflowResult(this.#binding, output.protected_result, allowed);
    const { value } = opened.execution;
    // Any other shape of value gives an empty text instead of an error. `relay` relies on this to
    // put the status in its place.
    return { ...opened, output, text: isRecord(value) && typeof value.text === 'string' ? value.text : '' };
  }

  async cancel(): Promise<void> {
    await this.#parts.orders.end(this.handoffId, 'cancel');
  }

  /** Makes the phone a member of the flow, to whom the agent can write. */
  join(): ReturnType<WorkflowOrders['addMember']> {
    return this.#parts.orders.addMember(this.handoffId, this.#parts.identity.deviceId);
  }

  /**
   * Joins the flow for each message, as the sender is the member that `join` gives. The number is
   * taken before that wait, so calls that overlap still get different ones, and a send that fails
   * uses its number up.
   */
  async say(body: string, replyTo?: string): Promise<FlowChatMessage> {
    const { client, now } = this.#parts;
    const message: FlowChatMessage = {
      kind: 'native_flow_chat',
      version: 1,
      id: randomUUID(),
      flowId: this.flowId,
      projectId: this.#binding.projectId,
      sequence: ++this.#sequence,
      sender: await this.join(),
      recipientId: this.handoffId,
      createdAt: now(),
      body,
      ...(replyTo && { replyTo }),
    };
    // Sent under the flow's id, where `showPage` sends under the run's.
    await client.send(this.#binding.peer, this.flowId, message.id, message, SHORT_LIFE_MS);
    return message;
  }

  /** What is not given is that of an empty work page, seen just now. */
  async showPage(page: Partial<WorkflowPageSnapshot['page']>, observedAt = this.#parts.now()): Promise<void> {
    // The peer is split off so that the snapshot carries the project, run, handoff and step ids,
    // but only the account id of the computer's identity.
    const { peer, ...ids } = this.#binding;
    const { accountId } = peer;
    const url = `${buildSettings.webAppUrl}/app/${accountId}/projects/${ids.projectId}/work`;
    const snapshot: WorkflowPageSnapshot = {
      kind: 'native_workflow_page',
      version: 1,
      accountId,
      ...ids,
      observedAt,
      page: { url, title: 'Work', width: 390, height: 844, text: '', truncated: false, controls: [], ...page },
    };
    await this.#parts.client.send(peer, this.runId, randomUUID(), snapshot, SHORT_LIFE_MS);
  }

  /**
   * Looking decides nothing: a request stays to be found until it is approved or declined.
   */
  askedChild(): Promise<AskedChild> {
    return waitFor(() => this.waitingChild(), 'The agent asked for no child.');
  }

  /** The oldest that needs a review now. */
  async waitingChild(): Promise<AskedChild | undefined> {
    const { client, orders } = this.#parts;
    // Takes the first pending one, so its being the oldest rests on the order in which
    // `childrenOf` lists them.
    const request = (await orders.childrenOf(this.handoffId)).find(({ status }) => status === 'pending_review');
    if (!request) return undefined;
    const { id: requestId, target } = request;
    const { projectId, peer, runId: parentRunId, handoffId: parentHandoffId } = this.#binding;
    // Names the parent's run, handoff and computer, not the child's. It opens the request here and
    // later seals the child's result, which is for the parent to read.
    const binding = { projectId, peer, parentRunId, parentHandoffId, requestId, target };
    const task = await client.readNativeChildRequest(binding, request.protected_request, allowed);
    const { agent_id: agentId, approval_id: approvalId } = await orders.executor(target.executor_id);
    // Those of the executor that the request targets, not of the role later given to `approve`.
    // They go into both the child's input and the relayed result.
    const ids = { agentId, approvalId };

    const approve = async (role: Role): Promise<ReviewedChild> => {
      const input = { task, native_child: { requestId, parentHandoffId, ...ids } };
      const sealed = await sealStage(this.#parts, role, input, {});
      // Like `startStage`, but the order goes through `dispatchChild`, which ties it to the
      // request.
      const stage = new PhoneStage(
        this.#parts,
        sealed.binding,
        (await orders.dispatchChild(requestId, sealed.order)).flow_id,
      );
      const relay = async () => {
        const result = await stage.result();
        // Taken from the output as the service holds it, so trimming or cutting the text below
        // does not change it.
        const sourceResultHash = resultHashOf(result.output);
        // A text of 20,000 units is cut to 16,000. One of blanks alone trims to nothing, and the
        // parent is told the child's status instead.
        const text =
          firstUnits(result.text.trim(), MAX_RELAYED_TEXT) || `The child’s task was ${result.execution.status}.`;
        const data = { ...ids, childHandoffId: stage.handoffId, childRunId: stage.runId, sourceResultHash, text };
        await orders.relayResult(requestId, await client.sealNativeChildResult(binding, data, allowed));
        return result;
      };
      return { stage, relay };
    };
    return { request, task, approvalId, approve, decline: () => orders.declineChild(requestId) };
  }
}

/**
 * Trust must be in place beforehand: the wait is for the role's registration, while the trusted
 * computers are looked up once. Sealing comes last, as it needs the finished binding.
 */
async function sealStage({ client, orders }: StageParts, role: Role, input: object, options: StageOptions) {
  const executor = await executorOf(orders, role);
  const peer = (await client.listTrustedPeers()).find(({ deviceId }) => deviceId === executor.node_id);
  if (!peer) throw new Error('This phone does not trust the computer of that role.');
  // The options are laid on top one level deep, so a given `model_binding` replaces the whole of
  // the role's.
  const step: StageOrder['step'] = {
    id: 'stage',
    kind: 'task',
    title: 'A stage from the phone',
    execution: 'external',
    executor_binding: { executor_id: executor.id, approval_id: role.approvalId },
    ...bindingOf(role, executor),
    ...options.step,
  };
  // The step's id is read after the options are applied: with `step: { id: 'draft' }`, `stepId` is
  // `draft` too.
  const binding = {
    projectId: executor.project_id,
    runId: randomUUID(),
    handoffId: randomUUID(),
    stepId: step.id,
    peer,
  };
  // Repeats the binding's handoff and run ids, so that the service's record and the sealed input
  // speak of the same stage.
  const order: StageOrder = {
    id: binding.handoffId,
    run_id: binding.runId,
    flow_id: options.flowId,
    feature_id: options.featureId,
    executor_id: executor.id,
    step,
    input: await client.sealWorkflowInput(binding, input, allowed),
  };
  return { binding, order };
}

/**
 * A role may be known from its computer before the service lists its executor, hence the wait.
 */
function executorOf(orders: WorkflowOrders, { approvalId }: Role) {
  return waitFor(() => orders.executorOf(approvalId), 'The role has not registered with the service.');
}

/**
 * Gives one of two bindings by the kind of execution. Both name the executor's `node_id`, the
 * device whose key `sealStage` looks for among the trusted peers.
 */
function bindingOf(
  { execution }: Role,
  { node_id, agent_id }: { node_id: string; agent_id: string },
): Partial<StageOrder['step']> {
  if (execution.kind === 'cli') {
    const { provider, model, effort } = execution;
    return { cli_binding: { provider, model, effort, funding: 'subscription', node_id, agent_id } };
  }
  // The model's one name fills both `provider_model_id` and `local_model_id`.
  const { endpointId, protocol, model, maxOutputTokens, reasoningEffort, funding } = execution;
  return {
    model_binding: {
      provider: 'endpoint',
      protocol,
      funding,
      provider_model_id: model,
      max_output_tokens: maxOutputTokens,
      reasoning_effort: reasoningEffort,
      execution_target: { kind: 'endpoint', endpoint_id: endpointId, node_id, local_model_id: model },
    },
  };
}
