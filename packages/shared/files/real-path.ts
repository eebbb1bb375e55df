import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';

/** A path with its symbolic links resolved, or its plain absolute form when that fails, as for a missing folder. */
export function realpathOrResolved(path: string): Promise<string> {
  return realpath(resolve(path)).catch(() => resolve(path));
}
