/*
 * Drives renames through refusals injected by an effect watcher, with the timer replaced so that
 * pauses are recorded but hardly take time. Each test starts with two files in a fresh folder, and
 * the contents at the end show which rename landed last.
 */
import { syncBuiltinESMExports } from 'node:module';
import { join, relative } from 'node:path';
import timers from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readFiles, writeFiles } from '../../testing/folder-contents.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { watchEffects } from '../disk.ts';
import { renameAtomically } from './rename-atomically.ts';

let folder: string;
const path = (name: string) => join(folder, name);
const pauses = () => vi.mocked(timers.setTimeout).mock.calls.map(([ms]) => ms);

beforeEach(() => {
  vi.spyOn(timers, 'setTimeout').mockImplementation(() => new Promise(setImmediate));
  // Named imports of a built-in module see the replaced function only after this call, and the
  // restored one only after the same call in `afterEach`.
  syncBuiltinESMExports();
  folder = temporaryFolder();
  writeFiles(folder, { first: '1', second: '2' });
});

afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

function refuseRenames(times: number, code: string): void {
  let attempts = 0;
  watchEffects(() => {
    if (++attempts <= times) throw Object.assign(new Error(`refusal ${attempts}`), { code });
  });
}

test.each(['EBUSY', 'EPERM', 'EACCES'])(
  'calls land in order though the first meets %s, however the target is spelled',
  async (code) => {
    refuseRenames(1, code);
    // Both spellings resolve to one queue key, so the second rename waits out the first one's
    // retry. With separate keys it could land during the pause, and the target would end as `1`.
    await Promise.all([
      renameAtomically(path('first'), path('target')),
      renameAtomically(path('second'), relative('.', path('target'))),
    ]);
    expect(readFiles(folder)).toEqual({ target: '2' });
  },
);

test('gives up after ten attempts with growing pauses, keeps the temporary file and lets the next call through', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0);
  refuseRenames(10, 'EBUSY');
  const first = renameAtomically(path('first'), path('target'));
  const second = renameAtomically(path('second'), path('target'));
  await expect(first).rejects.toThrow('refusal 10');
  await second;
  // Ten attempts have nine pauses between them, doubling from 5 until 50 caps them. The second
  // call is attempt eleven, which passes without a pause.
  expect(pauses()).toEqual([5, 10, 20, 40, 50, 50, 50, 50, 50]);
  expect(readFiles(folder)).toEqual({ first: '1', target: '2' });
});

test('does not try again what waiting cannot mend', async () => {
  await expect(renameAtomically(path('missing'), path('target'))).rejects.toMatchObject({ code: 'ENOENT' });
  expect(pauses()).toEqual([]);
});
