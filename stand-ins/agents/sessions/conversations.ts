/** A conversation outlives its process, once it has had a message. */
import { type AgentHome, readJson, writeJson } from '../agent-home.ts';

export interface Conversation {
  id: string;
  cwd: string;
  messages: { from: 'owner' | 'agent'; text: string }[];
  /** Codex's last word on the thread's usage, which it repeats when the thread is resumed. */
  usage?: { turnId: string; tokenUsage: { total: CodexTokens; last: CodexTokens } };
}

export interface CodexTokens {
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens: number;
  reasoningOutputTokens: number;
}

const fileOf = (home: AgentHome, id: string) =>
  home.path('stand-in-conversations', `${id.replaceAll(/[^\w-]/g, '_')}.json`);

export function findConversation(home: AgentHome, id: string): Conversation | undefined {
  const kept = readJson<Conversation>(fileOf(home, id));
  return kept.id ? (kept as Conversation) : undefined;
}

export function keepConversation(home: AgentHome, conversation: Conversation): void {
  writeJson(fileOf(home, conversation.id), conversation);
}

export function addMessage(home: AgentHome, conversation: Conversation, from: 'owner' | 'agent', text: string): void {
  conversation.messages.push({ from, text });
  keepConversation(home, conversation);
}
