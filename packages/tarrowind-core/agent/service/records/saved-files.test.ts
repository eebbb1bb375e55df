/*
 * Exercises recordSavedFiles against real files in a temporary folder, with a mock in place of the
 * save. Each case drives the recorder through codingRun and reads what it left in the run's
 * snapshot.
 */
import { realpathSync } from 'node:fs';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import type { NativeRun } from '../run/run.ts';
import { recordSavedFiles } from './saved-files.ts';

/**
 * Two-digit names, "10.md" to "79.md", so that sorting by name is also sorting by number.
 */
const NAMES = Array.from({ length: 70 }, (_, index) => `${index + 10}.md`);

/**
 * Each file holds its own name as its content, so the digest an edit should match can be worked
 * out from the name.
 */
function codingRun(shown: Partial<NativeRun['snapshot']> = {}) {
  const root = realpathSync(temporaryFolder());
  writeFiles(root, Object.fromEntries([...NAMES, '.env'].map((name) => [name, name])));
  const run = { snapshot: { codingWorkspace: { root }, ...shown } } as NativeRun;
  const save = vi.fn(async () => {});
  return {
    save,
    snapshot: run.snapshot,
    paths: () => run.snapshot.savedFiles?.map(({ path }) => path),
    command: (paths: string[]) => recordSavedFiles({ save }, run, paths, 'command'),
    edit: (path: string, content: string) => recordSavedFiles({ save }, run, [path], 'edit', sha256Hex(content)),
  };
}

test('of many files the first 64 by name are listed, later ones push out the oldest, and the rest is counted', async () => {
  const { command, paths, snapshot } = codingRun();
  await command(NAMES.toReversed());
  // Of 70 names, 10.md to 73.md are described and the other 6 only counted. The next two then push
  // out 10.md and 11.md, which makes 8.
  expect([paths(), snapshot.savedFilesOmitted]).toEqual([NAMES.slice(0, 64), 6]);
  await command(NAMES.slice(64, 66));
  expect([paths(), snapshot.savedFilesOmitted]).toEqual([NAMES.slice(2, 66), 8]);
});

test('the count of omitted files ends at a million', async () => {
  const { command, snapshot } = codingRun({ savedFilesOmitted: 999_999 });
  await command(NAMES);
  expect(snapshot.savedFilesOmitted).toBe(1_000_000);
});

test('a file that is gone, lies outside, or is no longer what the edit wrote is not listed', async () => {
  const { command, edit, paths, save, snapshot } = codingRun();
  await command(['gone.md', '../outside.md']);
  await edit('10.md', 'something else');
  // Nothing was described and nothing was over the limit, so the recorder returned before touching
  // the snapshot or saving.
  expect([paths(), save.mock.calls]).toEqual([undefined, []]);

  save.mockRejectedValue(new Error('The disk is full'));
  await edit('10.md', '10.md');
  await edit('.env', '.env');
  // The list changes in memory before the save, whose failure is swallowed. The withheld file is
  // listed without a digest.
  expect(snapshot.savedFiles).toMatchObject([{ sha256: sha256Hex('10.md') }, { path: '.env', withheld: true }]);
  expect([snapshot.savedFiles?.[1]?.sha256, snapshot.savedFilesOmitted]).toEqual([undefined, undefined]);
});
