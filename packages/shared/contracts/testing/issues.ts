import type { z } from 'zod';

/** What a schema finds wrong with a value, each as "path: message", or as the message alone at the record itself. */
export function issuesOf(schema: z.ZodType, value: unknown): string[] {
  const issues = schema.safeParse(value).error?.issues ?? [];
  return issues.map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message));
}
