/*
 * Exercises the preference store against real files, with a mutable session object playing the
 * signed-in identity. The tests switch that identity between or during calls, then check both the
 * answers and what is left in the folder.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { WorkspacePreferenceStore } from './workspace-preferences.ts';

const CHANGED = 'Signed-in identity changed. Choose the project again.';
const ADAS_FILE = `${sha256Hex('ada')}.json`;

function setUp() {
  const folder = join(homedir(), 'preferences');
  const session = { identity: 'ada' };
  return { folder, session, store: new WorkspacePreferenceStore(folder, async () => session.identity) };
}

test('keeps a folder for each identity, in the order of the calls', async () => {
  const { folder, session, store } = setUp();
  // All four calls are made before any is awaited. The first read gives null because it runs ahead
  // of both writes, and the last gives '/b' because it runs after them.
  const answers = await Promise.all([store.read(), store.write('/a'), store.write('/b', 'ada'), store.read()]);
  expect(answers).toEqual([null, undefined, undefined, '/b']);
  expect(readFiles(folder)).toEqual({ [ADAS_FILE]: '{"version":1,"cwd":"/b"}' });
  session.identity = 'bob';
  expect(await store.read()).toBeNull();
});

// The padding is trailing spaces, which leave the JSON valid, so the first two rows differ only in
// size: 32,768 bytes is accepted and one more is not.
test.each([
  ['/a', '{"version":1,"cwd":"/a"}'.padEnd(32_768)],
  [null, '{"version":1,"cwd":"/a"}'.padEnd(32_769)],
  [null, '{"version":2,"cwd":"/a"}'],
  [null, '{"version":1,"cwd":"a"}'],
  [null, 'null'],
  [null, '{'],
])('reads %s from file %#', async (expected, text) => {
  const { folder, store } = setUp();
  writeFiles(folder, { [ADAS_FILE]: text });
  expect(await store.read()).toBe(expected);
});

test('refuses a folder that is no plain absolute path', async () => {
  for (const cwd of ['', 'a', '/a\nb', '/a\u009f', '/'.padEnd(4097, 'a')]) {
    await expect(setUp().store.write(cwd)).rejects.toThrow('Choose a valid absolute project folder.');
  }
});

test('writes nothing when the identity changes before, at or during the call', async () => {
  const { folder, session, store } = setUp();
  await expect(store.write('/a', 'bob')).rejects.toThrow(CHANGED);

  // Both calls take 'ada' as their identity before the next line runs, but confirm it only
  // afterwards, when 'bob' is signed in.
  const queued = Promise.allSettled([store.read(), store.write('/a')]);
  session.identity = 'bob';
  expect(await queued).toMatchObject([{ reason: { message: CHANGED } }, { reason: { message: CHANGED } }]);

  // The switch happens once writing has begun, after the first confirmation has passed, so only
  // the check before the commit can catch it.
  watchEffects(({ kind }) => {
    if (kind === 'write') session.identity = 'eve';
  });
  await expect(store.write('/a')).rejects.toThrow(CHANGED);
  expect(readFiles(folder)).toEqual({});
});

test('a missing sign-in fails its own operation only, even while that waits its turn', async () => {
  const { session, store } = setUp();
  const first = store.write('/a');
  // A blank identity counts as signed out. The read takes it at the moment of the call, so
  // restoring 'ada' below does not rescue it, while the earlier write still succeeds.
  session.identity = ' ';
  const signedOut = store.read();
  session.identity = 'ada';
  await first;
  await expect(signedOut).rejects.toThrow('Sign in before choosing a project.');
  expect(await store.read()).toBe('/a');
});
