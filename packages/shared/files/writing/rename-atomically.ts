import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../async/serial-queue.ts';
import { errorCode } from '../../errors.ts';
import { rename } from '../disk.ts';

const MAX_ATTEMPTS = 10;
/** How a system says that another process, such as a virus scanner, holds the target for a moment. */
const HELD_CODES = new Set<string | undefined>(['EPERM', 'EACCES', 'EBUSY']);

const renames = new KeyedQueue();

/**
 * Moves a finished temporary file over its target. Calls for one target take effect in the order they were made, and
 * a target that is briefly held is tried again. On failure the temporary file stays.
 */
export function renameAtomically(temporary: string, target: string): Promise<void> {
  return renames.run(resolve(target), async () => {
    for (let attempt = 1; ; attempt++) {
      try {
        return await rename(temporary, target);
      } catch (error) {
        if (attempt === MAX_ATTEMPTS || !HELD_CODES.has(errorCode(error))) throw error;
        const delay = Math.min(10 * 2 ** (attempt - 1), 100);
        await sleep((delay * (1 + Math.random())) / 2);
      }
    }
  });
}
