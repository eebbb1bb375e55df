import type { ChannelMember, ChannelMembership } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { WorkflowDeviceSession } from '../../../devices/device-service/workflow-session.ts';
import type { Persistence } from '../../../devices/sealed/crypto-context.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { WakeUps } from '../../wake-ups.ts';
import { conversationKey, FlowChatState, noConversation } from './conversation-file.ts';

export interface FlowChatOptions {
  accountId: string;
  projectId: string;
  handoffId: string;
  nodeId: string;
  historyBinding: string;
  signal: AbortSignal;
  store: Persistence;
  /** Asks the service who belongs to the channel now. */
  current(): Promise<ChannelMembership>;
  /** Undefined unless that device is this one or a paired one, and not revoked. */
  peer(nodeId: string): Promise<DeviceIdentity | undefined>;
  send: WorkflowDeviceSession['sendMessage'];
  /** Hears the cause of a refusal that did not come from the conversation's own rules. */
  onFailure(failure: unknown): void;
}

/** What each step of a chat stands on: a fresh membership, checked devices, and the stored messages. */
export class Conversation {
  readonly options: FlowChatOptions;
  readonly wakeUps = new WakeUps();
  readonly #key: string;
  readonly #whileReady = between(() => this.ready());
  #closed = false;

  constructor(options: FlowChatOptions) {
    this.options = options;
    this.#key = conversationKey(options);
  }

  close(): void {
    this.#closed = true;
    this.wakeUps.wakeAll();
  }

  ready(): void {
    noConversation.need(!this.#closed && !this.options.signal.aborted);
  }

  /** Given an earlier one, it refuses when the flow or this handoff's place in it has changed since. */
  async membership(earlier?: ChannelMembership): Promise<ChannelMembership> {
    const { current, onFailure, accountId, projectId, handoffId, nodeId } = this.options;
    const now = await this.#whileReady(() => current().catch((failure) => void onFailure(failure)));
    noConversation.need(now?.accountId === accountId && now.projectId === projectId);
    noConversation.need(now.self.handoffId === handoffId && now.self.nodeId === nodeId);
    noConversation.need(!earlier || isSamePlace(earlier, now));
    return now;
  }

  /** Undefined when the member's device is not, or no longer, the one that the user paired. */
  async deviceOf({ nodeId, nodeEpoch }: ChannelMember): Promise<DeviceIdentity | undefined> {
    const { peer, onFailure, accountId } = this.options;
    const device = await this.#whileReady(() => peer(nodeId).catch((failure) => void onFailure(failure)));
    const isSame = device?.accountId === accountId && device.deviceId === nodeId && device.epoch === nodeEpoch;
    return isSame ? device : undefined;
  }

  async load(membership: ChannelMembership): Promise<FlowChatState> {
    const { store, historyBinding } = this.options;
    const { flowId, self } = membership;
    const empty = { version: 1, historyBinding, flowId, self, next: 1, sent: [], received: [] };
    const state = noConversation.read(FlowChatState, (await store.read(this.#key)) ?? empty);
    noConversation.need((state.historyBinding ?? historyBinding) === historyBinding && isSamePlace(state, membership));
    return state;
  }

  /** One change at a time, each on what is stored by then. */
  change<Result>(
    membership: ChannelMembership,
    work: (state: FlowChatState, save: (changed: Partial<FlowChatState>) => Promise<void>) => Promise<Result>,
  ): Promise<Result> {
    const { store } = this.options;
    return store.exclusive(this.#key, async () => {
      const state = await this.load(membership);
      return work(state, async (changed) => {
        this.ready();
        await store.write(this.#key, { ...state, ...changed });
      });
    });
  }
}

type Place = Pick<ChannelMembership, 'flowId' | 'self'>;

function isSamePlace(one: Place, other: Place): boolean {
  return one.flowId === other.flowId && sameRecord(one.self, other.self);
}
