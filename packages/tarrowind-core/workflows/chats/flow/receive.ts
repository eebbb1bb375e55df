/*
 * Takes a relayed envelope and stores its payload as a message that this handoff has heard. What
 * depends on the envelope, the membership and the sender's device is checked first. What depends
 * on earlier messages is checked inside the change, against the same lists that the save extends.
 * Waiting readers are woken last, when the message can be found.
 */
import { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { isFilled } from '@tarrowind/shared/json.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { RelayMessage } from '../../../devices/sealed/envelope.ts';
import { sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import type { Conversation } from './conversation.ts';
import { MAX_MESSAGES, noConversation } from './conversation-file.ts';
import { fitsBudget, isPermitted, repliesRightly } from './permission.ts';

/** True once the message is stored, false when it is not for this handoff. */
export async function receive(chat: Conversation, relayed: RelayMessage): Promise<boolean> {
  const { data: message } = FlowChatMessage.safeParse(relayed.payload);
  // A payload that does not parse leaves no message, so it also ends in false instead of a
  // refusal.
  if (message?.recipientId !== chat.options.handoffId) return false;
  const { id, flowId, projectId, sender, sequence } = message;
  // No page for the person can hold a blank message: one would hide all the others.
  noConversation.need(isFilled(message.body));
  noConversation.need(relayed.runId === flowId && relayed.messageId === id && relayed.expiresAt > Date.now());
  const membership = await chat.membership();
  noConversation.need(isPermitted(membership, message));
  noConversation.need(flowId === membership.flowId && projectId === membership.projectId);
  noConversation.need(sameDeviceIdentity(await chat.deviceOf(sender), relayed.sender));

  await chat.change(membership, async ({ sent, received }, save) => {
    const heard = received.map((entry) => entry.message);
    const earlier = [...heard, ...sent].find((other) => other.id === id);
    // A second delivery of the identical message saves nothing but still counts as stored; the
    // same id with other content is refused.
    if (earlier) return noConversation.need(sameRecord(earlier, message));
    // Catches a sequence number that its sender has already used under a different id.
    const isReplayed = heard.some(
      (other) => other.sender.handoffId === sender.handoffId && other.sequence === sequence,
    );
    noConversation.need(received.length < MAX_MESSAGES && !isReplayed);
    noConversation.need(repliesRightly(message, sent) && fitsBudget(message, heard));
    noConversation.need(isPermitted(await chat.membership(membership), message));
    await save({ received: [...received, { cursor: received.length + 1, message }] });
  });
  chat.wakeUps.wakeAll();
  return true;
}
