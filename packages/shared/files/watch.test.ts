/*
 * Runs a real watch on a temporary folder and provokes events that could be mistaken for its loss.
 */
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { watch } from './watch.ts';

test('a folder is not lost because its rights change, or an entry with its own name comes and goes', async () => {
  const folder = join(temporaryFolder(), 'shop');
  mkdirSync(folder);
  const [onEvent, onLoss] = [vi.fn(), vi.fn()];
  onTestFinished(watch(folder, onEvent, onLoss).close);
  chmodSync(folder, 0o700);
  // An event with the folder's own name makes the watch compare the folder's status before it
  // reports a loss.
  mkdirSync(join(folder, 'shop'));
  rmSync(join(folder, 'shop'), { recursive: true });
  // Serves as an end mark: its event shows that the watch outlived the steps before.
  writeFileSync(join(folder, 'last'), '');
  await expect.poll(() => onEvent).toHaveBeenCalledWith('last', true);
  expect(onLoss).not.toHaveBeenCalled();
});
