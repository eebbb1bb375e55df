/** A run whose model says what a test wrote down, with a journal that can be looked into and tampered with. */

import type { ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import type { ConversationMessage, ProviderEvent, StreamOptions } from '../../providers/contract.ts';
import type { TokenUsage } from '../../records/model-run.ts';
import type { JournalOperation } from '../../store/operation-journal.ts';
import type { AgentLoopOptions } from '../options.ts';
import type { RunGuardEvent, TurnReport } from '../outcomes.ts';
import { runAgentLoop } from '../run-agent-loop.ts';
import type { ModelTool } from '../tool.ts';

/** An error is thrown where it stands, and a function is awaited. */
export type Reply = (ProviderEvent | Error | (() => unknown))[];

export const MODEL: ModelSpec = {
  provider: 'endpoint',
  protocol: 'openai-chat',
  model: 'scripted',
  maxOutputTokens: 1000,
  inputUsdPerMillion: 1,
  outputUsdPerMillion: 2,
};
export const BUDGET = { maxTurns: 10, maxTokens: 1_000_000, maxCostUsd: 10 };
export const CONTEXT = { auditId: null, bundleId: null, manifestHash: 'm', generation: 1, source: 'local' } as const;

/**
 * At MODEL's prices the default usage costs 100 / 1,000,000 × 1 + 10 / 1,000,000 × 2 = 0.00012
 * USD, well below BUDGET.
 */
export function used(usage: Partial<TokenUsage> = {}): ProviderEvent {
  return { type: 'usage', usage: { inputTokens: 100, outputTokens: 10, ...usage } };
}

export function says(text: string, usage = used()): Reply {
  return [{ type: 'text', text }, usage, { type: 'stop', reason: 'complete' }];
}

/**
 * A string is passed on as it is, which lets a test send arguments that are not valid JSON. The
 * ids start at "call-0" in every reply, so calls of different replies can share one.
 */
export function calls(...wanted: [name: string, input: object | string][]): Reply {
  return [
    used(),
    { type: 'continuation', value: { protocol: 'openai-chat', value: null } },
    ...wanted.map(([name, input], index): ProviderEvent => {
      const json = typeof input === 'string' ? input : JSON.stringify(input);
      return { type: 'tool_call', call: { id: `call-${index}`, name, arguments: json } };
    }),
    { type: 'stop', reason: 'tool_calls' },
  ];
}

/**
 * As a step of a Reply it holds the stream open without an answer, until the run itself gives up
 * waiting.
 */
export const never = () => new Promise<never>(() => {});

/**
 * The fields of `echo` replace those of the built-in tool. With its own `execute`, `seen.executed`
 * stays empty unless that function fills it.
 */
export function scriptedRun(replies: Reply[], echo: Partial<ModelTool> = {}) {
  const entries = new Map<string, { operation: JournalOperation; result?: unknown }>();
  const seen = {
    requests: [] as (StreamOptions & { messages: readonly ConversationMessage[]; tools: unknown })[],
    executed: [] as unknown[],
    reports: [] as TurnReport[],
    guards: [] as RunGuardEvent[],
  };
  const options: AgentLoopOptions = {
    runId: 'run',
    task: 'Do it',
    model: MODEL,
    budget: BUDGET,
    provider: {
      async *stream(messages, tools, call) {
        seen.requests.push({ ...call, messages, tools });
        // The number at the end of the invocation id picks the reply, counted from 1: an id ending
        // in ":2" gets replies[1]. A resumed run therefore gets the reply of the turn that it asks
        // for, and a turn beyond the script throws.
        for (const step of replies[Number(call.invocationId.split(':').at(-1)) - 1]!) {
          if (step instanceof Error) throw step;
          if (typeof step === 'function') await step();
          else yield step;
        }
      },
    },
    tools: [
      {
        name: 'echo',
        description: 'Says it back.',
        inputSchema: { type: 'object' },
        validate: (data) => ('bad' in data ? { success: false, error: String(data.bad) } : { success: true, data }),
        // `push` returns the new length, which is at least 1, so the expression gives back the
        // data.
        execute: (data) => seen.executed.push(data) && data,
        ...echo,
      },
    ],
    resolve: async () => CONTEXT,
    render: () => 'The project’s rules',
    permission: async () => true,
    journal: {
      async prepare(operation) {
        const entry = entries.get(operation.id);
        if (!entry) entries.set(operation.id, { operation });
        else if (entry.operation.digest !== operation.digest) throw new Error('conflict');
        // `entry` was read before the insertion above. The first call thus says "new", a second
        // one without `complete` says "pending", and later ones say "completed".
        return entry?.result ? { state: 'completed', result: entry.result } : { state: entry ? 'pending' : 'new' };
      },
      async complete(operation, result) {
        // The round trip through JSON drops what JSON can't hold and cuts the tie to the caller's
        // object.
        entries.set(operation.id, { operation, result: JSON.parse(JSON.stringify(result)) });
      },
    },
    report: async (report) => void seen.reports.push(report),
    guard: async (event) => void seen.guards.push(event),
  };
  // The changes replace whole options, so another journal must bring both its methods. Entries
  // outlast a start: a second one meets the operations that the first one recorded.
  const start = (changes: Partial<AgentLoopOptions> = {}) => runAgentLoop({ ...options, ...changes });
  return { ...seen, entries, options, start };
}
