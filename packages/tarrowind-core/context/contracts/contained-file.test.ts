/*
 * Checks that a file replaced by another during the read is refused. The mocked `open` renames
 * either before or after the real open, so one case is caught by the look at the opened handle and
 * the other by the looks taken after reading.
 */
import { renameSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { readContainedFile } from './contained-file.ts';

vi.mock('node:fs/promises', async (original) => ({ ...(await original<object>()), open: vi.fn() }));
const real = await vi.importActual<{ open: typeof open }>('node:fs/promises');

test.each(['opened', 'read'])('a file that is swapped while it is being %s is refused', async (moment) => {
  const folder = temporaryFolder();
  // Both texts are five bytes long, so the size alone cannot give the swap away.
  writeFiles(folder, { seen: 'Rules', other: 'A key' });
  const swap = () => renameSync(join(folder, 'other'), join(folder, 'seen'));
  vi.mocked(open).mockImplementationOnce(async (path, flags) => {
    if (moment === 'opened') swap();
    const file = await real.open(path, flags);
    if (moment === 'read') swap();
    return file;
  });
  await expect(readContainedFile(join(folder, 'seen'), folder, 100)).rejects.toThrow(
    `changed while it was being ${moment}`,
  );
});
