/** Reads what lately happened in one conversation, from the agent that keeps it. */
import { isRecord } from '@tarrowind/shared/json.ts';
import { withCodexReader } from '../../../agent/cli/probes/codex-reader.ts';
import { type AcpHandlers, METHOD_NOT_FOUND } from '../../../agent/cli/sessions/cursor/acp-connection.ts';
import type { Message } from '../../../agent/cli/sessions/lines.ts';
import { locateTranscript, readTranscriptRecords } from '../existing-tasks/claude/transcript-files.ts';
import { claudeStillWorking, transcriptState } from '../existing-tasks/claude/transcript-state.ts';
import { isActiveTurn, readCodexTurns } from '../existing-tasks/codex.ts';
import { CURSOR_TIMEOUT_MS, withCursorAgent } from '../existing-tasks/cursor.ts';
import type { ExistingTaskTarget } from '../existing-tasks/existing-task.ts';
import { hideIds } from '../existing-tasks/texts.ts';
import { claudeEntries } from './entries/claude.ts';
import { codexEntries } from './entries/codex.ts';
import { cursorEntries } from './entries/cursor.ts';
import type { DetailEntry } from './entries/entry.ts';

const CODEX_TURNS = 8;
const MAX_CURSOR_UPDATES = 5000;
/**
 * Typed as unknown so that `includes` takes whatever an update holds, also undefined. A history
 * that ends in one of these kinds counts as still working, and one that ends in any other kind
 * counts as at rest.
 */
const UNFINISHED_UPDATES: unknown[] = ['user_message_chunk', 'agent_thought_chunk', 'tool_call', 'tool_call_update'];

export interface Activity {
  entries: DetailEntry[];
  working: boolean;
}

export interface ActivitySources {
  /** The programs that can be asked. */
  codex: string | null;
  cursor: string | null;
  now: number;
  signal: AbortSignal;
}

/**
 * One object serves every reader that has nothing to tell. It is never changed, since
 * `readActivity` maps the entries into a new array.
 */
const NOTHING: Activity = { entries: [], working: false };
const READERS = { 'claude-code': readClaude, codex: readCodex, cursor: readCursor };

/** No entry holds the conversation's id. */
export async function readActivity(target: ExistingTaskTarget, sources: ActivitySources): Promise<Activity> {
  // The provider picks the reader. Whichever it is, its entries pass through the same hiding of
  // the id below, so a reader need not do that itself.
  const { entries, working } = await READERS[target.provider](target, sources);
  return { entries: entries.map((entry) => ({ ...entry, text: hideIds(entry.text, [target.id]) })), working };
}

async function readClaude({ id, cwd }: ExistingTaskTarget, { now }: ActivitySources): Promise<Activity> {
  const file = await locateTranscript(id);
  if (!file) return NOTHING;
  const records = await readTranscriptRecords(file);
  const working = claudeStillWorking(file, transcriptState(file, records, now), now);
  return { entries: claudeEntries(records, cwd), working };
}

async function readCodex({ id, cwd }: ExistingTaskTarget, { codex, signal }: ActivitySources): Promise<Activity> {
  if (!codex) return NOTHING;
  const turns = await withCodexReader({ executable: codex, signal }, (reader) =>
    readCodexTurns(reader, id, CODEX_TURNS),
  );
  if (!turns) return NOTHING;
  // The turns come newest first. They are reversed so that the entries run from oldest to newest,
  // while `turns[0]` is still the latest turn and alone decides `working`. With no turns, the
  // empty object stands in for it.
  return { entries: codexEntries(turns.toReversed(), cwd), working: isActiveTurn(turns[0] ?? {}) };
}

async function readCursor(target: ExistingTaskTarget, { cursor, signal }: ActivitySources): Promise<Activity> {
  if (!cursor) return NOTHING;
  const updates = await loadCursorHistory(cursor, target, signal);
  // Without updates, `at(-1)` is undefined, which is not in the list, so an empty chat is not
  // working.
  const working = UNFINISHED_UPDATES.includes(updates.at(-1)?.sessionUpdate);
  return { entries: cursorEntries(updates, target.cwd), working };
}

/** Cursor tells a chat's history while it loads the chat. */
async function loadCursorHistory(
  executable: string,
  { id, cwd }: ExistingTaskTarget,
  signal: AbortSignal,
): Promise<Message[]> {
  // Filled by the notification handler while the load is under way. It keeps the newest 5000: the
  // 5001st push returns 5001, and the oldest update is dropped.
  const updates: Message[] = [];
  const handlers: AcpHandlers = {
    request(_method, _params, requestId, connection) {
      // Whatever the agent asks of this client is answered with an error, so that it does not wait
      // for a reply that would never come.
      void connection.fail(requestId, METHOD_NOT_FOUND, 'This client only reads history.');
    },
    notification(method, { sessionId, update }) {
      // Updates of another session, or without a proper body, would mix foreign steps into this
      // history.
      if (method !== 'session/update' || sessionId !== id || !isRecord(update)) return;
      // Of a very long chat it is the end that is wanted.
      if (updates.push(update) > MAX_CURSOR_UPDATES) updates.shift();
    },
  };
  // The reply to the load is not used. It only marks the point after which `updates` may be
  // returned.
  await withCursorAgent({ executable, cwd, handlers, signal }, (connection) =>
    connection.request('session/load', { sessionId: id, cwd, mcpServers: [] }, CURSOR_TIMEOUT_MS),
  );
  return updates;
}
