/** Cursor's chats, as its agent lists them. */
import { neutralCursorFolder } from '../../../agent/cli/probes/sign-in-probes.ts';
import {
  type AcpConnection,
  type CursorAcpOptions,
  connectCursorAcp,
} from '../../../agent/cli/sessions/cursor/acp-connection.ts';
import { recordsOf, textOf } from '../../../agent/cli/sessions/lines.ts';
import { type ListingScope, TaskQuota } from './choose.ts';
import type { FoundTask, OpenElsewhere, Verification } from './existing-task.ts';
import { folderInside } from './folders.ts';
import { firstLine } from './texts.ts';

/**
 * The default limit for connecting, and the limit of each listing request.
 */
export const CURSOR_TIMEOUT_MS = 30_000;
/**
 * Ends the listing even if Cursor goes on handing out cursors.
 */
const MAX_PAGES = 10;
/** Cursor doesn't say whether a chat works. One that changed this lately is taken to. */
const WORKING_MS = 60_000;
/** Cursor may write a chat a moment after its turn has ended. */
const OWN_TURN_SLACK_MS = 10_000;
const CANCELLED = 'Cursor chat listing was cancelled.';

interface Chat {
  id: string;
  cwd: string;
  title: string;
  /**
   * Kept as Cursor wrote it, for `chatMovedOn` to compare later; `activeAt` is the same time
   * parsed.
   */
  updatedAt: string | null;
  /** 0 when it is not known. */
  activeAt: number;
}

export async function discoverCursorTasks(executable: string, scope: ListingScope): Promise<FoundTask[]> {
  const quota = new TaskQuota('cursor', scope);
  const chats = await listCursorChats(executable, scope.signal);
  for (const { id, cwd, title, activeAt } of chats.sort((a, b) => b.activeAt - a.activeAt)) {
    // The chats are sorted, so all that follow are at least as old. Those without a known time
    // have 0, sort last and end here too.
    if (quota.isTooOld(activeAt)) break;
    const place = await quota.placeFor(id, cwd);
    const status = scope.now - activeAt < WORKING_MS ? 'working' : 'idle';
    if (place) quota.take(place, { title, status, latest_message: null, activeAt });
  }
  return quota.found();
}

/**
 * Null stands both for a chat that isn't found and for one without a time; `chatMovedOn` answers
 * false to either.
 */
export async function cursorChatUpdatedAt(executable: string, chatId: string): Promise<string | null> {
  return (await findChat(executable, chatId))?.updatedAt ?? null;
}

/** `ownTurnAt` is the chat's time after the last turn from the phone, which is no sign of other work. */
export async function verifyCursorChat(
  executable: string,
  chatId: string,
  root: string,
  openElsewhere: OpenElsewhere,
  ownTurnAt?: string,
): Promise<Verification> {
  const chat = await findChat(executable, chatId);
  const cwd = chat && (await folderInside(chat.cwd, root));
  if (!chat || !cwd) return { ok: false, reason: 'gone' };
  // If the phone's turn left the chat at 12:00:00 and it now says 12:00:08, that is within the
  // slack, so the recent change doesn't make it count as working.
  const isOwnTurn = ownTurnAt !== undefined && !chatMovedOn(ownTurnAt, chat.updatedAt);
  if (Date.now() - chat.activeAt < WORKING_MS && !isOwnTurn) return { ok: false, reason: 'working' };
  return (await openElsewhere(chatId)) ? { ok: false, reason: 'open' } : { ok: true, cwd };
}

/**
 * A missing time proves nothing and gives false, as does an earlier one. Where a time can't be
 * parsed, any difference in the text counts as a move.
 */
export function chatMovedOn(seen: string | null | undefined, current: string | null | undefined): boolean {
  if (!seen || !current) return false;
  const laterMs = Date.parse(current) - Date.parse(seen);
  return Number.isNaN(laterMs) ? current !== seen : laterMs > OWN_TURN_SLACK_MS;
}

/** Runs one step on a fresh connection, whose process has ended when it returns. */
export async function withCursorAgent<Result>(
  { signal, ...options }: CursorAcpOptions & { signal?: AbortSignal | undefined },
  step: (connection: AcpConnection) => Promise<Result>,
): Promise<Result> {
  // Checked before connecting, so that a listing already cancelled starts no process.
  if (signal?.aborted) throw new Error(CANCELLED);
  // A time limit among the caller's options replaces the default.
  const connection = await connectCursorAcp({ timeoutMs: CURSOR_TIMEOUT_MS, ...options }, signal);
  try {
    return await step(connection);
  } finally {
    // Runs after a failed step too. An error from closing is swallowed, since it would otherwise
    // replace the step's result or its own error.
    await connection.close(500).catch(() => {});
  }
}

/**
 * Goes through the whole listing, so a chat beyond the last page read counts as not found.
 */
async function findChat(executable: string, chatId: string): Promise<Chat | undefined> {
  return (await listCursorChats(executable)).find(({ id }) => id === chatId);
}

async function listCursorChats(executable: string, signal?: AbortSignal): Promise<Chat[]> {
  return withCursorAgent({ executable, cwd: await neutralCursorFolder(), signal }, async (connection) => {
    const chats: Chat[] = [];
    let next = {};
    for (let page = 0; page < MAX_PAGES; page++) {
      // The request below isn't given the signal, so it is checked again before each page.
      if (signal?.aborted) throw new Error(CANCELLED);
      const { sessions, nextCursor } = await connection.request('session/list', next, CURSOR_TIMEOUT_MS);
      for (const { sessionId: id, cwd, title, updatedAt: time } of recordsOf(sessions)) {
        if (typeof id !== 'string' || typeof cwd !== 'string') continue;
        const updatedAt = textOf(time) ?? null;
        // An absent or unreadable time parses to NaN, which becomes 0, the mark for not known.
        const activeAt = Date.parse(updatedAt ?? '') || 0;
        chats.push({ id, cwd, title: firstLine(title), updatedAt, activeAt });
      }
      // No further cursor means that this was the last page.
      if (!textOf(nextCursor)) break;
      next = { cursor: nextCursor };
    }
    return chats;
  });
}
