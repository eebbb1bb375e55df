/** Tools that take exactly the fields they name. */
import { isRecord } from '@tarrowind/shared/json.ts';
import { fileProblem } from '../../project-files/file-refusal.ts';
import { type ModelTool, type ToolContext, ToolRefusal } from '../../run-loop/tool.ts';

export interface StrictTool<Input, Result> extends ModelTool {
  execute(input: unknown, call: ToolContext): Promise<Result>;
  /** Gives the checked input, or throws the sentence that says what is wrong with it. */
  parse(input: unknown): Input;
}

/**
 * Both entry points are built from the same `parse`, so `validate` and `execute` cannot disagree
 * on what is valid. `execute` parses again by itself and does not rely on `validate` having been
 * called.
 */
export function defineStrictTool<Input, Result>({
  run,
  ...tool
}: Omit<StrictTool<Input, Result>, 'validate' | 'execute'> & {
  run(input: Input, call: ToolContext): Promise<Result>;
}): StrictTool<Input, Result> {
  return {
    ...tool,
    validate(input) {
      try {
        return { success: true, data: tool.parse(input) };
      } catch {
        // The sentence thrown by `parse` is dropped here; the exact reason comes out of `execute`.
        return { success: false, error: 'Input does not match this tool’s strict schema.' };
      }
    },
    // Just the parsing stands inside `refusing`. An error from `run` passes through as it is,
    // because a run may already have changed something.
    execute: async (input, call) => run(await refusing(() => tool.parse(input)), call),
  };
}

/** For a step that changes nothing: however it fails, the model is told why and may try something else. */
export async function refusing<Value>(look: () => Value | Promise<Value>): Promise<Value> {
  try {
    // Without this `await`, a rejected promise would leave the function before `catch` could see
    // it.
    return await look();
  } catch (error) {
    throw error instanceof ToolRefusal ? error : new ToolRefusal(fileProblem(error));
  }
}

export function strictObjectSchema(properties: Record<string, object>, required: string[]) {
  return { type: 'object', properties, required, additionalProperties: false };
}

export function strictFields(input: unknown, required: string[], optional: string[] = []): Record<string, unknown> {
  if (!isRecord(input)) throw new ToolRefusal('Expected an object.');
  const isKnown = (key: string) => required.includes(key) || optional.includes(key);
  // A key that is present with the value undefined counts as given, so callers still have to check
  // the values.
  if (!Object.keys(input).every(isKnown) || !required.every((key) => Object.hasOwn(input, key))) {
    throw new ToolRefusal('Unexpected or missing input fields.');
  }
  return input;
}

export function boundedLimit(value: unknown, max: number): number {
  // `Number.isInteger` rules out NaN, Infinity and fractions. With a max of 50, both 1 and 50
  // pass, while 0 and 51 are refused.
  if (typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= max) return value;
  throw new ToolRefusal('A finite bounded limit is required.');
}

export function isTextUpTo(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}
