/** Puts the calls of Chat Completions together, whose servers agree neither on ids nor on indexes. */
import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { ToolCall } from '../../records/model-run.ts';
import { inIndexOrder, type WireObject } from '../stream-accumulator.ts';
import { jsonTextOf, requireIndex, textOf } from './reading.ts';

/** What a `ToolCall` has no place for, and its server wants back. */
export interface SavedCall {
  /** The server's own, where a run could not keep it: LiteLLM puts Gemini's signature into it. */
  id?: string;
  /** Google's place for that signature. */
  extra_content?: unknown;
}

export class ChatCalls {
  readonly #calls: Map<number, ToolCall>;
  readonly #invocationId: string;
  /** The place of the call that an index means now. */
  readonly #places = new Map<number, number>();
  /** The places of calls that came in one piece. */
  readonly #whole = new Set<number>();
  readonly #extraContents = new Map<ToolCall, unknown>();
  #lastPlace: number | undefined;
  #nextPlace = 0;

  /** @param calls is filled, by place */
  constructor(calls: Map<number, ToolCall>, invocationId: string) {
    this.#calls = calls;
    this.#invocationId = invocationId;
  }

  add(piece: WireObject): void {
    const { name, arguments: input } = fieldsOf(piece.function);
    const json = jsonTextOf(input);
    const place = this.#placeOf(piece, textOf(name), json);
    const call = this.#calls.get(place) ?? { id: '', name: '', arguments: '' };
    // Some servers repeat the whole id and name with every piece of the arguments.
    if (piece.id !== call.id) call.id += textOf(piece.id);
    if (name !== call.name) call.name += textOf(name);
    if (!call.arguments && isRecord(parseJson(json))) this.#whole.add(place);
    call.arguments += json;
    if (piece.extra_content) this.#extraContents.set(call, piece.extra_content);
    this.#calls.set(place, call);
    this.#lastPlace = place;
    this.#nextPlace = Math.max(this.#nextPlace, place + 1);
  }

  /** Gives every call an id that a run can keep. Call it once. */
  finish(): SavedCall[] {
    return inIndexOrder(this.#calls).map((call, position) => {
      const extra_content = this.#extraContents.get(call);
      const { id } = call;
      const isKept = ToolCall.shape.id.safeParse(id).success;
      if (!isKept) call.id = `${this.#invocationId}-${position}`;
      return { ...(id && !isKept && { id }), ...(extra_content !== undefined && { extra_content }) };
    });
  }

  #placeOf({ index, id }: WireObject, name: string, json: string): number {
    if (index === undefined || index === null) {
      // Mistral's calls have an id instead, and some of Gemini's only a name.
      const goesOn = id ? id === this.#calls.get(this.#lastPlace ?? -1)?.id : !name;
      return goesOn ? requireIndex(this.#lastPlace) : this.#nextPlace;
    }
    const counted = requireIndex(index);
    const place = this.#places.get(counted) ?? counted;
    // Ollama has counted every call as the first, but sends it whole.
    if (!(name && json && this.#whole.has(place))) return place;
    this.#places.set(counted, this.#nextPlace);
    return this.#nextPlace;
  }
}
