/** Things that go wrong in the midst of a transaction. An effect is matched as "<kind> <path>". */
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { instantFiles } from '@tarrowind/shared/testing/instant-files.ts';
import { expect } from 'vitest';

/** Runs `work`, and lets `mishap` happen right before its first effect that matches. */
export async function meddling<T>(pattern: RegExp, mishap: () => unknown, work: () => Promise<T>): Promise<T> {
  let hasHappened = false;
  watchEffects(async ({ kind, path }) => {
    if (hasHappened || !pattern.test(`${kind} ${path}`)) return;
    hasHappened = true;
    await mishap();
  });
  const result = await work().finally(watchEffects);
  expect(hasHappened, `an effect like ${pattern}`).toBe(true);
  return result;
}

/** Leaves the disk as a kill before the first matching effect would. */
export async function killedBefore(pattern: RegExp, work: () => Promise<unknown>): Promise<void> {
  let isDead = false;
  watchEffects(({ kind, path }) => {
    isDead ||= pattern.test(`${kind} ${path}`);
    if (isDead) throw new Error('The process was killed.');
  });
  await work().catch(() => {});
  watchEffects();
  expect(isDead, `an effect like ${pattern}`).toBe(true);
}

/** Runs `work` with a disk that fails once, at the effect of this number. Gives undefined when there is no such. */
export async function withDiskError<T>(effect: number, work: () => Promise<T>): Promise<T | undefined> {
  using _files = instantFiles();
  let count = 0;
  watchEffects(() => {
    if (count++ === effect) throw Object.assign(new Error('The disk failed.'), { code: 'EIO' });
  });
  const result = await work().finally(watchEffects);
  return count > effect ? result : undefined;
}
