/** The agent reads what others said, and may wait for it. Waiting sends nothing and starts nobody. */
import type { ChannelMembership } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import type { ToolContext } from '../../../agent/run-loop/tool.ts';
import type { Conversation } from './conversation.ts';
import { noConversation, pageOf, type ReceivedEntry } from './conversation-file.ts';
import { isPermitted } from './permission.ts';
import { type Outgoing, send } from './send.ts';

/** A change of the membership wakes nobody, so a waiter looks again this often. */
const LOOK_EVERY_MS = 5000;
/**
 * Sixteen looks have fifteen waits between them, up to 75 seconds at full length. With the tool's
 * maximum of 60 seconds, this limit therefore matters when wake-ups cut the waits short.
 */
const MAX_LOOKS = 16;

const WAIT_LIMIT = 'No new permitted messages before the wait limit. No message or task was started.';
const LOOK_LIMIT =
  'The bounded observation limit was reached without new permitted messages. No message or task was started.';
const NO_REPLY = 'No reply before the wait limit. Read the channel later; no additional task was started.';

export interface Reading {
  after?: number;
  humanAfter?: number;
  timeoutSeconds?: number;
}

export async function readChannel(
  chat: Conversation,
  { after = 0, humanAfter = 0, timeoutSeconds = 0 }: Reading,
  signal: AbortSignal,
) {
  const deadline = performance.now() + timeoutSeconds * 1000;
  let earlier: ChannelMembership | undefined;
  for (let looks = 1; ; looks++) {
    // Prepared before looking, so that a message stored while the look is still running can end
    // the wait that follows.
    const waitForNews = waitOf(chat, deadline, signal);
    const { membership, agents, human } = await look(chat, after, signal, earlier);
    const person = pageOf(human, humanAfter);
    // A cursor handed back is never lower than the one given: after 7 with a page cursor of 5
    // stays 7.
    const page = {
      ...agents,
      cursor: Math.max(after, agents.cursor),
      humanMessages: person.messages,
      humanCursor: Math.max(humanAfter, person.cursor),
      humanHasMore: person.hasMore,
      authority: 'data_only',
    };
    // With a timeout of 0 the first look is returned even when it is empty.
    if (timeoutSeconds === 0 || agents.messages.length > 0 || person.messages.length > 0) return page;
    if (performance.now() >= deadline) return { ...page, status: 'waiting', reason: WAIT_LIMIT };
    if (looks === MAX_LOOKS) return { ...page, status: 'waiting', reason: LOOK_LIMIT };
    earlier = membership;
    await waitForNews();
  }
}

export async function ask(
  chat: Conversation,
  { recipientId, body, timeoutSeconds = 30 }: Outgoing & { timeoutSeconds?: number },
  { operationId, signal }: ToolContext,
) {
  noConversation.need(!signal.aborted);
  const sent = await send(chat, { recipientId, body }, operationId);
  // The time starts once the message has been sent, so a slow delivery does not shorten the wait
  // for the answer.
  const deadline = performance.now() + timeoutSeconds * 1000;
  // The answer must name this question and come from the agent that was asked; other messages are
  // passed over here and stay in the channel.
  const isReply = ({ message }: ReceivedEntry) =>
    message.replyTo === sent.messageId && message.sender.handoffId === recipientId;
  for (let after = 0; ; ) {
    const waitForNews = waitOf(chat, deadline, signal);
    const { messages, cursor, hasMore } = (await look(chat, after, signal)).agents;
    const reply = messages.find(isReply)?.message;
    if (reply) return { ...sent, status: 'answered', reply };
    if (performance.now() >= deadline) return { ...sent, status: 'waiting', reason: NO_REPLY };
    after = cursor;
    // While more pages remain the next one is read at once, because the answer may already be
    // stored there.
    if (!hasMore) await waitForNews();
  }
}

/** What was received is shown only while it would still be taken. */
async function look(chat: Conversation, after: number, signal: AbortSignal, earlier?: ChannelMembership) {
  noConversation.need(!signal.aborted);
  const membership = await chat.membership(earlier);
  const { received, human } = await chat.load(membership);
  const page = pageOf(received, after, ({ message }) => isPermitted(membership, message));
  // One entry per sender, so eight messages from two agents need two device checks. A single
  // sender without a device refuses the whole page.
  const senders = new Map(page.messages.map(({ message: { sender } }) => [sender.handoffId, sender]));
  for (const sender of senders.values()) noConversation.need(await chat.deviceOf(sender));
  // A grant can expire while the devices are looked up, so the page is filtered again. Its cursor
  // stays as it was, and the next read goes past whatever was dropped here.
  const latest = await chat.membership(membership);
  const messages = page.messages.filter(({ message }) => isPermitted(latest, message));
  return { membership, agents: { ...page, messages }, human };
}

function waitOf(chat: Conversation, deadline: number, signal: AbortSignal): () => Promise<void> {
  const sleep = chat.wakeUps.fromNow();
  // The sleep never exceeds the time left: with 1200 ms to go it lasts 1200 ms, not 5000. Either
  // the call or the conversation itself can abort it.
  return () =>
    sleep(Math.min(LOOK_EVERY_MS, deadline - performance.now()), AbortSignal.any([signal, chat.options.signal]));
}
