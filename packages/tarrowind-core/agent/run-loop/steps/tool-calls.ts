/** The calls of one reply, checked before any of them runs. */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { operationCanonicalJson } from '../../records/digests.ts';
import type { ToolCall } from '../../records/model-run.ts';
import { ENDINGS, RunEnded } from '../endings.ts';
import type { ModelTool, ToolValidation } from '../tool.ts';

export interface CheckedCall {
  call: ToolCall;
  tool: ModelTool;
  /** What the tool accepted, unless there is a problem. */
  data?: unknown;
  /** What the model is told of its arguments. */
  problem?: string;
}

export function checkCalls(calls: readonly ToolCall[], tools: readonly ModelTool[]): CheckedCall[] {
  if (!areDistinct(calls.map(({ id }) => id))) throw new RunEnded(ENDINGS.unusableCall);
  return calls.map((call) => {
    const tool = tools.find(({ name }) => name === call.name);
    if (!tool) throw new RunEnded(ENDINGS.unusableCall);
    const checked = checkArguments(call.arguments, tool);
    return checked.success
      ? { call, tool, data: canonicalCopy(checked.data) }
      : { call, tool, problem: problemText(checked.error) };
  });
}

/** A tool's own words, as one short line. */
export function problemText(error: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is to be removed
  const line = error.replace(/[\x00-\x1f\x7f]+/g, ' ').trim();
  return firstUnits(line, 600) || 'The arguments do not match this tool’s input schema.';
}

function checkArguments(json: string, tool: ModelTool): ToolValidation<unknown> {
  const input = parseJson(json);
  if (input === undefined) return { success: false, error: 'The arguments are not valid JSON. Send one JSON object.' };
  if (!isRecord(input)) return { success: false, error: 'The arguments must be one JSON object.' };
  try {
    return tool.validate(input);
  } catch {
    return { success: false, error: '' };
  }
}

function canonicalCopy(data: unknown): unknown {
  try {
    return JSON.parse(operationCanonicalJson(data));
  } catch {
    throw new RunEnded(ENDINGS.unusableCall);
  }
}
