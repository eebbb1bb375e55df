/*
 * Checks the mode and the last effect of a flushed new file under a strict umask.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { watchEffects } from '../disk.ts';
import { writeFlushedFile } from './write-new-file.ts';

test.each([
  [undefined, 0o600],
  [0o775, 0o775],
])('with mode %o a flushed file has mode %o whatever the umask, and its flush comes last', async (mode, expected) => {
  const effects: string[] = [];
  watchEffects(({ kind }) => void effects.push(kind));
  const path = join(temporaryFolder(), 'file');
  // This umask would cut 0775 down to 0700 at creation, so the mode has to be set again on the
  // open file. It holds for the whole process, hence the reset even on failure.
  const before = process.umask(0o077);
  await writeFlushedFile(path, 'x', mode).finally(() => process.umask(before));
  expect([statSync(path).mode & 0o777, effects.at(-1)]).toEqual([expected, 'flush']);
});
