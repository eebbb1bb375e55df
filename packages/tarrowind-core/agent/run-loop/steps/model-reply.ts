/** One call of the model, read to its end. Nothing that an adapter yields is taken on trust. */
import { errorCode } from '@tarrowind/shared/errors.ts';
import type { ProviderEvent } from '../../providers/contract.ts';
import { InvocationRecord } from '../../records/journal-records.ts';
import { TokenUsage, ToolCall } from '../../records/model-run.ts';
import type { JournalOperation } from '../../store/operation-journal.ts';
import type { TurnFailure } from '../outcomes.ts';
import type { Running } from './running.ts';
import { untilCancelled } from './until-cancelled.ts';

const MOST_REPLY_BYTES = 8_388_608;
const MOST_CALLS = 64;

/** A failed call may still have told what it used. */
export type Answer = { usage: TokenUsage } & (
  | { reply: InvocationRecord; failure?: Extract<TurnFailure, 'receipt'> }
  | { reply?: undefined; failure: TurnFailure }
);

export async function askModel(run: Running, operation: JournalOperation, maxOutputTokens: number): Promise<Answer> {
  const { options, settings, signal } = run;
  const draft = new ReplyDraft(run);
  const { messages, tools } = run.conversation.copy();
  const call = { model: { ...settings.model }, signal, maxOutputTokens, invocationId: operation.id };
  let stage: TurnFailure = 'request';
  try {
    // One wait for the whole stream, not one for each of its many thousand pieces.
    const reply = await untilCancelled(signal, async () => {
      for await (const event of options.provider.stream(messages, tools, call)) {
        signal.throwIfAborted();
        stage = 'reply';
        draft.take(event);
        stage = 'request';
      }
      stage = 'reply';
      return draft.finish(operation.digest);
    });
    return { usage: reply.usage, reply };
  } catch (error) {
    return { usage: draft.usage, failure: errorCode(error) === 'malformed_reply' ? 'reply' : stage };
  }
}

class ReplyDraft {
  usage: TokenUsage = { inputTokens: null, outputTokens: null };
  readonly #run: Running;
  readonly #calls: ToolCall[] = [];
  #text = '';
  #bytes = 0;
  #continuation: unknown;
  #stop: string | undefined;

  constructor(run: Running) {
    this.#run = run;
  }

  take(event: ProviderEvent): void {
    const json = JSON.stringify(event);
    this.#bytes += Buffer.byteLength(json);
    demand(this.#bytes <= MOST_REPLY_BYTES && this.#stop === undefined);
    switch (event.type) {
      case 'text':
        demand(typeof event.text === 'string');
        this.#text += event.text;
        this.#show(event.text);
        break;
      case 'tool_call':
        demand(this.#calls.push(ToolCall.parse(event.call)) <= MOST_CALLS);
        break;
      case 'usage':
        this.usage = TokenUsage.parse(event.usage);
        break;
      case 'continuation':
        demand(!event.value || event.value.protocol === this.#run.settings.model.protocol);
        // In the form in which a replay will read it from the journal.
        this.#continuation = JSON.parse(json).value ?? undefined;
        break;
      case 'stop':
        this.#stop = InvocationRecord.shape.stop.parse(event.reason);
        break;
      default:
        demand(false);
    }
  }

  finish(digest: string): InvocationRecord {
    return InvocationRecord.parse({
      version: 1,
      kind: 'invocation',
      digest,
      text: this.#text,
      calls: this.#calls,
      usage: this.usage,
      stop: this.#stop,
      ...(this.#continuation !== undefined && { continuation: this.#continuation }),
    });
  }

  #show(piece: string): void {
    try {
      this.#run.options.onText?.(piece);
    } catch {
      // A display that fails is no reason to lose a reply that is paid for.
    }
  }
}

function demand(condition: boolean): void {
  if (!condition) throw new Error('The reply breaks the order or the limits of provider events');
}
