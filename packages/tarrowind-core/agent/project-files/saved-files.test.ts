import { rmSync, symlinkSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { checkSavedFiles, describeSavedFile, locateSavedFile, mergeSavedFiles, readSavedFile } from './saved-files.ts';
import { plantMarkers } from './testing/marker-tree.ts';

async function runThatSaved(contents: Record<string, string>) {
  const root = temporaryFolder();
  writeFiles(root, contents);
  const described = await Promise.all(Object.keys(contents).map((path) => describeSavedFile(root, path, 'edit')));
  const { files } = mergeSavedFiles(
    undefined,
    described.flatMap((one) => one ?? []),
  );
  const snapshot = { codingWorkspace: { root }, savedFiles: files };
  const states = async (limits?: object) => (await checkSavedFiles(snapshot, limits)).map(({ state }) => state);
  return { root, files, snapshot, states };
}

test('records a file, finds it and reads it back; of a sensitive one only the size', async () => {
  const { root, files, snapshot, states } = await runThatSaved({ 'docs/a.md': 'é', '.env': 'A=1' });
  const name = expect.stringMatching(/^file-[0-9a-f]{16}$/);
  const common = { name, operation: 'edit' };
  expect(files).toEqual([
    { ...common, path: 'docs/a.md', bytes: 2, sha256: sha256Hex('é'), mediaType: 'text/markdown; charset=utf-8' },
    { ...common, path: '.env', bytes: 3, mediaType: 'application/octet-stream', withheld: true },
  ]);
  expect(await states()).toEqual(['unchanged', 'unchecked']);
  expect(await locateSavedFile(snapshot, files[0]!.name)).toBe(join(root, 'docs/a.md'));
  expect(String(await readSavedFile(root, 'docs/a.md', files[0]!, 2))).toBe('é');

  await expect(locateSavedFile(snapshot, files[1]!.name)).rejects.toThrow('This saved file is not available.');
  await expect(readSavedFile(root, 'docs/a.md', files[0]!, 1)).rejects.toThrow('no longer available');
  await expect(readSavedFile(root, '.env', { bytes: 3, sha256: sha256Hex('A=1') }, 9)).rejects.toThrow('no longer');
});

test('links, pipes, folders, huge files and a root behind a link get no record', async () => {
  const { root } = await runThatSaved({ huge: '', small: '' });
  plantMarkers(root);
  truncateSync(join(root, 'huge'), 256 * 1024 * 1024 + 1);
  for (const path of ['folder-link/note.txt', 'file-link.txt', 'hard-link.txt', 'pipe.txt', 'keys', 'huge', '../x']) {
    expect(await describeSavedFile(root, path, 'command'), path).toBeUndefined();
  }
  symlinkSync(root, join(root, 'self'));
  expect(await describeSavedFile(join(root, 'self'), 'small', 'command')).toBeUndefined();
});

test('sees every kind of change', async () => {
  const { root, files, snapshot, states } = await runThatSaved({ grown: 'ab', shrunk: 'ab', other: 'ab', gone: 'ab' });
  writeFiles(root, { grown: 'abc', shrunk: 'a', other: 'ac' });
  rmSync(join(root, 'gone'));
  expect(await states()).toEqual(['changed', 'changed', 'changed', 'changed']);
  await expect(readSavedFile(root, 'other', files[2]!, 9)).rejects.toThrow('no longer available');
  await expect(locateSavedFile(snapshot, files[3]!.name)).rejects.toThrow('This saved file is not available.');
});

test('a file beyond the limits is skipped and costs nothing of the budget', async () => {
  const { states } = await runThatSaved({ a: '12345', b: '123', c: '123', d: '123', e: '1' });
  const limits = { maxFileBytes: 4, maxTotalBytes: 7 };
  expect(await states(limits)).toEqual(['unchecked', 'unchanged', 'unchanged', 'unchecked', 'unchanged']);
});

test('entries that share a name or have none are ignored, and a path out of the folder counts as changed', async () => {
  const { root, files } = await runThatSaved({ a: '', b: '' });
  const savedFiles = [files[0], files[0], null, { ...files[0], name: 'a' }, { ...files[1], path: '../b' }];
  const snapshot = { codingWorkspace: { root }, savedFiles };
  expect(await checkSavedFiles(snapshot)).toEqual([{ name: files[1]!.name, state: 'changed' }]);
  for (const { name } of files) await expect(locateSavedFile(snapshot, name)).rejects.toThrow('not available');
  expect(await checkSavedFiles({ savedFiles })).toEqual([]);
});

test('a file recorded again keeps its name and moves to the end; the 65th drops the oldest', () => {
  const record = (path: string) => ({ path, bytes: 0, mediaType: '', operation: 'edit' as const });
  const full = mergeSavedFiles(
    [],
    Array.from({ length: 64 }, (_, n) => record(`f${n}`)),
  );
  const { files, omitted } = mergeSavedFiles(full.files, [record('f0'), record('new')]);
  expect([full.omitted, omitted, files.length]).toEqual([0, 1, 64]);
  expect([files[0], files[62]]).toEqual([full.files[2], full.files[0]]);
});
