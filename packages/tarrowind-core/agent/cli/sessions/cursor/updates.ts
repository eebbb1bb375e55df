/*
 * Collects reply pieces and tool calls while a turn runs, and passes them to SessionProgress as
 * assistant texts and status lines. A reply grows until a new tool call or the turn's end flushes
 * it, which keeps text and tool calls in the order in which they came. The known calls last for
 * one turn.
 */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { SessionProgress } from '../events.ts';
import type { Message } from '../lines.ts';
import { type CursorToolCall, cursorToolCallInfo, cursorToolLabel } from './tool-labels.ts';

const MOST_REPLY_CHARS = 200_000;

/** Turns the updates of the active turn into events: the reply comes in pieces, and is reported in paragraphs. */
export class CursorUpdates {
  readonly #progress: SessionProgress;
  readonly #cwd: string;
  readonly #calls = new Map<unknown, CursorToolCall>();
  #reply = '';
  #replyTruncated = false;

  constructor(progress: SessionProgress, cwd: string) {
    this.#progress = progress;
    this.#cwd = cwd;
  }

  knownCall(id: unknown): CursorToolCall | undefined {
    return this.#calls.get(id);
  }

  receive(update: Message): void {
    const { sessionUpdate, toolCallId } = update;
    const known = this.#calls.get(toolCallId);
    if (sessionUpdate === 'agent_message_chunk') this.#addToReply(fieldsOf(update.content));
    if (sessionUpdate !== 'tool_call' && !(sessionUpdate === 'tool_call_update' && known)) return;
    const call = cursorToolCallInfo(update, known);
    // A call without a string id is still reported, but its later updates find no known call and
    // are dropped.
    if (typeof toolCallId === 'string') this.#calls.set(toolCallId, call);
    if (sessionUpdate === 'tool_call') this.#flushReply();
    // Edits and searches open with a general title, and only an update names their file.
    else if (known && this.#statusOf(known) === this.#statusOf(call)) return;
    this.#progress.reportStatus(this.#statusOf(call));
  }

  endTurn(): void {
    this.#flushReply();
    this.#calls.clear();
  }

  #statusOf(call: CursorToolCall): string {
    const label = cursorToolLabel(call, this.#cwd);
    // `Run: npm test` becomes `Running: npm test`; the label starts with the prefix, so the
    // command's own text stays as it is.
    return call.kind === 'execute' ? label.replace('Run: ', 'Running: ') : label;
  }

  #addToReply({ type, text }: Message): void {
    if (type !== 'text' || typeof text !== 'string' || this.#replyTruncated) return;
    this.#reply += text;
    // Once the limit is passed, further pieces are dropped until the next flush.
    this.#replyTruncated = this.#reply.length > MOST_REPLY_CHARS;
    if (this.#replyTruncated) this.#reply = firstUnits(this.#reply, MOST_REPLY_CHARS);
  }

  #flushReply(): void {
    const [text, wasCut] = [this.#reply.trim(), this.#replyTruncated];
    this.#reply = '';
    this.#replyTruncated = false;
    if (text) this.#progress.reportAssistant(text, { wasCut });
  }
}
