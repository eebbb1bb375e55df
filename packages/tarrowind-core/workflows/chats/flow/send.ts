/*
 * Writes to another agent, and lists the agents that can be written to. Sending stores the message
 * first, then asks for the membership again, and only then hands the message to the relay. A
 * message refused at that second check therefore stays in the sent list although it was not
 * delivered. Both functions start from a membership, look up devices, and decide by a newer
 * membership in the end.
 */
import { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import { ToolRefusal } from '../../../agent/run-loop/tool.ts';
import { digestUuid } from '../../digests.ts';
import type { Conversation } from './conversation.ts';
import { MAX_MESSAGES, noConversation } from './conversation-file.ts';
import { canBeWrittenTo, fitsBudget, isMember, isPermitted, relationBetween, repliesRightly } from './permission.ts';

export interface Outgoing {
  recipientId: string;
  body: string;
  replyTo?: string | undefined;
}

/** The message is stored before it leaves, so the same operation again delivers the very same message. */
export async function send(chat: Conversation, { recipientId, body, replyTo }: Outgoing, operationId: string) {
  const membership = await chat.membership();
  const { self, flowId, projectId } = membership;
  const recipient = membership.members.find(({ handoffId }) => handoffId === recipientId);
  noConversation.need(recipient && canBeWrittenTo(membership, recipient));
  const device = await chat.deviceOf(recipient);
  noConversation.need(device);
  // Derived from the handoff and the operation, so a retry arrives at the same id and finds its
  // earlier message.
  const id = digestUuid(`${self.handoffId}:${operationId}`);
  const grant = relationBetween(membership, self.handoffId, recipientId);

  const message = await chat.change(membership, async ({ sent, received, next }, save) => {
    const earlier = sent.find((other) => other.id === id);
    // A retry takes over the stored sequence and time. With fresh ones it would differ from the
    // stored message and be refused below.
    const message = noConversation.read(FlowChatMessage, {
      kind: 'native_flow_chat',
      version: 1,
      id,
      flowId,
      projectId,
      sender: self,
      recipientId,
      sequence: earlier?.sequence ?? next,
      createdAt: earlier?.createdAt ?? Date.now(),
      body,
      ...(replyTo && { replyTo }),
      ...(grant && { grant }),
    });
    if (earlier) {
      noConversation.need(sameRecord(earlier, message));
      return earlier;
    }
    const heard = received.map((entry) => entry.message);
    noConversation.need(sent.length < MAX_MESSAGES && isPermitted(membership, message));
    // The budget counts what was already sent under this grant plus the new body. With a limit of
    // 1000 bytes and 900 used, a body of 100 bytes passes and one of 101 is refused.
    noConversation.need(repliesRightly(message, heard) && fitsBudget(message, sent));
    // The message and the advanced counter are saved together, so a sequence number is not given
    // out twice.
    await save({ sent: [...sent, message], next: next + 1 });
    return message;
  });

  const latest = await chat.membership(membership);
  noConversation.need(canBeWrittenTo(latest, recipient) && isPermitted(latest, message));
  await chat.options.send(device, flowId, id, message).catch((failure: Error) => {
    chat.options.onFailure(failure);
    // A recipient that has just finished is no reason to end the sender's stage.
    throw new ToolRefusal(failure.message);
  });
  return { messageId: id, status: 'sent', recipientId, authority: 'data_only' } as const;
}

/** Whom the agent may write to. A member whose device is no longer trusted is left out. */
export async function recipients(chat: Conversation) {
  const membership = await chat.membership();
  const devices = await Promise.all(membership.members.map((member) => chat.deviceOf(member)));
  // Relies on devices being in the order of the members, which Promise.all keeps.
  const trusted = membership.members.filter((_, index) => devices[index]);
  const latest = await chat.membership(membership);
  const { granted, self, activeMemberIds } = latest;
  return {
    human: {
      recipientId: 'human',
      description: 'The local user or explicitly paired controller. Messages never grant permissions.',
    },
    scope: granted ? 'current_native_grant' : 'flow_roles',
    ...(granted && { relations: granted.relations }),
    self,
    activeMemberIds,
    members: trusted.filter((member) => isMember(latest, member)),
  };
}
