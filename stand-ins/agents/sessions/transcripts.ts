/** Claude Code's transcripts: a line of JSON for each message, in a folder named after the working folder. */
import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { AgentHome } from '../agent-home.ts';
import type { Conversation, Said } from './conversations.ts';

export const transcriptOf = (home: AgentHome, { id, cwd }: Conversation) =>
  home.path('projects', cwd.replaceAll(/[^a-zA-Z0-9]/g, '-'), `${id}.jsonl`);

/** The entry point is "cli" for a person at a terminal, and "sdk-cli" under `-p`. */
export function addToTranscript(home: AgentHome, session: Conversation, said: Said, entrypoint: string): void {
  const { id: sessionId, cwd, updatedAt = Date.now() } = session;
  const type = said.from === 'owner' ? 'user' : 'assistant';
  const about = { uuid: randomUUID(), isSidechain: false, timestamp: new Date(updatedAt), entrypoint, cwd, sessionId };
  const path = transcriptOf(home, session);
  mkdirSync(dirname(path), { recursive: true });
  appendFileSync(path, `${JSON.stringify({ type, message: { role: type, ...messageOf(said) }, ...about })}\n`);
}

function messageOf({ from, text }: Said): object {
  if (from === 'owner') return { content: text };
  if (from === 'agent') return { content: [{ type: 'text', text }], stop_reason: 'end_turn' };
  const use =
    from === 'command' ? { name: 'Bash', input: { command: text } } : { name: 'Write', input: { file_path: text } };
  return { content: [{ type: 'tool_use', ...use }], stop_reason: 'tool_use' };
}
