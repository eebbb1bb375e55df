import type { ChannelMember } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import type { ChatParticipant, WorkerChatMessage } from '@tarrowind/shared/contracts/workflows/chats/worker-chat.ts';
import type { NativeChildRequest } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import type { DeviceEnvelope } from '@tarrowind/shared/contracts/workflows/device-envelope.ts';
import type { Row } from '../data/tables.ts';
import type { GrantOrder } from './children/grants.ts';
import type { StageOrder } from './control-routes.ts';
import type { Stage } from './stages.ts';

type ControlCall = <Answer>(method: string, path: string, body?: unknown) => Promise<Answer>;

/** The workflows' part of the control interface, with types. A stage is named by its handoff's id. */
export class WorkflowOrders {
  readonly #call: ControlCall;

  constructor(call: ControlCall) {
    this.#call = call;
  }

  executor(id: string): Promise<Row<'executors'>> {
    return this.#call('GET', `/executors/${id}`);
  }

  /** Undefined until the role has registered. */
  async executorOf(approvalId: string): Promise<Row<'executors'> | undefined> {
    return (await this.#call<Row<'executors'>[]>('GET', `/data/executors?approval_id=${approvalId}`)).at(-1);
  }

  /** The input must be sealed already: the phone's `startStage` does both. */
  start(order: StageOrder): Promise<Row<'handoffs'>> {
    return this.#call('POST', '/stages', order);
  }

  stage(handoffId: string): Promise<Stage> {
    return this.#call('GET', `/stages/${handoffId}`);
  }

  end(handoffId: string, how: 'cancel' | 'fail'): Promise<Row<'runs'>> {
    return this.#call('POST', `/stages/${handoffId}/${how}`);
  }

  addMember(handoffId: string, deviceId: string): Promise<ChannelMember> {
    return this.#call('POST', `/stages/${handoffId}/members`, { device_id: deviceId });
  }

  addWorker(handoffId: string): Promise<ChatParticipant> {
    return this.#call('POST', `/stages/${handoffId}/workers`);
  }

  /** What the agent answers is in the table `workerMessages`. */
  sayAsWorker(handoffId: string, worker: ChatParticipant, body: string): Promise<WorkerChatMessage> {
    return this.#call('POST', `/stages/${handoffId}/worker-messages`, { worker_id: worker.handoffId, body });
  }

  /** The stage must be claimed, and the policies published. Change the row to revoke the grant or let it expire. */
  grantChildren(handoffId: string, order: GrantOrder = {}): Promise<Row<'childGrants'>> {
    return this.#call('POST', `/stages/${handoffId}/grants`, order);
  }

  /** Those that need a review, whatever their status. */
  childrenOf(handoffId: string): Promise<NativeChildRequest[]> {
    return this.#call('GET', `/stages/${handoffId}/children`);
  }

  dispatchChild(requestId: string, order: StageOrder): Promise<Row<'handoffs'>> {
    return this.#call('POST', `/children/${requestId}/dispatch`, order);
  }

  async relayResult(requestId: string, sealed: DeviceEnvelope): Promise<void> {
    await this.#call('POST', `/children/${requestId}/relay`, sealed);
  }

  async declineChild(requestId: string): Promise<void> {
    await this.#call('POST', `/children/${requestId}/decline`);
  }
}
