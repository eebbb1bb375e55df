import { mkdirSync, rmSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isSameFolder } from './link-status.ts';

test('a folder that was made anew is another one', async () => {
  // On the disk, which gives numbers away again; the folders of other tests lie in memory.
  const folder = join(import.meta.dirname, '..', '..', '..', 'build', `made-anew-${process.pid}`);
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const make = async () => {
    mkdirSync(folder, { recursive: true });
    return stat(folder, { bigint: true });
  };
  const before = await make();
  expect(isSameFolder(await make(), before)).toBe(true);
  rmSync(folder, { recursive: true });
  expect(isSameFolder(await make(), before)).toBe(false);
});
