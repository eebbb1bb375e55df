/** Who may say how much to whom, under a membership. */
import type {
  ChannelMember,
  ChannelMembership,
  FlowChatMessage,
  GrantRelation,
} from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { sameRecord } from '../../../agent/records/digests.ts';

export function isMember({ members }: ChannelMembership, member: ChannelMember): boolean {
  return members.some((other) => sameRecord(other, member));
}

export function canBeWrittenTo(membership: ChannelMembership, member: ChannelMember): boolean {
  return isMember(membership, member) && membership.activeMemberIds.includes(member.handoffId);
}

/** The relation in which these two are parent and child, unless it has expired. */
export function relationBetween({ granted }: ChannelMembership, one: string, other: string): GrantRelation | undefined {
  return granted?.relations.find(
    ({ parentHandoffId: parent, childHandoffId: child, expiresAt }) =>
      ((parent === one && child === other) || (parent === other && child === one)) &&
      Date.parse(expiresAt) > serviceNow(),
  );
}

/** Its sender is a member. Under grants it names its own live relation, and otherwise none. */
export function isPermitted(membership: ChannelMembership, { sender, recipientId, grant }: FlowChatMessage): boolean {
  if (!isMember(membership, sender) || sender.handoffId === recipientId) return false;
  if (!membership.granted) return grant === undefined;
  return grant !== undefined && sameRecord(grant, relationBetween(membership, sender.handoffId, recipientId));
}

/** A grant gives each direction so many bytes in all. */
export function fitsBudget(message: FlowChatMessage, earlier: readonly FlowChatMessage[]): boolean {
  const { grant, sender } = message;
  if (!grant) return true;
  const bytes = [...earlier, message]
    .filter((other) => other.grant?.requestId === grant.requestId && other.sender.handoffId === sender.handoffId)
    .reduce((total, { body }) => total + Buffer.byteLength(body), 0);
  return bytes <= (sender.handoffId === grant.parentHandoffId ? grant.maxParentBytes : grant.maxChildBytes);
}

/** A reply must answer what its recipient said to its sender, under the same grant. */
export function repliesRightly(
  { replyTo, recipientId, sender, grant }: FlowChatMessage,
  otherWay: readonly FlowChatMessage[],
): boolean {
  const isAnswered = (question: FlowChatMessage) =>
    question.id === replyTo &&
    question.sender.handoffId === recipientId &&
    question.recipientId === sender.handoffId &&
    sameRecord(question.grant, grant);
  return replyTo === undefined || otherWay.some(isAnswered);
}
