import { closed, int, list, Sha256Hex, text, trimmedText, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import type { z } from 'zod';

const MAX_FILES = 4;
const MAX_BYTES = 16_000;

/** A small text file handed to a workflow stage or returned by it. */
export const TaskFile = closed({
  id: Uuid,
  name: text(1, 120).regex(/^[A-Za-z0-9][A-Za-z0-9._ -]*\.(?:md|txt|json|csv)$/),
  title: trimmedText(1, 200),
  content: text(1, MAX_BYTES).refine(
    (content) => Buffer.byteLength(content) <= MAX_BYTES,
    `must have at most ${MAX_BYTES} bytes`,
  ),
  sha256: Sha256Hex,
  bytes: int(1, MAX_BYTES),
});
export type TaskFile = z.output<typeof TaskFile>;

export const TaskFiles = list(TaskFile).refine(
  (files) => files.length <= MAX_FILES && files.reduce((total, file) => total + file.bytes, 0) <= MAX_BYTES,
  'Task files must fit the original protected result',
);
