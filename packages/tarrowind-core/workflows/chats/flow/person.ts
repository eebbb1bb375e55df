/** Between the agent and the person. These messages never travel to another agent. */
import {
  ChatMessageInput,
  type StoredChatMessage,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import type { Conversation } from './conversation.ts';
import { MAX_MESSAGES, noConversation } from './conversation-file.ts';

/** The same message again is stored once. */
export async function appendHuman(
  chat: Conversation,
  input: ChatMessageInput,
  source: StoredChatMessage['source'],
): Promise<void> {
  const message = noConversation.read(ChatMessageInput, input);
  const { id, body, replyTo } = message;
  // Any source other than the agent counts as the person, whether the message came in as paired or
  // local.
  const author = source === 'agent' ? 'agent' : 'human';
  const membership = await chat.membership();
  await chat.change(membership, async ({ human }, save) => {
    // A repeat must match in source, body and replyTo. It then returns before saving, so the first
    // cursor and time stay as they were.
    const earlier = human.find((other) => other.id === id);
    if (earlier)
      return noConversation.need(earlier.source === source && earlier.body === body && earlier.replyTo === replyTo);
    noConversation.need(human.length < MAX_MESSAGES);
    // A reply must point at a stored message of the other author, so neither side can answer
    // itself.
    noConversation.need(!replyTo || human.some((other) => other.id === replyTo && other.author !== author));
    await chat.membership(membership);
    // Cursors follow the list length: with four messages stored, the new one gets 5.
    await save({ human: [...human, { ...message, source, author, cursor: human.length + 1, createdAt: Date.now() }] });
  });
  chat.wakeUps.wakeAll();
}
