/*
 * Checks that rename and unlink, retried while a file is held open, give up with the first refusal
 * once somebody saves that file, so that the saved text survives.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readFiles, writeFiles } from '../testing/folder-contents.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { rename, unlink, watchEffects } from './disk.ts';

test.each([
  ['replaced', (folder: string) => rename(join(folder, 'ours'), join(folder, 'theirs'))],
  ['removed', (folder: string) => unlink(join(folder, 'theirs'))],
])('what is saved while it is held open is not %s', async (_, change) => {
  const folder = temporaryFolder();
  writeFiles(folder, { ours: 'new', theirs: 'old' });
  let attempts = 0;
  watchEffects(() => {
    // The second attempt comes while the editor is at it, and is refused for that.
    if (++attempts === 2) writeFileSync(join(folder, 'theirs'), 'saved');
    // A third attempt would go through and destroy what was saved, so the rejection below shows
    // that the retries ended before it.
    if (attempts <= 2) throw Object.assign(new Error('held open'), { code: 'EPERM' });
  });
  await expect(change(folder)).rejects.toThrow('held open');
  expect(readFiles(folder)).toEqual({ ours: 'new', theirs: 'saved' });
});
