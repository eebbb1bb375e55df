/** A task's conversation as far as it was read, page by page. */
import type {
  PeerChatMessage,
  StoredChatMessage,
  WorkflowChatPage,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';

const KEPT_MESSAGES = 100;

export interface ConversationTarget {
  approvalId: string;
  handoffId: string;
  /** Stands above the agent's messages. */
  name: string;
  /** The task has ended. */
  readOnly: boolean;
}

export interface OpenConversation extends ConversationTarget {
  messages: StoredChatMessage[];
  cursor: number;
  /** The agent's exchanges with other agents. */
  sent: PeerChatMessage[];
  received: PeerChatMessage[];
  sentCursor: number;
  receivedCursor: number;
  hasMore: boolean;
  /** It may have arrived, so until a page shows it, only this very message is sent again. */
  pending: { id: string; body: string } | null;
}

export function unread(target: ConversationTarget): OpenConversation {
  const exchanges = { sent: [], received: [], sentCursor: 0, receivedCursor: 0 };
  return { ...target, ...exchanges, messages: [], cursor: 0, hasMore: false, pending: null };
}

export function withPage(held: OpenConversation, { peers, ...page }: WorkflowChatPage): OpenConversation {
  const messages = merged(held.messages, page.messages);
  const { pending } = held;
  const delivered = messages.some(
    ({ id, author, body }) => id === pending?.id && author === 'human' && body === pending.body,
  );
  return {
    ...held,
    readOnly: page.readOnly ?? false,
    messages,
    cursor: page.cursor,
    hasMore: page.hasMore || peers?.hasMore === true,
    pending: delivered ? null : pending,
    ...(peers && {
      sent: merged(held.sent, peers.sent),
      received: merged(held.received, peers.received),
      sentCursor: peers.sentCursor,
      receivedCursor: peers.receivedCursor,
    }),
  };
}

/** A known message keeps its place. */
function merged<Message extends { id: string }>(held: Message[], read: Message[]): Message[] {
  return [...new Map([...held, ...read].map((message) => [message.id, message])).values()].slice(-KEPT_MESSAGES);
}
