/** Decides a reply's ids, usage and cut from the request alone, so that a repeated request gets the same bytes. */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { Message, Scene } from './conversation.ts';
import type { Habit, Reply, Usage } from './reply.ts';

export interface PlannedCall {
  id: string;
  name: string;
  json: string;
}

export interface Planned {
  model: string;
  id: string;
  thinking: string | undefined;
  pieces: string[];
  /** The last one is half written when the reply stops for its length. */
  calls: PlannedCall[];
  stop: 'complete' | 'tool_calls' | 'length' | 'refused';
  usage: Usage | undefined;
  habits: Habit[];
}

const BYTES_PER_TOKEN = 4;
const AFTER_THINKING = '_after_';

export function plan({ asked, turn }: Scene, reply: Reply, requestBytes: number): Planned {
  const { thinking, habits = [] } = reply;
  const id = seal([asked.model, asked.messages.length, asked.messages.at(-1)?.text]);
  const mark = thinking ? AFTER_THINKING + seal(thinking) : '';

  let room = asked.maxOutputTokens * BYTES_PER_TOKEN;
  const write = (text: string) => {
    const fitting = Math.max(room, 0);
    room -= Buffer.byteLength(text);
    return room >= 0 ? text : new TextDecoder().decode(Buffer.from(text).subarray(0, fitting), { stream: true });
  };
  const pieces = piecesOf(reply).map(write).filter(Boolean);
  const calls: PlannedCall[] = [];
  for (const { name, input = {}, raw = JSON.stringify(input) } of reply.calls ?? []) {
    if (room >= 0) calls.push({ id: `call_${turn + 1}_${calls.length + 1}_${id}${mark}`, name, json: write(raw) });
  }

  const input = Math.ceil(requestBytes / BYTES_PER_TOKEN);
  const output = asked.maxOutputTokens - Math.floor(Math.max(room, 0) / BYTES_PER_TOKEN);
  const usage = reply.usage === 'none' ? undefined : { input, output, reasoning: 0, ...reply.usage };
  const stop = room < 0 ? 'length' : (reply.stop ?? (calls.length > 0 ? 'tool_calls' : 'complete'));
  return { model: asked.model, id, thinking, pieces, calls, stop, usage, habits };
}

/** Signs what the next request must send back unchanged. */
export function seal(value: unknown): string {
  return sha256Hex(JSON.stringify(value)).slice(0, 12);
}

/** A call's id tells what was thought before it, so a dropped thought is noticed without keeping anything. */
export function checkThinkingCameBack({ calls, thinking }: Message): void {
  const expected = calls[0]?.id.split(AFTER_THINKING)[1];
  if (expected && expected !== seal(thinking ?? '')) throw new Error('The reasoning must be passed back as it came.');
}

/** A call's JSON as providers stream it. */
export function jsonPieces({ json }: PlannedCall): string[] {
  return json.match(/.{1,40}/gsu) ?? [];
}

export function words(text: string): string[] {
  return text.match(/\s+|\S+\s*/gu) ?? [];
}

function piecesOf({ text = [] }: Reply): string[] {
  return typeof text === 'string' ? words(text) : text.filter((piece) => typeof piece === 'string');
}
