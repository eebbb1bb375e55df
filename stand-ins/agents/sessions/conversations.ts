/** A conversation outlives its process, once it has had a message. */
import { existsSync, readdirSync } from 'node:fs';
import { type AgentHome, readJson, writeJson } from '../agent-home.ts';

/** The text of a command is its command line, and that of an edit its file. */
export interface Said {
  from: 'owner' | 'agent' | 'command' | 'edit';
  text: string;
}

export interface Conversation {
  id: string;
  cwd: string;
  messages: Said[];
  updatedAt?: number;
  /** Laid over what the agent's list says of it. */
  listed?: object;
  /** Codex's status of the last turn, while that has no end. */
  openTurn?: 'interrupted' | 'inProgress' | undefined;
  /** Codex's last word on the thread's usage, which it repeats when the thread is resumed. */
  usage?: { turnId: string; tokenUsage: { total: CodexTokens; last: CodexTokens } };
}

export interface CodexTokens {
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens: number;
  reasoningOutputTokens: number;
}

const FOLDER = 'stand-in-conversations';
const fileOf = (home: AgentHome, id: string) => home.path(FOLDER, `${id.replaceAll(/[^\w-]/g, '_')}.json`);

export function findConversation(home: AgentHome, id: string): Conversation | undefined {
  const kept = readJson<Conversation>(fileOf(home, id));
  return kept.id ? (kept as Conversation) : undefined;
}

/** Newest first. */
export function pageOfConversations(home: AgentHome, cursor: string | undefined, size: number) {
  const files = existsSync(home.path(FOLDER)) ? readdirSync(home.path(FOLDER)) : [];
  const all = files
    .flatMap((file) => (file.endsWith('.json') && findConversation(home, file.slice(0, -5))) || [])
    .sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
  const end = Number(cursor ?? 0) + size;
  return { page: all.slice(end - size, end), nextCursor: end < all.length ? String(end) : null };
}

export function keepConversation(home: AgentHome, conversation: Conversation): void {
  writeJson(fileOf(home, conversation.id), conversation);
}

export function addMessage(home: AgentHome, conversation: Conversation, from: Said['from'], text: string): void {
  conversation.updatedAt = Date.now();
  conversation.messages.push({ from, text });
  keepConversation(home, conversation);
}
