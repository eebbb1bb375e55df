/*
 * Checks the token lock with a real lock file in the user config folder. leaveLock plants a file
 * of a given age that names a foreign holder, and the tests then look at who gets the lock, how
 * long a waiter persists and what is left on the disk.
 */
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { expect, test, vi } from 'vitest';
import { withTokenLock } from './token-lock.ts';

const lockPath = () => userConfigPath('token.json.auth.lock');

async function leaveLock(ageMs: number): Promise<void> {
  await ensureFolder(userConfigPath());
  writeFileSync(lockPath(), '1:other');
  const modified = new Date(Date.now() - ageMs);
  utimesSync(lockPath(), modified, modified);
}

test.each([
  ['an old lock', 3 * 60_000],
  ['a lock from when the clock was ahead', -3 * 60_000],
])('waiters who all find %s still hold it one at a time', async (_, ageMs) => {
  await leaveLock(ageMs);
  const held = await Promise.all(
    Array.from({ length: 10 }, () =>
      withTokenLock(async () => {
        // Each holder reads its mark, lets 100 turns of the event loop pass and reads again. A
        // second holder in that time would have changed the file, so ten distinct marks mean ten
        // holders in turn.
        const mark = readFileSync(lockPath(), 'utf8');
        for (let turn = 0; turn < 100; turn++) await nextTurn();
        return readFileSync(lockPath(), 'utf8') === mark && mark;
      }),
    ),
  );
  expect(new Set(held.filter(Boolean)).size).toBe(10);
  expect(existsSync(lockPath())).toBe(false);
});

test('gives up on a live holder after 15 seconds and leaves its lock', async () => {
  // Date stays real, so the lock remains about ten seconds old and is not broken. The first try
  // leaves the clock alone, the next three move it to 5, 10 and 15 seconds, and the fourth meets
  // the deadline.
  vi.useFakeTimers({ toFake: ['performance'] });
  await leaveLock(10_000);
  let tries = 0;
  watchEffects(({ kind }) => {
    if (kind === 'create' && tries++ > 0) vi.advanceTimersByTime(5000);
  });
  await expect(withTokenLock(async () => {})).rejects.toThrow('another Vextal sign-in or token refresh is still being');
  expect(tries).toBe(4);
  expect(readFileSync(lockPath(), 'utf8')).toBe('1:other');
});

test("a holder that was taken for dead does not release its successor's lock", async () => {
  // The step itself overwrites the lock with another mark, which the release then finds.
  await withTokenLock(() => leaveLock(0));
  expect(existsSync(lockPath())).toBe(true);
});

test('no lock is left by a failing step or a full disk', async () => {
  await expect(withTokenLock(() => Promise.reject(new Error('step')))).rejects.toThrow('step');
  watchEffects(({ kind }) => {
    if (kind === 'write') throw new Error('disk full');
  });
  await expect(withTokenLock(async () => {})).rejects.toThrow('disk full');
  expect(existsSync(lockPath())).toBe(false);
});
