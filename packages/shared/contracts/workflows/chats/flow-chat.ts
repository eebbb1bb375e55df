/** The sealed chat between the agents of one flow, and who may take part in it. */
import { z } from 'zod';
import { areDistinct, closed, int, list, Sha256Hex, text, UtcTimestamp, Uuid } from '../../fields.ts';
import { EpochMilliseconds, UntrimmedChatBody } from '../vocabulary.ts';

/** One handoff of the flow, served by this app on some device. */
export const ChannelMember = closed({
  handoffId: Uuid,
  workflowRunId: Uuid,
  stageId: Uuid,
  stageAttempt: int(1),
  nodeId: Uuid,
  nodeEpoch: int(1),
  personaId: text(1, 100),
  personaRevision: int(1),
});
export type ChannelMember = z.output<typeof ChannelMember>;

/** A parent and a child that talk under a grant. */
export const GrantRelation = closed({
  grantId: Uuid,
  requestId: Uuid,
  policyDigest: Sha256Hex,
  parentHandoffId: Uuid,
  parentLeaseId: Uuid,
  childHandoffId: Uuid,
  childLeaseId: Uuid,
  maxParentBytes: int(1, 8000),
  maxChildBytes: int(1, 32_000),
  expiresAt: UtcTimestamp,
});
export type GrantRelation = z.output<typeof GrantRelation>;

const Channel = closed({
  accountId: Uuid,
  projectId: Uuid,
  flowId: Uuid,
  self: ChannelMember,
  members: list(ChannelMember, 1, 16),
  activeMemberIds: list(Uuid, 1, 16),
  granted: closed({ relations: list(GrantRelation, 0, 8) }).optional(),
});
type Channel = z.output<typeof Channel>;

/** Whom the asking handoff, `self`, may talk to. */
export const ChannelMembership = Channel.refine(isConsistent, 'Channel membership is inconsistent.').refine(
  hasExactPairs,
  'Granted chat requires exact parent/child pairs.',
);
export type ChannelMembership = z.output<typeof ChannelMembership>;

/** What one handoff's device sends another's, sealed. */
export const FlowChatMessage = closed({
  kind: z.literal('native_flow_chat'),
  version: z.literal(1),
  id: Uuid,
  flowId: Uuid,
  projectId: Uuid,
  sender: ChannelMember,
  recipientId: Uuid,
  sequence: int(1),
  createdAt: EpochMilliseconds,
  body: UntrimmedChatBody,
  replyTo: Uuid.optional(),
  grant: GrantRelation.optional(),
});
export type FlowChatMessage = z.output<typeof FlowChatMessage>;

const MEMBER_FIELDS = ChannelMember.keyof().options;

function isSameMember(one: ChannelMember, other: ChannelMember): boolean {
  return MEMBER_FIELDS.every((field) => one[field] === other[field]);
}

function isConsistent({ self, members, activeMemberIds }: Channel): boolean {
  const ids = new Set(members.map((member) => member.handoffId));
  return (
    ids.size === members.length &&
    areDistinct(activeMemberIds) &&
    activeMemberIds.includes(self.handoffId) &&
    activeMemberIds.every((id) => ids.has(id)) &&
    members.some((member) => isSameMember(member, self))
  );
}

/** Under a grant a parent sees its children, and a child its parent alone. */
function hasExactPairs({ self, members, activeMemberIds, granted }: Channel): boolean {
  if (!granted) return true;
  const { relations } = granted;
  const pairs = relations.map((relation) => [relation.parentHandoffId, relation.childHandoffId]);
  const paired = new Set(pairs.flat());
  const isChild = relations.some((relation) => relation.childHandoffId === self.handoffId);
  return (
    areDistinct(relations.map((relation) => relation.requestId)) &&
    pairs.every((pair) => areDistinct(pair) && pair.includes(self.handoffId)) &&
    paired.isSubsetOf(new Set(activeMemberIds)) &&
    members.every(({ handoffId }) => handoffId === self.handoffId || paired.has(handoffId)) &&
    (!isChild || relations.length === 1)
  );
}
