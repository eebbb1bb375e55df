/*
 * Tests the sealed key-value store on real temporary folders with a vault held in memory, and the
 * operation journal that sits on top of it. Each test has its own root and vault, and a restart is
 * played by a second store over the same root and secrets. Damage and age are applied straight to
 * the files, so the path helper has to repeat the store's own naming scheme and must change along
 * with it.
 */
import { copyFile, readdir, readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { memoryVault } from '../testing/memory-vault.ts';
import { AgentStore } from './agent-store.ts';
import { OperationJournal } from './operation-journal.ts';

const SCOPE = 'account:subject';

function openStore() {
  const [root, vault] = [temporaryFolder(), memoryVault()];
  const store = new AgentStore(root, vault, SCOPE);
  return {
    root,
    vault,
    store,
    // The folder is named by the hash of the scope and the file by the hash of scope and key
    // together, so 'task' lies under the hash of 'account:subject:task'.
    fileOf: (key: string) => join(root, sha256Hex(SCOPE), `${sha256Hex(`${SCOPE}:${key}`)}.json`),
  };
}

test('a value comes back after a restart, and lies on disk sealed and for its owner only', async () => {
  const { root, vault, store, fileOf } = openStore();
  expect(await store.read('task')).toBeNull();
  await store.write('task', { text: 'walrus über alles', gone: undefined });
  // The strict comparison also fails on a key that is present but undefined, so it shows that
  // 'gone' was dropped.
  expect(await new AgentStore(root, memoryVault(vault.secrets), SCOPE).read('task')).toStrictEqual({
    text: 'walrus über alles',
  });

  const envelope = JSON.parse(await readFile(fileOf('task'), 'utf8'));
  expect(Object.keys(envelope)).toEqual(['version', 'iv', 'tag', 'data']);
  expect(Buffer.from(envelope.data, 'base64').includes('walrus')).toBe(false);
  // The mask strips the file type bits and leaves the permissions: read and write for the owner on
  // the file, full access for the owner on the folder.
  expect([(await stat(fileOf('task'))).mode & 0o777, (await stat(store.directory)).mode & 0o777]).toEqual([
    0o600, 0o700,
  ]);
});

/**
 * Turns a change to the envelope's fields into a damage step that rewrites the file and keeps the
 * other fields.
 */
const changed = (change: (envelope: Record<string, string>) => object) => async (path: string) => {
  const envelope = JSON.parse(await readFile(path, 'utf8'));
  await writeFile(path, JSON.stringify({ ...envelope, ...change(envelope) }));
};

// Each case breaks one thing and leaves the rest valid. The first data character is swapped so
// that it surely differs, and the tag keeps only its first four bytes. The padding is spaces,
// which JSON allows, so only the size of 16,000,001 can be at fault. The copied file is genuine
// but belongs to key b, and the link leads to a's own unchanged content.
test.each<[string, (path: string, other: string) => Promise<unknown>]>([
  ['changed data', changed(({ data = '' }) => ({ data: (data[0] === 'A' ? 'B' : 'A') + data.slice(1) }))],
  ['a shortened tag', changed(({ tag = '' }) => ({ tag: Buffer.from(tag, 'base64').toString('base64', 0, 4) }))],
  ['another version', changed(() => ({ version: 2 }))],
  ['a byte too many', async (path) => writeFile(path, (await readFile(path, 'utf8')).padEnd(16_000_001))],
  ['another key’s file', (path, other) => copyFile(other, path)],
  [
    'a link to itself elsewhere',
    async (path, other) => [await copyFile(path, other), await rm(path), await symlink(other, path)],
  ],
])('%s is not authentic', async (_, damage) => {
  const { store, fileOf } = openStore();
  await Promise.all([store.write('a', 'one'), store.write('b', 'two')]);
  await damage(fileOf('a'), fileOf('b'));
  await expect(store.read('a')).rejects.toMatchObject({
    message: 'Agent storage could not be authenticated',
    code: 'TARROWIND_PROTECTED_STORAGE_UNREADABLE',
  });
});

test('a write that is called off, or too large to read back, leaves the old value and nothing else', async () => {
  const { store } = openStore();
  await store.write('a', 'old');
  // The third argument can still call the write off; its rejection reaches the caller unchanged.
  await expect(store.write('a', 'new', () => Promise.reject(new Error('signed out')))).rejects.toThrow('signed out');
  // In base64, 12,000,000 bytes become 16,000,000 characters, and the envelope's other fields push
  // the file past the size that reading refuses above.
  await expect(store.write('a', 'x'.repeat(12_000_000))).rejects.toThrow('too large');
  expect([await store.read('a'), (await readdir(store.directory)).length]).toEqual(['old', 1]);
});

test('two stores of one scope draw one key, and a keyring that was locked is asked again', async () => {
  const { root, vault, store } = openStore();
  // Only the first request to the vault fails. A store that remembered the failure would also
  // reject the next write.
  vi.spyOn(vault, 'get').mockRejectedValueOnce(new Error('locked'));
  await expect(store.write('a', 1)).rejects.toThrow('locked');
  // Both stores find a vault without a key at the same time. If each kept a key of its own, the
  // restarted store could not read one of the two values.
  await Promise.all([store.write('a', 1), new AgentStore(root, vault, SCOPE).write('b', 2)]);
  const restarted = new AgentStore(root, memoryVault(vault.secrets), SCOPE);
  expect([await restarted.read('a'), await restarted.read('b')]).toEqual([1, 2]);
});

test('pruning keeps the newest values and leaves other files alone', async () => {
  const { store, fileOf } = openStore();
  // The index serves as both the value and the age in hours, so the files are 0, 1 and 2 hours
  // old.
  for (const [age, key] of ['new', 'older', 'oldest'].entries()) {
    await store.write(key, age);
    await utimes(fileOf(key), new Date(), new Date(Date.now() - age * 3_600_000));
  }
  // Shares the beginning of a value's file name but is not one, so it must neither count as an
  // entry nor be removed.
  await writeFile(`${fileOf('new')}.0123456789abcdef`, '');
  await expect(store.prune({ maxEntries: 0, maxAgeMs: 0 })).rejects.toThrow('Invalid retention policy');
  // The limit is one and a half hours, so only the file aged two hours goes. The next call has an
  // age limit too long to matter and removes the older of the two left.
  expect(await store.prune({ maxEntries: 9, maxAgeMs: 5_400_000 })).toBe(1);
  expect(await store.prune({ maxEntries: 1, maxAgeMs: 1e12 })).toBe(1);
  expect([await store.read('new'), (await readdir(store.directory)).length]).toEqual([0, 2]);
});

test('an operation is new once, then pending, then completed with one result', async () => {
  const journal = new OperationJournal(openStore().store, 'run');
  const operation = { id: 'run:tool:1:1', kind: 'tool', digest: 'a' };
  const conflict = 'Agent operation conflict';
  await expect(journal.complete(operation, 1)).rejects.toThrow(conflict);
  // Of two simultaneous calls exactly one may see 'new'; otherwise both callers would carry out
  // the operation.
  expect(await Promise.all([journal.prepare(operation), journal.prepare(operation)])).toEqual([
    { state: 'new' },
    { state: 'pending' },
  ]);
  // Until the user allows it, nothing was begun.
  for (const [isAllowed, state] of [
    [false, 'new'],
    [true, 'pending'],
  ] as const) {
    // A refusal puts the operation back, so the next prepare begins it afresh. After an approval
    // it stays begun, and prepare says 'pending'.
    expect(await journal.awaitApproval(operation.id, async () => isAllowed)).toBe(isAllowed);
    expect(await journal.prepare(operation)).toEqual({ state });
  }
  await expect(journal.prepare({ ...operation, digest: 'b' })).rejects.toThrow(conflict);
  // Completing again with an equal result is accepted, so a repeated report does no harm; a
  // different result is a conflict and leaves the first in place.
  await Promise.all([journal.complete(operation, { n: 1 }), journal.complete(operation, { n: 1 })]);
  await expect(journal.complete(operation, { n: 2 })).rejects.toThrow(conflict);
  expect(await journal.prepare(operation)).toEqual({ state: 'completed', result: { n: 1 } });
});
