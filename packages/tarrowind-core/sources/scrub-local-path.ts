import { errorMessage } from '@tarrowind/shared/errors.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';

/** A failure's text without the places of the person's folders, for a status or the log. */
export function scrubLocalPathError(error: unknown, root?: string): string {
  const text = root ? errorMessage(error).replaceAll(root, '[local source]') : errorMessage(error);
  return firstUnits(text.replace(/(?:[A-Za-z]:\\|\/Users\/|\/home\/)\S*/g, '[local path]'), 500);
}
