import { errorCode } from '@tarrowind/shared/errors.ts';

/** One of our rules does not allow a path or a file. The sentence is fixed and may be shown to a model. */
export class FileRefusal extends Error {}

const NOT_FOUND = 'This file or folder does not exist.';
const SYSTEM_FAILURES: Record<string, string> = {
  ENOENT: NOT_FOUND,
  ENOTDIR: NOT_FOUND,
  ERR_ENCODING_INVALID_ENCODED_DATA: 'This file is not UTF-8 text.',
};

/** What to tell a model of a failed look at a file. The system's own messages name places on this computer. */
export function fileProblem(error: unknown): string {
  if (error instanceof FileRefusal) return error.message;
  return SYSTEM_FAILURES[errorCode(error) ?? ''] ?? 'This file or folder could not be read.';
}
