/** The field types of the records that windows, peers and the control socket hand to the local agent. */

import { z } from 'zod';
import { text } from '../contracts/fields.ts';
import { isUuid } from '../text/is-uuid.ts';

/** A member that may be missing. One that is undefined passes too: it is gone once the record is stored or sent. */
export function optional<Schema extends z.ZodType>(schema: Schema): z.ZodExactOptional<Schema> {
  return schema.optional() as never;
}

/** Stricter than the service's own ids: the version and the variant must be known ones. */
export const StrictUuid = z.string().refine(isUuid);

/** The C1 range is left out: it is no control character to a terminal that reads UTF-8. */
const CONTROL = /[\p{Cc}--[\x80-\x9f]]/v;
const CONTROL_BUT_LAYOUT = /[\p{Cc}--[\x80-\x9f\t\n\r]]/v;

export function isPlainText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength && value.trim() !== '' && !CONTROL.test(value);
}

export function plainText(maxLength: number): z.ZodString {
  return z.string().refine((value) => isPlainText(value, maxLength));
}

export const TaskText = text(0, 30_000).refine((value) => !CONTROL_BUT_LAYOUT.test(value));

/** A copy of the record, or the one refusal: which member failed is not told, since the sentence may reach a peer. */
export function parseOrRefuse<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  refusal: string | (() => Error),
): z.output<Schema> {
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw typeof refusal === 'string' ? new Error(refusal) : refusal();
  return parsed.data;
}
