/*
 * Exercises both state modules on real files in the user's config folder. A test plants a file or
 * a lock, runs an update through `add`, and compares the parsed result with `stored`. Covered are
 * malformed input, updates that overlap, members of other programs, and the fate of the lock when
 * it is old, held or its update fails.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync } from 'node:fs';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { readDaemonState, writeDaemonState } from './daemon-state.ts';
import { readSyncState, type SyncedDocumentEntry, updateSyncState } from './sync-state.ts';

const entry = { document_id: 'd' } as SyncedDocumentEntry;
const add = (key: string) => updateSyncState(({ documents }) => Object.assign(documents, { [key]: entry }));
const stored = (name: string) => JSON.parse(readFileSync(userConfigPath(name), 'utf8'));

/**
 * The lock is a folder whose modification time tells its age. A negative age puts that time in the
 * future.
 */
function lockAged(ageMs: number): string {
  const lock = userConfigPath('state.json.lock');
  mkdirSync(lock, { recursive: true });
  const then = new Date(Date.now() - ageMs);
  utimesSync(lock, then, then);
  return lock;
}

test.each(['{', '[]', '{"documents":7}', '{"documents":{"a":null}}'])('%s reads as a fresh state', async (text) => {
  writeFiles(userConfigPath(), { 'state.json': text });
  // Changes the object from the first read only, so the second read also shows that no state is
  // shared between callers.
  (await readSyncState()).documents.a = entry;
  expect(await readSyncState()).toEqual({ documents: {} });
});

test('updates side by side lose neither each other nor what other programs wrote', async () => {
  const foreign = { plan_push_queue: { '/a.md': {} }, other: [1] };
  // The leftover has the very name that `writeStateFile` uses for its temporary file in this
  // process, and must not get in the way.
  writeFiles(userConfigPath(), { 'state.json': JSON.stringify(foreign), [`state.json.${process.pid}.tmp`]: 'left' });
  await Promise.all([add('a'), add('b')]);
  expect(stored('state.json')).toEqual({ ...foreign, documents: { a: entry, b: entry } });
});

test('what another program records while the disk keeps an update waiting is not lost', async () => {
  await add('a');
  // The foreign write lands during the flush, after the update has read the file. The check before
  // the commit then finds another version, and the change is applied again to a fresh read:
  // `theirs` and `b` remain, `a` does not.
  watchEffects(({ kind }) => {
    if (kind !== 'flush') return;
    // Called before the write so that the second attempt is not overtaken as well.
    watchEffects();
    writeFiles(userConfigPath(), { 'state.json': JSON.stringify({ documents: { theirs: entry } }) });
  });
  await add('b');
  expect(stored('state.json')).toEqual({ documents: { theirs: entry, b: entry } });
});

// A lock counts as dead beyond 2000 ms, so 3000 is broken at once. One that starts at -1500 is
// only about 500 ms old when the two seconds of waiting are over; the update then goes ahead
// unlocked and leaves it.
test.each([
  ['a dead lock is broken', 3000, false],
  ['a dead lock from when the clock was ahead is broken', -60_000, false],
  ["a live holder's lock is left, and the update goes ahead in the end", -1500, true],
])('%s', async (_, ageMs, stays) => {
  const lock = lockAged(ageMs);
  await add('a');
  expect([existsSync(lock), stored('state.json').documents]).toEqual([stays, { a: entry }]);
});

test('a failed update frees the lock', async () => {
  // A folder in the file's place makes the update fail without being overtaken, so the error is
  // passed on instead of retried.
  mkdirSync(userConfigPath('state.json'), { recursive: true });
  await expect(add('a')).rejects.toThrow();
  expect(existsSync(userConfigPath('state.json.lock'))).toBe(false);
});

test('the daemon state keeps its own members only, and only cursors that are times', async () => {
  const good = '2026-01-02T03:04:05.000Z';
  const state = { plan_cursors: { good, bad: 'soon' }, notified: { a: 1 }, installation_id: '', other: 1 };
  process.env.VEXTAL_DAEMON_STATE_FILE = userConfigPath('moved.json');
  writeFiles(userConfigPath(), { 'moved.json': JSON.stringify(state) });
  await writeDaemonState(await readDaemonState());
  // `soon` does not parse as a time, the empty id is left out, and `full_pulls`, which was
  // missing, is written as an empty map.
  expect(stored('moved.json')).toEqual({ plan_cursors: { good }, full_pulls: {}, notified: { a: 1 } });
});
