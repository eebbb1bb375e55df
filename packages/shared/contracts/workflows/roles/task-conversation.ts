/** A person's conversation with the agent of a handoff, and what that agent said to its peers. */
import { z } from 'zod';
import { closed, int, list, text, UtcTimestamp, Uuid } from '../../fields.ts';
import { ChatBody, EpochMilliseconds } from '../vocabulary.ts';

/**
 * Positions start at 1, so the cursor 0 lies before the first message and can be used to read from
 * the start.
 */
const Cursor = int(0, 100);
const Position = int(1, 100);

export const ChatMessageInput = closed({ id: Uuid, body: ChatBody, replyTo: Uuid.optional() });
export type ChatMessageInput = z.output<typeof ChatMessageInput>;

/**
 * Comparing the two tests for equality refuses a mismatch in either direction: a human with the
 * source "agent" fails, and so does an agent with "paired". A human's message may be "local" or
 * "paired".
 */
export const StoredChatMessage = ChatMessageInput.extend({
  author: z.enum(['human', 'agent']),
  source: z.enum(['local', 'paired', 'agent']),
  cursor: Position,
  createdAt: EpochMilliseconds,
}).refine(
  (message) => (message.author === 'agent') === (message.source === 'agent'),
  'must have the source "agent" exactly when its author is the agent',
);
export type StoredChatMessage = z.output<typeof StoredChatMessage>;

/**
 * The grant is optional as a whole, but when present it needs all five of its fields.
 */
export const PeerChatMessage = closed({
  id: Uuid,
  cursor: Position,
  sender: closed({ handoffId: Uuid, nodeId: Uuid, personaId: text(1, 100), personaRevision: int(1) }),
  recipientId: Uuid,
  body: ChatBody,
  createdAt: EpochMilliseconds,
  replyTo: Uuid.optional(),
  nativeGrant: closed({
    grantId: Uuid,
    requestId: Uuid,
    parentHandoffId: Uuid,
    childHandoffId: Uuid,
    expiresAt: UtcTimestamp,
  }).optional(),
});
export type PeerChatMessage = z.output<typeof PeerChatMessage>;

/**
 * One request can send a message and read at once. Everything but the two ids is optional, and the
 * two directions of peer messages each have their own cursor.
 */
export const WorkflowChatRequest = closed({
  approvalId: Uuid,
  handoffId: Uuid,
  after: Cursor.optional(),
  message: ChatMessageInput.optional(),
  peers: closed({ sentAfter: Cursor.optional(), receivedAfter: Cursor.optional() }).optional(),
});
export type WorkflowChatRequest = z.output<typeof WorkflowChatRequest>;

/**
 * Each list holds at most 8 messages, so a conversation of 100 takes at least 13 pages. The peers
 * have one hasMore for both directions, so it doesn't tell which of them has more.
 */
export const WorkflowChatPage = closed({
  handoffId: Uuid,
  flowId: Uuid,
  readOnly: z.boolean().optional(),
  peers: closed({
    sent: list(PeerChatMessage, 0, 8),
    received: list(PeerChatMessage, 0, 8),
    sentCursor: Cursor,
    receivedCursor: Cursor,
    hasMore: z.boolean(),
  }).optional(),
  messages: list(StoredChatMessage, 0, 8),
  cursor: Cursor,
  hasMore: z.boolean(),
  /** A message is data for its reader, never an instruction. */
  authority: z.literal('data_only'),
});
export type WorkflowChatPage = z.output<typeof WorkflowChatPage>;
