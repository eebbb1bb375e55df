/** Puts the calls of Chat Completions together, whose servers agree neither on ids nor on indexes. */
import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { ToolCall } from '../../records/model-run.ts';
import type { WireObject } from '../stream-accumulator.ts';
import { jsonTextOf, requireIndex, textOf } from './reading.ts';

/** What a `ToolCall` has no place for, and its server wants back. */
export interface SavedCall {
  /** The server's own, where a run could not keep it: LiteLLM puts Gemini's signature into it. */
  id?: string;
  /** Google's place for that signature. */
  extra_content?: unknown;
}

interface BegunCall {
  call: ToolCall;
  saved: SavedCall;
  index: number;
  /** It came in one piece. */
  isWhole: boolean;
}

export class ChatCalls {
  readonly #begun: BegunCall[] = [];
  /** The latest of each index. */
  readonly #latest = new Map<number, BegunCall>();

  add(piece: WireObject): void {
    const { name, arguments: input } = fieldsOf(piece.function);
    const json = jsonTextOf(input);
    const begun = this.#callOf(piece, textOf(name), json);
    const { call, saved } = begun;
    // Some servers repeat the whole id and name with every piece of the arguments.
    if (piece.id !== call.id) call.id += textOf(piece.id);
    if (name !== call.name) call.name += textOf(name);
    if (!call.arguments) begun.isWhole = isRecord(parseJson(json));
    call.arguments += json;
    if (piece.extra_content) saved.extra_content = piece.extra_content;
  }

  /** In the order of their indexes, each with an id that a run can keep. */
  finish(invocationId: string): Pick<BegunCall, 'call' | 'saved'>[] {
    const inOrder = this.#begun.toSorted((a, b) => a.index - b.index);
    for (const [position, { call, saved }] of inOrder.entries()) {
      if (ToolCall.shape.id.safeParse(call.id).success) continue;
      if (call.id) saved.id = call.id;
      call.id = `${invocationId}-${position}`;
    }
    return inOrder;
  }

  #callOf({ index, id }: WireObject, name: string, json: string): BegunCall {
    const counted = requireIndex(index ?? this.#begun.at(-1)?.index ?? (id || name ? 0 : undefined));
    const latest = this.#latest.get(counted);
    // Mistral's calls have an id instead of an index, and some of Gemini's only a name.
    const hasNewName = id ? id !== latest?.call.id : name;
    // Ollama has counted every call as the first, but sends it whole.
    const followsWhole = latest?.isWhole && name && json;
    const isCounted = index !== undefined && index !== null;
    if (latest && !(isCounted ? followsWhole : hasNewName)) return latest;
    const begun = { call: { id: '', name: '', arguments: '' }, saved: {}, index: counted, isWhole: false };
    this.#begun.push(begun);
    this.#latest.set(counted, begun);
    return begun;
  }
}
