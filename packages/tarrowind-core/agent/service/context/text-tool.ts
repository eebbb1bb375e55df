/*
 * Builds a model tool from lists of required and optional field names. The same lists produce the
 * schema shown to the model, the check of its input and the error text, so the three cannot drift
 * apart.
 */
import { isFilled, isPlainObject } from '@tarrowind/shared/json.ts';
import type { ModelTool, ToolContext } from '../../run-loop/tool.ts';

const MAX_TEXT_LENGTH = 16_000;

type Fields<Required extends string, Optional extends string> = Record<Required, string> &
  Partial<Record<Optional, string>>;

/** A tool whose arguments are all texts, which even a small model gets right. */
export function textTool<Required extends string, Optional extends string = never>(
  { name, description }: Pick<ModelTool, 'name' | 'description'>,
  required: Required[],
  optional: Optional[],
  execute: (fields: Fields<Required, Optional>, context: ToolContext) => Promise<unknown>,
): ModelTool<Fields<Required, Optional>> {
  const declared: string[] = [...required, ...optional];
  const properties = Object.fromEntries(declared.map((field) => [field, { type: 'string' }]));
  // One text for every kind of mistake: it restates the whole rule, so the model can correct its
  // call from this answer alone.
  const error = `Send one object with only these string fields: ${declared.join(', ')}. Required and not empty: ${required.join(', ')}. Each is at most ${MAX_TEXT_LENGTH} characters.`;
  // Unknown fields are rejected, not dropped. An optional field may be missing or empty, but when
  // present it must be a string within the limit.
  const isValid = (input: unknown): input is Fields<Required, Optional> =>
    isPlainObject(input) &&
    required.every((field) => isFilled(input[field])) &&
    Object.entries(input).every(
      ([field, value]) => declared.includes(field) && typeof value === 'string' && value.length <= MAX_TEXT_LENGTH,
    );
  return {
    name,
    description,
    inputSchema: { type: 'object', properties, required, additionalProperties: false },
    validate: (input) => (isValid(input) ? { success: true, data: input } : { success: false, error }),
    execute,
  };
}
