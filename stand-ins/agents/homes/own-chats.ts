/** Conversations that the owner held with an agent at the terminal, laid out as that agent would have left them. */
import { randomUUID } from 'node:crypto';
import { utimesSync } from 'node:fs';
import { basename } from 'node:path';
import type { AgentHome } from '../agent-home.ts';
import { type Conversation, keepConversation } from '../sessions/conversations.ts';
import { addToTranscript, transcriptOf } from '../sessions/transcripts.ts';

export type OwnChat = Partial<Conversation> & { cwd: string; minutesAgo?: number };

export const TIDE_CHAT: Conversation['messages'] = [
  { from: 'owner', text: 'Mend the tide table' },
  { from: 'command', text: 'npm test' },
  { from: 'edit', text: 'tides.ts' },
  { from: 'agent', text: 'The table is mended.' },
];

/** Gives the chat's id and the path that its transcript has if the agent is Claude Code. */
export function layOutChat(home: AgentHome, { minutesAgo = 5, ...given }: OwnChat) {
  const updatedAt = Date.now() - minutesAgo * 60_000;
  const chat = { id: randomUUID(), messages: TIDE_CHAT, updatedAt, ...given };
  const transcript = transcriptOf(home, chat);
  keepConversation(home, chat);
  if (basename(home.folder) === '.claude') {
    for (const said of chat.messages) addToTranscript(home, chat, said, 'cli');
    utimesSync(transcript, new Date(chat.updatedAt), new Date(chat.updatedAt));
  }
  return { id: chat.id, transcript };
}
