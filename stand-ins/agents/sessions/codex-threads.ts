/** What Codex's app server tells of its saved threads. It counts time in seconds. */
import type { AgentHome } from '../agent-home.ts';
import { type Methods, Refusal } from './client.ts';
import { type Conversation, findConversation, pageOfConversations, type Said } from './conversations.ts';

export function threadReading(home: AgentHome): Methods {
  // The refusal thrown here becomes an error reply in `Rpc.receive`, so the methods below need no
  // check of their own.
  const saved = (id: string) => {
    const thread = findConversation(home, id);
    if (!thread) throw new Refusal(-32600, `thread not loaded: ${id}`);
    return thread;
  };
  // Threads come in pages of 25 unless the client sets a limit. Turns are reversed before they are
  // cut, so a limit of 1 gives the newest.
  return {
    'thread/list': ({ cursor, limit = 25 }) => {
      const { page, nextCursor } = pageOfConversations(home, cursor, limit);
      return { data: page.map(outlineOf), nextCursor };
    },
    'thread/read': ({ threadId }) => ({ thread: outlineOf(saved(threadId)) }),
    'thread/turns/list': ({ threadId, limit }) => ({ data: turnsOf(saved(threadId)).reverse().slice(0, limit) }),
  };
}

/**
 * Rounds down: 1999 ms is second 1. A thread without a time counts as 0.
 */
const secondsOf = ({ updatedAt = 0 }: Conversation) => Math.floor(updatedAt / 1000);

/**
 * `listed` is spread last, so what a thread holds there replaces the values before it.
 */
function outlineOf(thread: Conversation): object {
  const { id, cwd, messages, listed } = thread;
  const fixed = { name: null, ephemeral: false, parentThreadId: null, source: 'cli', turns: [] };
  return { id, cwd, preview: messages[0]?.text ?? '', updatedAt: secondsOf(thread), ...fixed, ...listed };
}

/** A turn that another process is running shows as interrupted, without an end. */
function turnsOf(thread: Conversation): object[] {
  // Each message of the owner opens a turn, and what follows belongs to it. Items before the first
  // such message are left out.
  const turns: object[][] = [];
  for (const said of thread.messages) {
    if (said.from === 'owner') turns.push([]);
    turns.at(-1)?.push(itemOf(said));
  }
  const ended = { status: 'completed', startedAt: secondsOf(thread), completedAt: secondsOf(thread) };
  // Laid over the last turn only. Without an open turn the spread adds nothing, and the turn stays
  // completed.
  const open = thread.openTurn && { status: thread.openTurn, completedAt: null };
  return turns.map((items, index) => ({ items, ...ended, ...(index === turns.length - 1 && open) }));
}

function itemOf({ from, text }: Said): object {
  if (from === 'owner') return { type: 'userMessage', content: [{ type: 'text', text }] };
  if (from === 'agent') return { type: 'agentMessage', text };
  if (from === 'command') return { type: 'commandExecution', command: text };
  return { type: 'fileChange', changes: [{ path: text }] };
}
