/** Runs the tool calls of one bridge: one at a time, each at most once, within the run's limits. */
import { setTimeout as sleep } from 'node:timers/promises';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import { TOOL_READS_ONLY } from './connection.ts';

const MAX_OPERATIONS = 64;
const MAX_OBSERVATIONS = 4096;
const MAX_RESULT_BYTES = 128_000;
const MAX_OBSERVED_BYTES = 4 * 1024 * 1024;
/** For how long a call looks at pending work. Some agents give a call up after a minute. */
const LOOKING_MS = 40_000;
const LOOK_AGAIN_MS = 2000;

const FAILURE_TEXTS: Record<string, string> = {
  read_workflow_page:
    'The live project page observation is unavailable. Keep this evidence gap explicit; do not claim browser verification.',
  return_workflow_file:
    'This task file could not be confirmed. Preserve the original report and do not claim Library delivery.',
  delegate_native_task:
    'The original native child needs attention. Review its request and saved result in Flow; do not launch a replacement child or claim it was accepted.',
};
const USUAL_FAILURE_TEXT =
  'Vextal could not confirm this operation. Check project access, privacy and the agent’s Remember setting. Do not claim a note was saved.';

export interface ToolResult {
  isError?: true;
  content: [{ type: 'text'; text: string }];
}

interface Answer {
  result: ToolResult;
  /** It only says that the work isn't done yet. */
  isPending: boolean;
}

interface StoredCall {
  digest: string;
  readsOnly: boolean;
  result: Promise<ToolResult>;
}

export interface ToolCallsOptions {
  runId: string;
  tools: readonly ModelTool[];
  signal: AbortSignal;
  /** Fails when the run may no longer use its tools. */
  checkPermission(): Promise<void>;
  /** The CLI gets only a fixed text; this is told the cause. */
  onFailure(tool: string, error: unknown): void;
}

export class ToolCalls {
  readonly #options: ToolCallsOptions;
  readonly #queue = new SerialQueue();
  readonly #operations = new Map<string, StoredCall>();
  readonly #observations = new Map<string, StoredCall>();
  #observedBytes = 0;

  constructor(options: ToolCallsOptions) {
    this.#options = options;
  }

  /** Fails for a call that may not be made. The failure of a tool is a result. */
  async call(requestId: string | number, params: Record<string, unknown>): Promise<ToolResult> {
    const { name: asked, arguments: given = {} } = params;
    const tool = this.#options.tools.find(({ name }) => name === asked);
    const input = isRecord(given) ? tool?.validate(given) : undefined;
    if (!tool || !input?.success) throw new Error('unknown tool or invalid arguments');

    const key = callKey(requestId, params);
    const digest = sha256Hex(JSON.stringify(params));
    // Equal digests are equal calls, and so of one class.
    const earlier = this.#operations.get(key) ?? this.#observations.get(key);
    if (earlier && earlier.digest !== digest) throw new Error('another call was made under this id');
    if (earlier) return earlier.result;

    const observes = isObservation(tool.name, input.data);
    if (observes ? this.#observations.size >= MAX_OBSERVATIONS : !this.#makeRoomForOperation()) {
      throw new Error('the run has made too many calls');
    }
    const result = this.#answer(() => this.#execute(tool, input.data, key, observes));
    const readsOnly = TOOL_READS_ONLY.get(tool.name) === true;
    (observes ? this.#observations : this.#operations).set(key, { digest, readsOnly, result });
    return result;
  }

  settled(): Promise<void> {
    return this.#queue.settled();
  }

  /** A read may be done twice without harm, so the oldest gives way: much searching must not cost a run its notes. */
  #makeRoomForOperation(): boolean {
    if (this.#operations.size < MAX_OPERATIONS) return true;
    const oldestRead = this.#operations.entries().find(([, { readsOnly }]) => readsOnly);
    return oldestRead !== undefined && this.#operations.delete(oldestRead[0]);
  }

  /** Each "not yet" costs the agent a turn, so it is given only after a while. Other calls run between the looks. */
  async #answer(execute: () => Promise<Answer>): Promise<ToolResult> {
    const { signal } = this.#options;
    const until = performance.now() + LOOKING_MS;
    let answer = await this.#queue.run(execute);
    const lookOn = async () => {
      while (answer.isPending && performance.now() < until) {
        await sleep(LOOK_AGAIN_MS, undefined, { signal });
        await this.#queue.run(async () => {
          if (performance.now() < until) answer = await execute();
        });
      }
    };
    const left = until - performance.now();
    // A look may take long, or wait for those at other children. The next call gets what it still finds.
    if (answer.isPending && left > 0) await Promise.race([lookOn(), sleep(left, undefined, { signal })]);
    return answer.result;
  }

  async #execute(tool: ModelTool, data: unknown, key: string, observes: boolean): Promise<Answer> {
    const { runId, signal, checkPermission, onFailure } = this.#options;
    await checkPermission();
    try {
      const value = await tool.execute(data, { runId, operationId: `${runId}:cli-memory:${sha256Hex(key)}`, signal });
      await checkPermission();
      const text = JSON.stringify(value);
      const bytes = Buffer.byteLength(text);
      if (bytes > MAX_RESULT_BYTES) throw new Error('the result is too long');
      if (observes && this.#observedBytes + bytes > MAX_OBSERVED_BYTES)
        throw new Error('the run has observed too much');
      if (observes) this.#observedBytes += bytes;
      const isPending = tool.isPendingObservation?.(data, value) === true;
      return { result: { content: [{ type: 'text', text }] }, isPending };
    } catch (error) {
      onFailure(tool.name, error);
      const text = FAILURE_TEXTS[tool.name] ?? USUAL_FAILURE_TEXT;
      return { result: { isError: true, content: [{ type: 'text', text }] }, isPending: false };
    }
  }
}

/** Each sub-agent of Codex connects anew and counts its requests from 0, but names its thread. */
function callKey(requestId: string | number, { _meta: meta }: Record<string, unknown>): string {
  return JSON.stringify(isRecord(meta) && typeof meta.threadId === 'string' ? [meta.threadId, requestId] : requestId);
}

function isObservation(name: string, input: unknown): boolean {
  if (name === 'delegate_native_task') return isRecord(input) && input.action === 'observe';
  return name === 'read_workflow_page' || name === 'list_native_child_agents';
}
