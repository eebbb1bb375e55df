/*
 * Builds two chat channels in memory so that tests can drive both ends of one conversation. A
 * message that one channel sends is wrapped as a relay message, recorded in `flow.relayed` and
 * awaited through the other channel's `receive`. Both channels share one temporary store and read
 * the mutable `flow` object at the time of each call, so a test can change members, devices or the
 * relay between steps.
 */
import { randomUUID } from 'node:crypto';
import {
  type ChannelMember,
  ChannelMembership,
  type FlowChatMessage,
  type GrantRelation,
} from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { digest, id } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import type { RelayMessage } from '../../../devices/sealed/envelope.ts';
import { callerOf, temporaryStore } from '../../testing/call-tools.ts';
import { FlowChatChannel } from '../flow/channel.ts';

/** Two channels of one flow, wired to each other. Change `flow` to change what the service and the registry say. */
export function twoAgents(grant?: Partial<GrantRelation>) {
  const [first, second] = [newMember(), newMember()];
  const pair = { parentHandoffId: first.handoffId, childHandoffId: second.handoffId };
  // Without `grant` the relation is undefined. Otherwise the later spreads win: `{ maxParentBytes:
  // 10 }` lowers that one limit and leaves `maxChildBytes` at 32,000.
  const relation = grant && { ...ROOMY_GRANT, ...pair, ...grant };
  const flow = {
    flowId: randomUUID(),
    members: [first, second],
    inactive: [] as string[],
    relation,
    devices: new Map([first, second].map((member) => [member.nodeId, deviceOf(member)])),
    /** Runs before each answer of the service. */
    onAsked: () => {},
    isRelayDown: false,
    relayed: [] as RelayMessage[],
  };
  const store = temporaryStore();

  // The sending device comes from the message's own sender, so a sender changed through `fromBen`
  // changes the envelope with it.
  const relayed = (message: FlowChatMessage): RelayMessage => ({
    id: '1',
    sender: deviceOf(message.sender),
    runId: message.flowId,
    messageId: message.id,
    expiresAt: Date.now() + 60_000,
    payload: message,
  });

  function agentOf(self: ChannelMember, other: () => FlowChatChannel) {
    const stop = new AbortController();
    const { handoffId, nodeId } = self;
    const scope = { projectId: id, handoffId, nodeId, historyBinding: digest, store };
    const channel = new FlowChatChannel({
      ...scope,
      accountId: id,
      signal: stop.signal,
      async current() {
        // Runs before `flow` is read, so a change made by the hook already shows in this same
        // answer.
        flow.onAsked();
        const { flowId, members, inactive, relation } = flow;
        // An inactive member stays in `members` and is missing only from the active ids.
        const activeMemberIds = members.map((member) => member.handoffId).filter((one) => !inactive.includes(one));
        const granted = relation && { relations: [relation] };
        return ChannelMembership.parse({
          accountId: id,
          projectId: id,
          flowId,
          self,
          members,
          activeMemberIds,
          granted,
        });
      },
      peer: async (deviceId) => flow.devices.get(deviceId),
      async send(_peer, _flowId, _id, payload) {
        // Thrown before the push, so a message lost to a relay that is down is not recorded, while
        // one that the other agent refuses is.
        if (flow.isRelayDown) throw new Error('The relay is down.');
        const message = relayed(payload as FlowChatMessage);
        flow.relayed.push(message);
        await other().receive(message);
      },
      onFailure() {},
    });
    return { id: handoffId, member: self, scope, channel, stop, call: callerOf(channel.tools()) };
  }
  // The other channel is passed as a function because `ben` does not exist yet while `ann` is
  // built. The written type is needed because the two initialisers refer to each other.
  const ann: ReturnType<typeof agentOf> = agentOf(first, () => ben.channel);
  const ben: ReturnType<typeof agentOf> = agentOf(second, () => ann.channel);

  // Raised before use, so the first message from `fromBen` has sequence 1001 unless `changes` sets
  // another.
  let sequence = 1000;
  /** A message as Ben's device might send it, whatever his own channel would say to that. */
  const fromBen = (changes: Partial<FlowChatMessage> = {}) =>
    relayed({
      kind: 'native_flow_chat',
      version: 1,
      id: randomUUID(),
      flowId: flow.flowId,
      projectId: id,
      sender: second,
      recipientId: ann.id,
      sequence: ++sequence,
      createdAt: Date.now(),
      body: 'Hello',
      ...(relation && { grant: relation }),
      ...changes,
    });
  return { flow, store, ann, ben, fromBen };
}

const ROOMY_GRANT = {
  grantId: id,
  requestId: id,
  policyDigest: digest,
  parentLeaseId: id,
  childLeaseId: id,
  maxParentBytes: 8000,
  maxChildBytes: 32_000,
  expiresAt: '2999-01-01T00:00:00Z',
};

export function newMember(): ChannelMember {
  const ids = { handoffId: randomUUID(), workflowRunId: id, stageId: id, nodeId: randomUUID() };
  return { ...ids, stageAttempt: 1, nodeEpoch: 1, personaId: 'developer', personaRevision: 1 };
}

function deviceOf({ nodeId, nodeEpoch }: ChannelMember) {
  return { accountId: id, deviceId: nodeId, epoch: nodeEpoch, publicKey: `key of ${nodeId}` };
}
