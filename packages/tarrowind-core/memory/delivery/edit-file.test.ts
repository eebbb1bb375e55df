/*
 * Checks that editFile loses nothing when somebody else writes to the same file in the middle of
 * an edit. Each test makes a file in a temporary folder, hooks into the disk effects to act at a
 * chosen step, and then compares the folder's contents. The hook is shared state: a test that
 * keeps it installed affects every later edit until watchEffects() is called empty.
 */
import {
  appendFileSync,
  chmodSync,
  closeSync,
  openSync,
  renameSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { type Effect, watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { type Edit, editFile, IN_USE } from './edit-file.ts';

/**
 * Returns the text itself once it starts with ours, so being asked again after a retry adds no
 * second copy.
 */
const addOurs: Edit = (current) => (current?.startsWith('ours\n') ? current : `ours\n${current ?? ''}`);

function fileWith(text?: string) {
  const folder = temporaryFolder();
  const path = join(folder, 'AGENTS.md');
  if (text !== undefined) writeFileSync(path, text);
  return { folder, path };
}

/** Lets a person act once, right before an effect of the given kind. */
function before(kind: Effect['kind'], act: () => void): void {
  watchEffects((effect) => {
    if (effect.kind !== kind) return;
    // Unhooked before acting, so a retry by editFile meets no second interference, even if act
    // throws.
    watchEffects();
    act();
  });
}

/** What Windows says of a file that a program has open. */
const heldOpen = () => Object.assign(new Error('held open'), { code: 'EPERM' });

const byRename = (path: string) => {
  writeFileSync(`${path}.new`, 'one\ntwo\n');
  renameSync(`${path}.new`, path);
};

/**
 * The save grows the file from 4 to 8 bytes, so isAsSeen fails in mayRetry and the edit starts
 * over.
 */
const saveAndHold = (path: string) => {
  writeFileSync(path, 'one\ntwo\n');
  throw heldOpen();
};

// A save at flush precedes the last look, which notices it. One at rename comes too late for that,
// and is read back from the old file, still open.
test.each([
  ['in place while ours is written', 'one\n', 'flush', (path: string) => appendFileSync(path, 'two\n')],
  ['by rename while ours is written', 'one\n', 'flush', byRename],
  ['in place after the last look', 'one\n', 'rename', (path: string) => writeFileSync(path, 'one\ntwo\n')],
  ['by an editor that kept it open', 'one\n', 'rename', saveAndHold],
  ['as a new file after the last look', undefined, 'link', byRename],
] as const)('a save %s is kept', async (_, text, moment, save) => {
  const { folder, path } = fileWith(text);
  before(moment, () => save(path));
  expect(await editFile(path, addOurs)).toBe('changed');
  expect(readFiles(folder)).toEqual({ 'AGENTS.md': 'ours\none\ntwo\n' });
});

test('half of a save is never written back', async () => {
  const { folder, path } = fileWith();
  const editor = openSync(path, 'w');
  writeSync(editor, 'one\ntw');
  before('create', () => {
    writeSync(editor, 'o\n');
    closeSync(editor);
  });
  await editFile(path, addOurs);
  expect(readFiles(folder)).toEqual({ 'AGENTS.md': 'ours\none\ntwo\n' });
});

test('lines written to the old file and to the new one both stay', async () => {
  const { folder, path } = fileWith('one\n');
  // Counts both kinds: the first rename takes it to 1, the next unlink to 2, so each line is
  // appended once.
  let renames = 0;
  watchEffects(({ kind }) => {
    if (kind === 'rename' && renames++ === 0) appendFileSync(path, 'two\n');
    if (kind === 'unlink' && renames++ === 1) appendFileSync(path, 'three\n');
  });
  await editFile(path, addOurs);
  const lines = readFiles(folder)['AGENTS.md']?.split('\n');
  expect(lines?.sort()).toEqual(['', 'one', 'ours', 'three', 'two']);
});

test('a line written into a file as it is removed brings the file back', async () => {
  const { folder, path } = fileWith('ours\n');
  before('unlink', () => appendFileSync(path, 'one\n'));
  // Nothing remains of 'ours\n', so null asks for removal. The late text 'ours\none\n' then goes
  // through the same edit and gives 'one\n'.
  await editFile(path, (current) => current?.replace('ours\n', '') || null);
  expect(readFiles(folder)).toEqual({ 'AGENTS.md': 'one\n' });
});

test.each([
  ['changed', 'rename', addOurs],
  ['removed', 'unlink', () => null],
] as const)('a file that stays open elsewhere is left alone, and %s once it is closed', async (_, kind, edit) => {
  const { folder, path } = fileWith('one\n');
  watchEffects((effect) => {
    if (effect.kind === kind && effect.path === path) throw heldOpen();
  });
  expect(await editFile(path, edit)).toEqual(IN_USE);
  expect(readFiles(folder)).toEqual({ 'AGENTS.md': 'one\n' });
  // Lifts the hold, which until now refused every retry too.
  watchEffects();
  expect(await editFile(path, edit)).toBe('changed');
});

test('a file that never rests is left alone', async () => {
  const { folder, path } = fileWith('');
  watchEffects(({ kind }) => void (kind === 'flush' && appendFileSync(path, '.')));
  expect(await editFile(path, addOurs)).toEqual(IN_USE);
  // One dot for each of the MOST_LOOKS rounds, so this number must follow that constant.
  expect(readFiles(folder)).toEqual({ 'AGENTS.md': '.'.repeat(20) });
});

test('the permissions stay, and a full disk leaves the file as it was', async () => {
  const { folder, path } = fileWith('one\n');
  // Wider than the 0o644 of a new file, so it survives only if the mode is copied.
  chmodSync(path, 0o666);
  before('write', () => {
    throw new Error('ENOSPC');
  });
  await expect(editFile(path, addOurs)).rejects.toThrow('ENOSPC');
  expect(readFiles(folder)).toEqual({ 'AGENTS.md': 'one\n' });
  await editFile(path, addOurs);
  expect(statSync(path).mode & 0o777).toBe(0o666);
});
