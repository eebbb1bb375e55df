/*
 * Checks how few questions driveAnswers puts to the drives, and that neither a silent drive nor
 * busy threads spoil the answer for a folder that can be reached.
 */
import { pbkdf2 } from 'node:crypto';
import fs, { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { replaceCalls } from '../testing/instant-files.ts';
import { silence } from '../testing/silent-drive.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { driveAnswers } from './drive-answers.ts';

function projects(...names: string[]): string[] {
  const home = temporaryFolder();
  return names.map((name) => {
    mkdirSync(join(home, name), { recursive: true });
    return join(home, name);
  });
}

const askAll = (folders: string[]) => Promise.all(folders.map(driveAnswers));

test('a silent drive holds two questions, however many are asked, and no other folder waits for it', async () => {
  const [shop = '', ...away] = projects('shop', 'drive/a', 'drive/b', 'drive/c/d', 'drive/e');
  expect(await askAll([shop, ...away])).toEqual([true, true, true, true, true]);

  const drive = silence(join(shop, '../drive'));
  const answers = askAll(away);
  // The race gives true only if the shop is answered first; the other contender would give an
  // array.
  expect(await Promise.race([answers, driveAnswers(shop)])).toBe(true);
  expect(await answers).toEqual([false, false, false, false]);
  // A folder that is gone counts as answered, since an error is an answer too.
  expect(await askAll([...away, shop, join(shop, 'gone')])).toEqual([false, false, false, false, true, true]);
  // One question goes to the first folder asked and one to the drive folder above it, whose
  // silence then holds for the rest.
  expect(drive.asked.length).toBeLessThanOrEqual(2);

  drive.end();
  await expect.poll(() => askAll(away)).toEqual([true, true, true, true]);
});

test('while all drives answer, each folder costs one question', async () => {
  vi.useFakeTimers();
  const folders = projects('a', 'b/c/d');
  const { statfs } = fs.promises;
  const asked = vi.fn(statfs);
  replaceCalls({ statfs: asked });
  await askAll(folders).finally(() => replaceCalls({ statfs }));
  expect(asked.mock.calls.flat()).toEqual(folders);
});

test('a drive does not count as silent because all threads are busy', async () => {
  vi.useFakeTimers();
  const [folder = ''] = projects('shop');
  // Four are enough to fill Node's thread pool at its default size, so the question about the
  // folder has to queue.
  for (const _ of [1, 2, 3, 4]) pbkdf2('', '', 100_000, 64, 'sha512', () => {});
  const answer = driveAnswers(folder);
  // Far more than the patience allows, yet after each 100 ms step the wait needs a turn in the
  // same pool, which the faked clock cannot hasten.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(await answer).toBe(true);
});
