/** What the run loop keeps in its journal as the result of an operation. */
import { closed, JsonValue, list, text } from '@tarrowind/shared/contracts/fields.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { z } from 'zod';
import { TokenUsage, ToolCall } from './model-run.ts';

const MAX_TOOL_OUTPUT = 65_536;
const TRUNCATED = '\n[Tool result truncated; request a smaller result to inspect the remainder.]';

const RECORD = { version: z.literal(1), digest: z.string() };

export const InvocationRecord = closed({
  ...RECORD,
  kind: z.literal('invocation'),
  text: text(0, 8_388_608),
  calls: list(ToolCall, 0, 64),
  usage: TokenUsage,
  stop: z.enum(['complete', 'tool_calls', 'length', 'refused']),
  continuation: closed({ protocol: WireProtocol, value: JsonValue }).optional(),
});
export type InvocationRecord = z.output<typeof InvocationRecord>;

export const ToolRecord = closed({ ...RECORD, kind: z.literal('tool'), content: text(0, MAX_TOOL_OUTPUT + 128) });
export type ToolRecord = z.output<typeof ToolRecord>;

/** What a model that wants to finish has still left undone. */
export const PendingList = list(z.string().regex(/^[A-Za-z0-9_.:-]{1,200}$/), 0, 100);

export const CompletionRecord = closed({
  ...RECORD,
  kind: z.literal('tool'),
  check: z.literal('completion'),
  pending: PendingList,
});
export type CompletionRecord = z.output<typeof CompletionRecord>;

/** What the model reads as a tool's result. Fails for a result that has no JSON form. */
export function toolOutputText(result: unknown): string {
  const json: string | undefined = JSON.stringify(result ?? null);
  if (json === undefined) throw new TypeError('The tool’s result has no JSON form');
  return json.length > MAX_TOOL_OUTPUT ? firstUnits(json, MAX_TOOL_OUTPUT) + TRUNCATED : json;
}

const WHAT_NEXT = {
  invalid_tool_call: 'Nothing was executed. Call this tool again with corrected arguments.',
  not_executed: 'Nothing was executed. Send this call again once the other call is corrected.',
  declined: 'Nothing was executed. Do not ask for this again; go on without it, or explain what is blocked.',
};

/** What the model reads in place of the result of a call that was not run. */
export function notExecutedNotice(error: keyof typeof WHAT_NEXT, tool: string, problem: string): string {
  return JSON.stringify({ error, tool, executed: false, problem, next: WHAT_NEXT[error] });
}
