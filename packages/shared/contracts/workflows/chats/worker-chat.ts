/** The chats that the service relays as plain text, because a registered worker takes part. */
import { z } from 'zod';
import { closed, int, list, OffsetTimestamp, oneOf, text, Uuid } from '../../fields.ts';
import { ChatBody } from '../vocabulary.ts';

/**
 * A plain set of fields, not a schema, so that both handoff kinds can spread it and stay closed
 * objects that differ by `kind`.
 */
const handoff = {
  handoffId: Uuid,
  workflowRunId: Uuid,
  stageId: Uuid,
  stageAttempt: int(1),
  executorId: Uuid,
  personaId: text(1, 100),
  personaRevision: int(1),
};

const RegisteredWorker = closed({ kind: z.literal('registered_worker'), ...handoff });
const DeviceHandoff = closed({ kind: z.literal('tarrowind'), ...handoff, nodeId: Uuid, nodeEpoch: int(1) });
const Person = closed({ kind: z.literal('human'), userId: Uuid });

export const ChatParticipant = z.discriminatedUnion('kind', [RegisteredWorker, DeviceHandoff]);
export type ChatParticipant = z.output<typeof ChatParticipant>;

/**
 * Requests name their fields in snake case, as in `reply_to`, and replies in camel case, as in
 * `replyTo`. The shapes below cannot be swapped between the two without renaming.
 */
const request = { version: z.literal(1), lease_id: Uuid };
/**
 * Message cursors start at 1, so the default of 0 lies before the first message.
 */
const read = { after: int(0).default(0) };
const send = { message_id: Uuid, body: ChatBody, reply_to: Uuid.optional() };
const reply = {
  version: z.literal(1),
  transport: z.literal('authenticated_server_text'),
  authority: z.literal('data_only'),
  accountId: Uuid,
  projectId: Uuid,
  flowId: Uuid,
};
const message = { id: Uuid, cursor: int(1), createdAt: OffsetTimestamp, body: ChatBody, replyTo: Uuid.optional() };
/**
 * Unlike a message’s cursor, the page’s may be 0, which leaves a valid value for a chat that has
 * no messages yet.
 */
const page = { cursor: int(0), hasMore: z.boolean() };

/** Between the agents of a flow and its registered workers. */
export const WorkerChatRequest = oneOf(
  'operation',
  { channel: {}, read, send: { ...send, recipient_id: Uuid } },
  request,
);
export type WorkerChatRequest = z.output<typeof WorkerChatRequest>;

export const WorkerChatMessage = closed({ ...message, sender: ChatParticipant, recipient: ChatParticipant });
export type WorkerChatMessage = z.output<typeof WorkerChatMessage>;

/**
 * `self` is part of every variant, so each reply names the participant it answers. A page holds at
 * most 8 messages, and `hasMore` tells the caller whether to read on.
 */
export const WorkerChatReply = oneOf(
  'operation',
  {
    channel: { members: list(ChatParticipant, 0, 16) },
    read: { messages: list(WorkerChatMessage, 0, 8), ...page },
    send: { message: WorkerChatMessage, idempotent: z.boolean() },
  },
  { ...reply, self: ChatParticipant },
);
export type WorkerChatReply = z.output<typeof WorkerChatReply>;

/** Between a person and a registered worker. */
export const HumanChatRequest = oneOf('operation', { read, send }, request);
export type HumanChatRequest = z.output<typeof HumanChatRequest>;

/**
 * The device kind stays in the union only to be turned down by the refinement. If it were removed,
 * the sender would still fail, but with a general union error in place of the advice.
 */
export const HumanChatMessage = closed({
  ...message,
  sender: z
    .discriminatedUnion('kind', [Person, RegisteredWorker, DeviceHandoff])
    .refine((sender) => sender.kind !== 'tarrowind', 'Use the paired-computer channel for native conversations.'),
});
export type HumanChatMessage = z.output<typeof HumanChatMessage>;

/**
 * Kept as a plain shape because `list` wraps it as a closed item, while `read` and `send` spread
 * it into the reply itself.
 */
const thread = { worker: RegisteredWorker, canSend: z.boolean() };
export const HumanChatReply = oneOf(
  'operation',
  {
    list: { threads: list(closed(thread), 0, 30) },
    read: { ...thread, messages: list(HumanChatMessage, 0, 8), ...page },
    send: { ...thread, message: HumanChatMessage, idempotent: z.boolean() },
  },
  reply,
);
export type HumanChatReply = z.output<typeof HumanChatReply>;
