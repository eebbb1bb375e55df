import { resolve } from 'node:path';
import { KeyedQueue } from '../../async/serial-queue.ts';
import { type MayRetry, rename } from '../disk.ts';

const renames = new KeyedQueue();

/**
 * Moves a finished temporary file over its target, whatever that holds by then. Calls for one target take effect in the
 * order they were made. Tells whether it was moved: `mayRetry` can call it off. Then, and on failure, the temporary file
 * stays.
 */
export function renameAtomically(temporary: string, target: string, mayRetry: MayRetry = () => true): Promise<boolean> {
  return renames.run(resolve(target), () => rename(temporary, target, mayRetry));
}
