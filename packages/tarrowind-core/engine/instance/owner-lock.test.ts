/*
 * Drives the owner lock through its whole life: claiming, losing, releasing, and taking over from
 * the dead. The rivals mostly run inside this one process, as two calls on the same path, and
 * their interleaving is forced by watchEffects, which steps in at a chosen link or unlink. Lock
 * files planted by hand stand for other owners, with deadPid supplying an owner that has gone. The
 * last test stops the work at each effect in turn and lets a second start recover.
 */
import { readFileSync, statSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { acquireOwnerLock, claimOwnerLock } from './owner-lock.ts';
import { deadPid } from './testing/dead-pid.ts';
import { lockText } from './testing/lock-text.ts';

// The lock counts its pauses rather than reading a clock, so shorter ones change nothing but the tests' length.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // The lock pauses for 10 or 20 ms, which becomes one turn of the event loop here; longer waits
  // still use the global timer.
  setTimeout: (ms: number) => new Promise((resolve) => (ms > 20 ? setTimeout(resolve, ms) : setImmediate(resolve))),
}));

// A kill loses nothing that was written, and thousands of flushes would make the proof of that slow.
vi.mock('@tarrowind/shared/files/disk.ts', async (original) => ({ ...(await original()), flush: async () => {} }));

/**
 * A token must be 32 lowercase hex digits, or the record would count as invalid instead of dead.
 */
const deadLock = (digit: string) => lockText({ pid: deadPid(), token: digit.repeat(32) });

let folder: string;
let lock: string;
beforeEach(() => {
  folder = temporaryFolder();
  lock = join(folder, 'lock');
});

test('has one owner at a time, and leaves only its retired link behind', async () => {
  const lease = (await acquireOwnerLock(lock))!;
  expect(JSON.parse(readFileSync(lock, 'utf8'))).toMatchObject({
    schemaVersion: 1,
    pid: process.pid,
    token: lease.token,
  });
  expect(statSync(lock).mode & 0o777).toBe(0o600);
  // The same process is refused as well: its pid is alive and the token is among those it holds.
  expect(await acquireOwnerLock(lock)).toBeUndefined();
  await lease.assertOwned();

  await lease.release();
  // The claim file went once it was linked. The retired link stays by design.
  expect(Object.keys(readFiles(folder))).toEqual([`lock.retired-${lease.token}`]);
  await expect(lease.assertOwned()).rejects.toThrow('Tarrowind execution ownership changed');
  const next = (await acquireOwnerLock(lock))!;
  // Stops at the released flag of the first lease, so the next owner's lock is not touched.
  await lease.release();
  await next.assertOwned();
});

test('an owner whose lock was replaced knows it, and does not remove the other', async () => {
  const lease = (await acquireOwnerLock(lock))!;
  const other = lockText();
  unlinkSync(lock);
  writeFileSync(lock, other);
  await expect(lease.assertOwned()).rejects.toThrow('Tarrowind execution ownership changed');
  // The retired link is made from the replaced lock here, so both names are one file. What stops
  // the removal is that the record inside is not this lease's claim.
  await expect(lease.release()).rejects.toThrow('Tarrowind ownership lock is no longer owned by this process token');
  expect(readFileSync(lock, 'utf8')).toBe(other);
});

test('an owner knows its lock after the clock was set, and still takes no second one', async () => {
  const lease = (await acquireOwnerLock(lock))!;
  // With two hours of uptime, now moves three hours on, and the computer seems to have started an
  // hour after the lock was written. The held token outweighs that date.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + uptime() * 1000 + 3_600_000 });
  await lease.assertOwned();
  expect(await acquireOwnerLock(lock)).toBeUndefined();
  await lease.release();
});

// In the second case the pid is alive, so the date alone convicts the owner; the default for
// answers reports no sign of life.
test.each([
  ['is dead', () => ({ pid: deadPid() })],
  ['wrote it before the computer started', () => ({ pid: process.pid, createdAt: '2001-01-01T00:00:00.000Z' })],
])('takes over from an owner that %s', async (_, owner) => {
  const record = owner();
  writeFileSync(lock, lockText(record));
  // The dead owner's pid is part of the claim and not of the lease, hence claimOwnerLock.
  expect(await claimOwnerLock(lock)).toMatchObject({ kind: 'acquired', deadOwnerPid: record.pid });
});

