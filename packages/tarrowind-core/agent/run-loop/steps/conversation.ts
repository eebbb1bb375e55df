import { createHash } from 'node:crypto';
import type { ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import type { ContextProvenance } from '@tarrowind/shared/agent/views/run-status.ts';
import type { ConversationMessage, ToolDefinition } from '../../providers/contract.ts';
import { operationCanonicalJson } from '../../records/digests.ts';
import type { InvocationRecord } from '../../records/journal-records.ts';

export interface RequestSize {
  bytes: number;
  /** Messages and tools: providers frame each of them with tokens of their own. */
  parts: number;
}

const FRAME_BYTES = '{"messages":[],"tools":}'.length;

/**
 * The messages of a run and the tools offered with them. Each message is serialised once, when it is added, as every
 * turn measures and digests all of them and the first may hold megabytes.
 */
export class ModelConversation {
  readonly #messages: ConversationMessage[] = [];
  /** Each message's canonical JSON, with the comma before it. */
  readonly #serialised: Buffer[] = [];
  readonly #tools: readonly ToolDefinition[];
  readonly #toolsJson: string;
  #bytes: number;

  constructor(opening: readonly ConversationMessage[], tools: readonly ToolDefinition[]) {
    this.#tools = tools;
    this.#toolsJson = operationCanonicalJson(tools);
    this.#bytes = FRAME_BYTES + Buffer.byteLength(this.#toolsJson);
    for (const message of opening) this.add(message);
  }

  add(message: ConversationMessage): void {
    const serialised = Buffer.from((this.#messages.length > 0 ? ',' : '') + operationCanonicalJson(message));
    this.#messages.push(message);
    this.#serialised.push(serialised);
    this.#bytes += serialised.length;
  }

  addReply({ text, calls, continuation }: InvocationRecord): void {
    this.add({
      role: 'assistant',
      content: text,
      ...(calls.length > 0 && { calls }),
      ...(continuation && { continuation }),
    });
  }

  /** Neither measured nor digested: earlier versions did not send it, and their runs have to resume. */
  addSilentReply({ continuation }: InvocationRecord): void {
    this.#messages.push({ role: 'assistant', content: '', ...(continuation && { continuation }) });
  }

  get size(): RequestSize {
    return { bytes: this.#bytes, parts: this.#serialised.length + this.#tools.length };
  }

  /** The same as `operationDigest({ model, messages, tools, context, maxOutputTokens })`, but for silent replies. */
  digest(model: ModelSpec, context: ContextProvenance, maxOutputTokens: number): string {
    const hash = createHash('sha256');
    hash.update(`{"context":${operationCanonicalJson(context)},"maxOutputTokens":${maxOutputTokens},"messages":[`);
    for (const message of this.#serialised) hash.update(message);
    return hash.update(`],"model":${operationCanonicalJson(model)},"tools":${this.#toolsJson}}`).digest('hex');
  }

  /** For the adapter, which may do with it what it likes. Texts cannot change, so they are shared. */
  copy(): { messages: ConversationMessage[]; tools: ToolDefinition[] } {
    return {
      messages: this.#messages.map(({ content, ...rest }) => ({ ...structuredClone(rest), content })),
      tools: structuredClone([...this.#tools]),
    };
  }
}
