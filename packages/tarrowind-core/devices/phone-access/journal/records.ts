/** What a journal holds, and the small changes of a session that all its users make. */
import { randomUUID } from 'node:crypto';
import { Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { z } from 'zod';
import type { SessionEvent } from '../../../agent/cli/sessions/contract.ts';
import { Provider, RemoteCommand } from '../commands/command.ts';
import { hideIds } from '../existing-tasks/texts.ts';

const MAX_EVENT_CHARS = 8000;

const Snapshot = z.object({
  status: z.enum(['idle', 'running', 'needs_attention', 'interrupted', 'error']),
  turn_id: z.string().nullable(),
});

const Event = z.looseObject({
  id: z.string(),
  kind: z.enum(['status', 'assistant', 'error']),
  text: z.string(),
}) as z.ZodType<SessionEvent>;

/** It is sent again just as it was stored. */
const EventsBatch = z.object({
  request_id: z.string(),
  host_id: z.string(),
  session_id: z.string(),
  expected_turn_id: z.string().nullable(),
  ...Snapshot.shape,
  approval: z.unknown().optional(),
  events: z.array(Event),
});
export type EventsBatch = z.output<typeof EventsBatch>;

const RemoteSession = z.object({
  provider: Provider.default('codex'),
  workspace_id: z.string(),
  project_id: z.string(),
  root: z.string(),
  /** The agent's own id of the conversation. It never reaches the service. */
  thread_id: z.string().optional(),
  cwd: z.string().optional(),
  /** It continues one of the user's own conversations. */
  adopted: z.boolean().optional(),
  snapshot: Snapshot,
  acked_turn_id: z.string().nullable(),
  /** Not yet acknowledged, oldest first. */
  events: z.array(Event),
  pending_batch: EventsBatch.optional(),
  delivery_blocked: z.boolean().optional(),
  delivery_error: z.string().optional(),
  /** The continued conversation as it was last seen: Cursor's, and Claude Code's. */
  chat_updated_at: z.string().optional(),
  transcript: z.object({ size: z.number(), mtimeMs: z.number() }).optional(),
});
export type RemoteSession = z.output<typeof RemoteSession>;

const RemoteCommandResult = z.object({
  host_id: z.string(),
  command_id: z.string(),
  lease_token: z.string(),
  status: z.enum(['succeeded', 'failed']),
  session: Snapshot,
  events: z.array(Event),
});
export type RemoteCommandResult = z.output<typeof RemoteCommandResult>;

/** What came of a command. */
export type CommandOutcome = Pick<RemoteCommandResult, 'status' | 'session' | 'events'>;

const CommandRecord = z.object({
  command: RemoteCommand,
  phase: z.enum(['dispatching', 'result', 'acked', 'quarantined']),
  result: RemoteCommandResult.optional(),
});
export type CommandRecord = z.output<typeof CommandRecord>;

export const RemoteControlJournal = z.object({
  version: z.literal(1),
  identity: z.string(),
  host_id: Uuid,
  registered: z.boolean().optional(),
  sessions: z.record(z.string(), RemoteSession),
  commands: z.record(z.string(), CommandRecord),
});
export type RemoteControlJournal = z.output<typeof RemoteControlJournal>;

/** Something that the worker itself has to say. */
export function note(text: string): SessionEvent {
  return { id: randomUUID(), kind: 'error', text: firstUnits(text, MAX_EVENT_CHARS) };
}

/** An agent may well name its conversation, as in a failure to open it. */
export function withoutId({ thread_id }: RemoteSession, text: string): string {
  return hideIds(text, thread_id ? [thread_id] : []);
}

export function addEvent(session: RemoteSession, event: SessionEvent): void {
  session.events.push({ ...event, text: firstUnits(withoutId(session, event.text), MAX_EVENT_CHARS) });
}

/** Also while the turn waits for an approval. */
export function hasActiveTurn({ snapshot }: RemoteSession): boolean {
  return snapshot.status === 'running' || snapshot.turn_id !== null;
}

export function breakOff(session: RemoteSession, why: string): void {
  session.snapshot = { status: 'needs_attention', turn_id: null };
  session.events.push(note(why));
}

export function isSettled({ phase }: CommandRecord): boolean {
  return phase === 'acked' || phase === 'quarantined';
}
