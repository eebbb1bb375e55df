/*
 * Checks the membership and message schemas of the flow chat by changing one valid record a little
 * at a time. Small numbers stand for handoffs, with 1 as the asking one, so each case reads as a
 * small graph of parents and children. A case without a message is one that the schema accepts;
 * the others name the rule that they break.
 */
import { describeRecord } from '../../testing/cases.ts';
import { digest, id, idOf, utcTime } from '../testing/records.ts';
import { ChannelMembership, FlowChatMessage } from './flow-chat.ts';

const member = (number: number) => ({
  handoffId: idOf(number),
  workflowRunId: id,
  stageId: id,
  stageAttempt: 1,
  nodeId: id,
  nodeEpoch: 1,
  personaId: 'a',
  personaRevision: 1,
});
/**
 * The default request number keeps the requests of different pairs distinct: 1 and 2 give 12, 1
 * and 3 give 13. Passing 7 for both makes the duplicate that one case needs.
 */
const relation = (parent: number, child: number, request = parent * 10 + child) => ({
  grantId: id,
  requestId: idOf(request),
  policyDigest: digest,
  parentHandoffId: idOf(parent),
  parentLeaseId: id,
  childHandoffId: idOf(child),
  childLeaseId: id,
  maxParentBytes: 8000,
  maxChildBytes: 32_000,
  expiresAt: utcTime,
});
const under = (...relations: object[]) => ({ granted: { relations } });
const INCONSISTENT = 'Channel membership is inconsistent.';
const PAIRS = 'Granted chat requires exact parent/child pairs.';

// The base has three members, so a grant from 1 to 2 alone fails, as member 3 is left unpaired.
// With 2 over 1 and 1 over 3, `self` is a child and yet has two relations, which fails too.
describeRecord(
  'ChannelMembership',
  ChannelMembership,
  {
    accountId: id,
    projectId: id,
    flowId: id,
    self: member(1),
    members: [1, 2, 3].map(member),
    activeMemberIds: [1, 2, 3].map(idOf),
  },
  [
    [{ activeMemberIds: [idOf(1)] }],
    [{ activeMemberIds: [idOf(2)] }, INCONSISTENT],
    [{ activeMemberIds: [1, 1].map(idOf) }, INCONSISTENT],
    [{ activeMemberIds: [1, 4].map(idOf) }, INCONSISTENT],
    [{ 'members.3': member(2) }, INCONSISTENT],
    [{ 'self.nodeEpoch': 2 }, INCONSISTENT],
    [{ self: null }, 'self: *'],
    [under(relation(1, 2), relation(1, 3))],
    [{ ...under(relation(2, 1)), members: [1, 2].map(member), activeMemberIds: [1, 2].map(idOf) }],
    [under(relation(1, 2)), PAIRS],
    [under(relation(2, 1), relation(1, 3)), PAIRS],
    [under(relation(1, 2), relation(2, 3)), PAIRS],
    [under(relation(1, 2, 7), relation(1, 3, 7)), PAIRS],
    [{ ...under(relation(1, 1)), members: [member(1)], activeMemberIds: [idOf(1)] }, PAIRS],
    [{ ...under(relation(1, 2), relation(1, 3)), activeMemberIds: [1, 2].map(idOf) }, PAIRS],
  ],
);

// A lone space passes because this body is not trimmed. The euro sign takes three bytes in UTF-8,
// so 2667 of them make 8001 bytes.
describeRecord(
  'FlowChatMessage',
  FlowChatMessage,
  {
    kind: 'native_flow_chat',
    version: 1,
    id,
    flowId: id,
    projectId: id,
    sender: member(1),
    recipientId: id,
    sequence: 1,
    createdAt: 1,
    body: 'Hello',
    grant: relation(1, 2),
  },
  [[{ body: ' ' }], [{ body: '€'.repeat(2667) }, 'body: Message is too large.']],
);
