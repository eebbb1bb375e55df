/** What the records of a transcript say about their session. */
import { basename, dirname, isAbsolute } from 'node:path';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { type Message, recordsOf, textOf } from '../../../../agent/cli/sessions/lines.ts';
import { firstLine, latestMessage } from '../texts.ts';
import { sessionIdOf, type TranscriptFile } from './transcript-files.ts';

/**
 * How long an unfinished session still counts as working after the last write to its file.
 */
const WORKING_MS = 60_000;
/**
 * A timestamp further ahead of the clock than this is ignored, so that one wrong date can't put a
 * session on top.
 */
const MAX_AHEAD_MS = 24 * 60 * 60 * 1000;

export interface TranscriptState {
  /** A program drove it, not a person. */
  automated: boolean;
  /** A program had the last word, as after a turn from the phone. */
  endsAutomated: boolean;
  /**
   * True once there is a user or assistant record outside the side chains.
   */
  conversational: boolean;
  /**
   * The last turn is the assistant's and its stop reason closes it. One that stopped to use a tool
   * is not finished.
   */
  finished: boolean;
  /** Empty when it has none. */
  title: string;
  latestMessage: string | null;
  lastTimestamp: number | undefined;
  cwd: string | undefined;
}

/**
 * Turns, times and folders come from the main chain only, while `automated` and the title look at
 * all records, side chains included.
 */
export function transcriptState(file: TranscriptFile, records: Message[], now: number): TranscriptState {
  const main = records.filter(({ isSidechain }) => isSidechain !== true);
  const turns = main.filter(({ type }) => type === 'user' || type === 'assistant');
  const last = turns.at(-1);
  const stopReason = last?.type === 'assistant' && fieldsOf(last.message).stop_reason;
  // The last assistant record may hold nothing but tool calls, so this goes back to the last one
  // with text.
  const reply = turns.findLast((turn) => turn.type === 'assistant' && replyText(turn));
  // A missing or broken timestamp becomes NaN, which loses every comparison in the `reduce` below.
  // If none is usable, its 0 turns into undefined.
  const times = main.map(({ timestamp }) => Date.parse(textOf(timestamp) ?? ''));
  return {
    automated: records.some(isAutomated),
    endsAutomated: last !== undefined && isAutomated(last),
    conversational: last !== undefined,
    finished: stopReason === 'end_turn' || stopReason === 'stop_sequence',
    title: givenTitle(records, sessionIdOf(file)) || firstLine(firstPrompt(turns)),
    latestMessage: latestMessage(reply && replyText(reply)),
    lastTimestamp: times.reduce((a, b) => (b > a && b <= now + MAX_AHEAD_MS ? b : a), 0) || undefined,
    cwd: transcriptCwd(file, main),
  };
}

/**
 * A finished turn is idle at once. An unfinished one written 59 seconds ago still works, and at 61
 * seconds it no longer does.
 */
export function claudeStillWorking({ mtimeMs }: TranscriptFile, { finished }: TranscriptState, now: number): boolean {
  return now - mtimeMs <= WORKING_MS && !finished;
}

/** What the owner typed in a user record. What begins with a tag was put there by Claude Code. */
export function promptText(record: Message): string {
  const text = textsOf(record)[0]?.trim() ?? '';
  return text.startsWith('<') ? '' : text;
}

function isAutomated({ entrypoint }: Message): boolean {
  return textOf(entrypoint)?.startsWith('sdk-') === true;
}

function replyText(record: Message): string {
  return textsOf(record).join('\n\n').trim();
}

function textsOf({ message }: Message): string[] {
  const { content } = fieldsOf(message);
  if (typeof content === 'string') return [content];
  return recordsOf(content).flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : []));
}

/**
 * For each kind the latest record counts, and an empty title falls through to the next kind. A
 * record without a session id passes as the file's own; one with another id gives no title, except
 * that summaries are taken from all records.
 */
function givenTitle(records: Message[], id: string): string {
  const own = records.filter(({ sessionId }) => (sessionId ?? id) === id);
  const lastOf = (among: Message[], kind: string) => among.findLast(({ type }) => type === kind);
  return (
    firstLine(lastOf(own, 'custom-title')?.customTitle) ||
    firstLine(lastOf(own, 'ai-title')?.aiTitle) ||
    firstLine(lastOf(records, 'summary')?.summary)
  );
}

/**
 * Skips flagged records and those whose text is empty or starts with a tag, so the title comes
 * from the first real prompt.
 */
function firstPrompt(turns: Message[]): string | undefined {
  const isAside = (turn: Message) =>
    [turn.isMeta, turn.isCompactSummary, turn.isVisibleInTranscriptOnly].includes(true);
  const first = turns.find((turn) => turn.type === 'user' && !isAside(turn) && promptText(turn));
  return first && promptText(first);
}

/** A session can be resumed only from the folder that its transcript is filed under. */
function transcriptCwd({ path }: TranscriptFile, records: Message[]): string | undefined {
  const folders = records.flatMap(({ cwd }) => (typeof cwd === 'string' && isAbsolute(cwd) ? cwd : []));
  const filedUnder = basename(dirname(path));
  // The session may have changed folders, so its first and its last are compared with the name:
  // `/srv/my.app` is filed under `-srv-my-app`. If neither fits, the first one stands.
  return [folders[0], folders.at(-1)].find((cwd) => cwd?.replace(/[^a-zA-Z0-9]/g, '-') === filedUnder) ?? folders[0];
}
