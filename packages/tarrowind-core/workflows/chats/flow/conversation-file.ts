/** All that was said in one handoff's conversation, as the encrypted store keeps it. */
import { closed, int, list, Sha256Hex, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { ChannelMember, FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { StoredChatMessage } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { ToolRefusal } from '../../../agent/run-loop/tool.ts';
import type { RoleApproval } from '../../role-approval.ts';

/** Of each kind: sent, received, and between agent and person. */
export const MAX_MESSAGES = 100;
const PAGE = 8;

/** An agent that is refused reads this, and may go on with its work. */
export const noConversation: Refusal = refusal(
  () => new ToolRefusal('This agent conversation is unavailable. Check its current Flow roles and paired computers.'),
);

const ReceivedEntry = closed({ cursor: int(1), message: FlowChatMessage });
export type ReceivedEntry = z.output<typeof ReceivedEntry>;

export const FlowChatState = closed({
  version: z.literal(1),
  historyBinding: Sha256Hex.optional(),
  flowId: Uuid,
  self: ChannelMember,
  /** The sequence number of the next message to send. */
  next: int(1),
  sent: list(FlowChatMessage, 0, MAX_MESSAGES),
  received: list(ReceivedEntry, 0, MAX_MESSAGES).refine(areNumberedInOrder),
  human: list(StoredChatMessage, 0, MAX_MESSAGES).refine(areNumberedInOrder).default([]),
});
export type FlowChatState = z.output<typeof FlowChatState>;

export function conversationKey({ projectId, handoffId }: { projectId: string; handoffId: string }): string {
  return `native-flow-chat:${projectId}:${handoffId}`;
}

/** A conversation is continued and shown only under the approval and the device key that it began with. */
export function chatHistoryBinding(approval: RoleApproval, nodeEpoch: number): string {
  return sha256Hex(JSON.stringify({ approval, nodeEpoch }));
}

/** The first few after a cursor. When there are none, the cursor is that of the list's end. */
export function pageOf<Entry extends { cursor: number }>(
  entries: readonly Entry[],
  after: number,
  matches: (entry: Entry) => boolean = () => true,
): { messages: Entry[]; cursor: number; hasMore: boolean } {
  const later = entries.slice(after).filter(matches);
  const messages = later.slice(0, PAGE);
  return { messages, cursor: messages.at(-1)?.cursor ?? entries.length, hasMore: later.length > PAGE };
}

function areNumberedInOrder(entries: readonly { cursor: number }[]): boolean {
  return entries.every(({ cursor }, index) => cursor === index + 1);
}
