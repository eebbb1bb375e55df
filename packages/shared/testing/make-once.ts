import { existsSync, mkdirSync, rmdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * For what many tests of a run need, in the run's folder. Whoever comes first makes it while the others wait, or each
 * process would make its own. If that fails, the next one tries.
 *
 * @param make has to leave the path as its last effect
 */
export async function makeOnce(path: string, make: () => Promise<void>): Promise<void> {
  const claim = `${path}.claim`;
  mkdirSync(dirname(path), { recursive: true });
  while (!existsSync(path)) {
    try {
      mkdirSync(claim);
    } catch {
      await sleep(20);
      continue;
    }
    try {
      if (!existsSync(path)) await make();
    } finally {
      rmdirSync(claim);
    }
  }
}