// Such locks read as invalid, and are read 51 times, from 0 to 500 ms in steps of 10, before the
// refusal. The padding is mere spaces that JSON would accept, so it is the size that counts. A
// token becomes part of file names, where slashes would lead to another folder.
test.each<[string, () => void]>([
  ['is empty', () => writeFileSync(lock, '')],
  ['is over 4 KiB', () => writeFileSync(lock, lockText({ pid: deadPid() }).padEnd(4097))],
  ['holds a path for a token', () => writeFileSync(lock, lockText({ pid: deadPid(), token: '/../x' }))],
  ['names a process group', () => writeFileSync(lock, lockText({ pid: -1 }))],
  [
    'is a symbolic link',
    () => {
      // The target is a sound record of a dead owner, so the link itself is the reason to refuse.
      writeFiles(folder, { target: lockText({ pid: deadPid() }) });
      symlinkSync('target', lock);
    },
  ],
])('refuses, and leaves alone, a lock that %s', async (_, plant) => {
  plant();
  const before = readFiles(folder);
  await expect(claimOwnerLock(lock)).rejects.toThrow(`${lock} is incomplete or unsafe; refusing concurrent startup`);
  expect(readFiles(folder)).toEqual(before);
});

test('claims a lock that is given up between finding it taken and reading it', async () => {
  writeFileSync(lock, lockText());
  watchEffects(({ kind }) => {
    // The first unlink is that of the claim file, after linking it failed on the existing lock.
    // Removing the lock at that moment makes the following read find it missing, and the next
    // attempt succeeds.
    if (kind !== 'unlink') return;
    watchEffects();
    unlinkSync(lock);
  });
  expect(await acquireOwnerLock(lock)).toBeDefined();
});

// In the second case the turn to retire the lock is itself held by a dead process, so the start
// must first retire that turn, under a turn named after token b.
test.each([
  ['its owner', () => ({})],
  ['its owner and of one who was retiring it', () => ({ [`retiring-${'a'.repeat(32)}`]: deadLock('b') })],
])('after the death of %s, nobody takes a lock that a stalled start is about to remove', async (_, remains) => {
  writeFiles(folder, { lock: deadLock('a'), ...remains() });
  const stalled = Promise.withResolvers<void>();
  const goOn = Promise.withResolvers<void>();
  watchEffects(({ kind, path }) => {
    // Claim files and turns are unlinked on the way; the stall must hit the removal of the lock
    // itself, after its checks have passed.
    if (kind !== 'unlink' || path !== lock) return;
    watchEffects();
    stalled.resolve();
    return goOn.promise;
  });
  const slow = acquireOwnerLock(lock);
  await stalled.promise;
  // The stalled start still holds the turn, so the rival waits in vain in all four attempts. Were
  // it to claim the lock, the removal about to resume would delete a live claim.
  await expect(acquireOwnerLock(lock)).rejects.toThrow('ownership changed repeatedly during startup; try again');
  goOn.resolve();
  await (await slow)!.assertOwned();
});

test('a start that finds the dead lock retired by another still knows that its owner is dead', async () => {
  const pid = deadPid();
  writeFileSync(lock, lockText({ pid }));
  // The lock vanishes while it is being retired, so retire gives false. The pid was noted before
  // that, and the next attempt's claim still reports it.
  watchEffects(({ path }) => {
    if (!path.includes('.retired-')) return;
    watchEffects();
    unlinkSync(lock);
  });
  expect(await claimOwnerLock(lock)).toMatchObject({ kind: 'acquired', deadOwnerPid: pid });
});

test('wherever a takeover and release are killed, the next start gets the lock', async () => {
  // All steps run in this process; to each of them the earlier ones must look dead.
  vi.spyOn(process, 'kill').mockImplementation(() => {
    throw Object.assign(new Error('no such process'), { code: 'ESRCH' });
  });
  const takeAndRelease = async (folder: string) => (await acquireOwnerLock(join(folder, 'lock')))!.release();
  await crashAtEveryEffect({
    prepare: (folder) => writeFiles(folder, { lock: lockText() }),
    work: takeAndRelease,
    recover: takeAndRelease,
    // A kill may leave claims, retired links and turns behind, so they are left out of the
    // comparison; the lock itself must be gone.
    outcome: (folder) => readFiles(folder, /\.(claim|retired)-|retiring-/),
    allowed: [{}],
  });
});
