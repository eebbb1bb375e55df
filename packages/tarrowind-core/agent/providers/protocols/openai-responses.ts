/*
 * Translates between the neutral conversation and OpenAI's Responses API. A request becomes a flat
 * list of input items, in which an earlier reply is repeated from its saved output where there is
 * one. While the reply streams, the accumulator passes text on at once and collects items and
 * arguments by output index. The closing event then settles the rest: output, calls, usage and
 * stop reason are all set in `#finish`. Without that event there are no calls and nothing to save.
 */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { ConversationMessage } from '../contract.ts';
import { inIndexOrder, StreamAccumulator, type WireObject } from '../stream-accumulator.ts';
import { openaiUsage } from './openai-usage.ts';
import { answeredCallId, bearerToken, checkedArguments, type Protocol, savedReply } from './protocol.ts';
import { jsonTextOf, objectsOf, requireIndex, requireObject, textOf } from './reading.ts';

/** The member or its one value, but not the verb of "must include". */
const NAMES_INCLUDE =
  /(?<!\b(?:must|should|to|not|please) )\binclude\b|reasoning\.encrypted_content|encrypted.content.{0,20}not supported/i;

/** llama.cpp doesn't say which item these are about. But each is whole once it is done. */
const IS_UNFINISHED_ITEM = /^response\.(output_item\.added|function_call_arguments\.)/;

export const openaiResponses: Protocol = {
  headers: bearerToken,
  modelList: 'models',
  leastOutputTokens: 16,
  hasToolStop: false,
  request({ messages, tools, model, maxOutputTokens }) {
    // Strict mode accepts only a part of JSON Schema, and the tools' schemas are passed on as they
    // are.
    const declared = tools.map(({ name, description, inputSchema }) => ({
      type: 'function',
      name,
      description,
      parameters: inputSchema,
      strict: false,
    }));
    // With `store: false` the server keeps nothing to refer back to. The reasoning is therefore
    // asked for in encrypted form, comes back inside the output, and is repeated with it in the
    // next request.
    const body = {
      model: model.model,
      max_output_tokens: maxOutputTokens,
      ...(model.reasoningEffort && { reasoning: { effort: model.reasoningEffort } }),
      stream: true,
      store: false,
      include: ['reasoning.encrypted_content'],
      input: toResponsesInput(messages),
      ...(tools.length > 0 && { tools: declared }),
    };
    return { path: 'responses', body };
  },
  // Models without reasoning refuse to be asked for it.
  remedies: [[NAMES_INCLUDE, ({ include: _, ...rest }) => rest]],
  accumulator: () => new ResponsesAccumulator(),
};

function toResponsesInput(messages: readonly ConversationMessage[]): unknown[] {
  // System messages stay in their place as items. One message can become several items, as with a
  // text and two calls, which make three.
  return messages.flatMap((message) => {
    const { role, content, calls = [] } = message;
    if (role === 'tool') return { type: 'function_call_output', call_id: answeredCallId(message), output: content };
    return (
      savedReply(message, 'openai-responses') ?? [
        // llama.cpp knows an earlier answer only by its type.
        ...(content ? [{ ...(role === 'assistant' && { type: 'message' }), role, content }] : []),
        ...calls.map((call) => ({
          type: 'function_call',
          call_id: call.id,
          name: call.name,
          arguments: checkedArguments(call),
        })),
      ]
    );
  });
}

class ResponsesAccumulator extends StreamAccumulator {
  readonly #items = new Map<number, WireObject>();
  readonly #arguments = new Map<number, string>();
  /**
   * Stays empty until `#finish`, whatever has been streamed before.
   */
  #output: WireObject[] = [];
  #refused = false;

  saved(): unknown {
    return this.#output;
  }

  protected read(event: WireObject, eventName: string): void {
    // Falls back to the name of the stream's event when the data has no type of its own.
    const type = `${event.type ?? eventName}`;
    // Without an index, an `added` item would take slot 0 and its `done` slot 1, and the same item
    // would count twice.
    if (event.output_index === undefined && IS_UNFINISHED_ITEM.test(type)) return;
    switch (type) {
      case 'response.output_text.delta':
        this.say(textOf(event.delta));
        break;
      case 'response.refusal.delta':
      case 'response.refusal.done':
        this.#refused = true;
        break;
      case 'response.output_item.added':
      case 'response.output_item.done': {
        // An item without an index takes the next slot. With one, `done` replaces what `added` put
        // there.
        const { output_index = this.#items.size, item } = event;
        this.#items.set(requireIndex(output_index), requireObject(item));
        break;
      }
      case 'response.function_call_arguments.delta': {
        const index = requireIndex(event.output_index);
        this.#arguments.set(index, textOf(this.#arguments.get(index)) + textOf(event.delta));
        break;
      }
      case 'response.function_call_arguments.done':
        // The full text replaces the joined pieces. If it is missing, the pieces stand.
        if (typeof event.arguments === 'string') this.#arguments.set(requireIndex(event.output_index), event.arguments);
        break;
      case 'response.completed':
        this.#finish(requireObject(event.response), 'completed');
        break;
      case 'response.incomplete':
        this.#finish(requireObject(event.response), 'incomplete');
        break;
      case 'response.failed':
      case 'response.error':
        throw new Error('The response failed.');
    }
  }

  #finish(response: WireObject, status: 'completed' | 'incomplete'): void {
    if (response.status !== status) throw new Error('The response contradicts its event.');
    // With three items streamed and two listed, the streamed ones are used; with three of each,
    // the list is.
    const listed = objectsOf(response.output);
    // Some servers list in their last event nothing, or not all, of what they have streamed.
    this.#output = listed.length < this.#items.size ? this.#assembledOutput() : listed;
    // Calls are read from the final output only, so they agree with what is saved. Their keys are
    // positions in it: after a reasoning item at 0, the first call has key 1.
    for (const [position, item] of this.#output.entries()) {
      // A refusal may show only here, in an item's content, without a delta before it.
      if (objectsOf(item.content).some(({ type }) => type === 'refusal')) this.#refused = true;
      if (item.type !== 'function_call') continue;
      const { call_id, name, arguments: json } = item;
      this.calls.set(position, { id: textOf(call_id), name: textOf(name), arguments: jsonTextOf(json) });
    }
    this.usage = openaiUsage(fieldsOf(response.usage), 'input_tokens', 'output_tokens');
    // Calls don't change the reason: a completed response with calls is `complete` too. An
    // incomplete one counts as refused unless the token limit cut it off.
    if (status === 'completed') this.reason = this.#refused ? 'refused' : 'complete';
    else this.reason = fieldsOf(response.incomplete_details).reason === 'max_output_tokens' ? 'length' : 'refused';
    this.ended = true;
  }

  #assembledOutput(): WireObject[] {
    // An item that was only `added` may still have empty arguments, so the text gathered beside it
    // is filled in. Empty text is passed over, to keep what the item already has.
    for (const [index, json] of this.#arguments) {
      const item = this.#items.get(index);
      if (item?.type === 'function_call' && json) item.arguments = json;
    }
    return inIndexOrder(this.#items);
  }
}
