/*
 * Exercises the backup, the restoring and the recovery of the Codex cache together, on real files
 * in temporary homes. Most tests build a home with some cached versions, let a callback play the
 * part of Codex and delete some of them, and then compare the whole cache and the presence of the
 * record with a freshly built home. Interrupted updates are made by taking the backup and then
 * dropping its entry from the set of active records, which is shared by the whole process and so
 * has to be cleaned up after each use.
 */
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { CRASH_TEST_TIMEOUT, crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { ascendingVersions } from '../../versions.ts';
import { CACHE, cacheVersion } from '../testing/codex-files.ts';
import { backupCodexPluginCache } from './backup.ts';
import { activeCodexCacheRecords } from './record.ts';
import { recoverCodexPluginCache } from './recovery.ts';
import { finishCodexCacheRecovery, restoreCodexPluginCache } from './restore.ts';

const RECORD = '.config/vextal/native-cache-backups/active-codex.json';

function homeWith(...versions: string[]): string {
  const home = temporaryFolder();
  for (const version of versions) cacheVersion(home, version);
  return home;
}

/** The cached files with their permissions, and whether an update is still on record. */
function picture(home: string) {
  const files = Object.entries(readFiles(join(home, CACHE))).map(([path, text]) => [
    path,
    `${statSync(join(home, CACHE, path)).mode.toString(8)} ${text}`,
  ]);
  return { files: Object.fromEntries(files), isOnRecord: existsSync(join(home, RECORD)) };
}

/** An update around a command of Codex, as the plan runs it. */
async function update(home: string, command: () => unknown): Promise<void> {
  // Every home given to this helper must have 1.0.0 in its cache. As that version is required, the
  // backup throws rather than giving nothing, which is why the result can be asserted.
  const recovery = (await backupCodexPluginCache(home, {}, '1.0.0'))!;
  try {
    await command();
    await restoreCodexPluginCache(recovery);
    await finishCodexCacheRecovery(recovery);
  } finally {
    // Also when the command or the restoring fails. The record then stays on disk, but no longer
    // counts as being worked on here.
    activeCodexCacheRecords.delete(recovery.journalPath);
  }
}

const wipeCache = (home: string) => rmSync(join(home, CACHE), { recursive: true });

/** A home whose update stopped just after Codex had emptied the cache. */
async function interruptedUpdate() {
  const home = homeWith('1.0.0');
  const recovery = (await backupCodexPluginCache(home, {}, '1.0.0'))!;
  // The record still bears the id of this living process. Without its entry in the set it counts
  // as abandoned, just as if the process had been killed.
  activeCodexCacheRecords.delete(recovery.journalPath);
  wipeCache(home);
  // Changes single fields and keeps the others, so that a test fails on the check it is about. The
  // rewrite also gives the record a fresh modification time.
  const editRecord = (changes: object) =>
    writeFileSync(
      join(home, RECORD),
      JSON.stringify({ ...JSON.parse(readFileSync(join(home, RECORD), 'utf8')), ...changes }),
    );
  return { home, backup: recovery.archiveRoot, editRecord };
}

test('versions that Codex removes come back with their bytes and modes, beside the new one', async () => {
  const home = homeWith('0.9.0', '1.0.0');
  await update(home, () => {
    wipeCache(home);
    cacheVersion(home, '1.1.0');
  });
  // Equal pictures also mean that the record is gone, since the freshly built home has none.
  expect(picture(home)).toEqual(picture(homeWith('0.9.0', '1.0.0', '1.1.0')));
});

test(
  'killed at any moment, even while Codex is deleting, the next inspection has the version whole',
  async () => {
    // A single outcome is allowed. Before the record is written the cache is still untouched; from
    // then on the recovery has to bring 1.0.0 back whole and clear the record.
    await crashAtEveryEffect({
      prepare: (home) => cacheVersion(home, '1.0.0'),
      work: (home) => update(home, () => removeTree(join(home, CACHE, '1.0.0'))),
      recover: (home) => recoverCodexPluginCache(home, {}),
      outcome: picture,
      allowed: [picture(homeWith('1.0.0'))],
      samplePairs: true,
    });
  },
  CRASH_TEST_TIMEOUT,
);

test('of the versions that Codex removed the newest eight are kept, and all that it did not remove', async () => {
  // Ten versions, 1.2.0 to 1.11.0. Sorted as text, 1.10.0 and 1.11.0 would count as older than
  // 1.2.0 and the wrong ones would be dropped.
  const removed = [2, 3, 4, 5, 6, 7, 8, 9, 10, 11].map((minor) => `1.${minor}.0`);
  const home = homeWith('1.0.0', ...removed);
  await update(home, () => {
    for (const version of removed) rmSync(join(home, CACHE, version), { recursive: true });
  });
  // All ten are restored first, then the oldest two, 1.2.0 and 1.3.0, are dropped to leave eight.
  // The folder of 1.0.0 was never removed, so it is not counted among them.
  expect(ascendingVersions(readdirSync(join(home, CACHE)))).toEqual(['1.0.0', ...removed.slice(2)]);
});

test('of versions that are too large together the newest are kept, and the installed one', async () => {
  const home = homeWith('0.7.0', '0.8.0', '0.9.0', '1.0.0', '1.1.0');
  for (const [version, megabytes] of [
    ['0.8.0', 50],
    ['0.9.0', 50],
    ['1.0.0', 50],
    ['1.1.0', 90],
  ] as const) {
    writeFileSync(join(home, CACHE, version, 'large'), '');
    // Extends the empty file to its full size without the test having to write the megabytes
    // itself.
    truncateSync(join(home, CACHE, version, 'large'), megabytes * 1024 * 1024);
  }
  await update(home, () => wipeCache(home));
  // The limit is 128 MiB. The installed 1.0.0 takes 50, so 1.1.0 with 90 does not fit; 0.9.0 takes
  // another 50, 0.8.0 does not fit into the remaining 28, and the small 0.7.0 does.
  expect(readdirSync(join(home, CACHE))).toEqual(['0.7.0', '0.9.0', '1.0.0']);
});

describe('the backup', () => {
  test('is not needed without a cache, unless a version is said to be installed', async () => {
    const home = temporaryFolder();
    expect(await backupCodexPluginCache(home, {}, null)).toBeUndefined();
    await expect(backupCodexPluginCache(home, {}, '1.0.0')).rejects.toThrow(
      'The installed Codex plugin cache is missing',
    );
    // Neither call may leave so much as an empty folder behind.
    expect(readdirSync(home)).toEqual([]);
  });

  // In turn: a plain file where a version's folder should be; 65 versions, one above the limit; a
  // manifest that does not fit its folder; and a cache that exists but lacks the installed
  // version.
  test.each<[string, (home: string) => unknown]>([
    ['unsafe version or too many versions', (home) => writeFiles(home, { [`${CACHE}/2.0.0`]: 'a file' })],
    [
      'unsafe version or too many versions',
      (home) => Array.from({ length: 64 }, (_, n) => cacheVersion(home, `2.0.${n}`)),
    ],
    ['not the exact installed Vextal version', (home) => writeFiles(home, { [`${CACHE}/1.0.0/package.json`]: '{}' })],
    [
      'The exact installed Codex plugin cache is missing',
      (home) => rmSync(join(home, CACHE, '1.0.0'), { recursive: true }),
    ],
  ])('is refused for "%s"', async (refusal, damage) => {
    const home = homeWith('1.0.0');
    damage(home);
    await expect(backupCodexPluginCache(home, {}, '1.0.0')).rejects.toThrow(refusal);
    // The refusal must come before the backups folder is made.
    expect(existsSync(join(home, '.config'))).toBe(false);
  });
});

describe('the recovery', () => {
  test('leaves an update alone that is still running, here or in another process', async () => {
    const { home, editRecord } = await interruptedUpdate();
    activeCodexCacheRecords.add(join(home, RECORD));
    // Returns without a failure and without restoring: the id is our own and the path is in the
    // set.
    await recoverCodexPluginCache(home, {}).finally(() => activeCodexCacheRecords.clear());
    // The parent process is alive and is not this one, and the record was written just now, so it
    // passes for another process at work.
    editRecord({ processId: process.ppid });
    await expect(recoverCodexPluginCache(home, {})).rejects.toThrow('Another Tarrowind process is updating');
    expect(existsSync(join(home, CACHE))).toBe(false);

    // `spawnSync` waits for the command to end, so this id belongs to a process that is already
    // gone.
    editRecord({ processId: spawnSync('true').pid });
    await recoverCodexPluginCache(home, {});
    expect(picture(home)).toEqual(picture(homeWith('1.0.0')));
  });

  test('is not held up by a stranger that got the recorded process id after a restart', async () => {
    const { home, editRecord } = await interruptedUpdate();
    editRecord({ processId: process.ppid });
    // One second after the epoch, and so before the last start of the machine. A process that is
    // alive now cannot have written the record then, whatever its id.
    utimesSync(join(home, RECORD), 1, 1);
    await recoverCodexPluginCache(home, {});
    expect(picture(home)).toEqual(picture(homeWith('1.0.0')));
  });

  test('works after the disks were renumbered', async () => {
    const { home, backup, editRecord } = await interruptedUpdate();
    const snapshot = readFileSync(join(backup, 'recovery.json'), 'utf8').replace(/"device":[^,}]+/g, '"device":4242');
    writeFiles(backup, { 'recovery.json': snapshot });
    // The record holds the digest of the snapshot. Without this the edited snapshot would be
    // refused before its device numbers were looked at.
    editRecord({ snapshotSha256: sha256Hex(snapshot) });
    await recoverCodexPluginCache(home, {});
    expect(picture(home)).toEqual(picture(homeWith('1.0.0')));
  });

  test.each<[string, (update: Awaited<ReturnType<typeof interruptedUpdate>>) => void]>([
    ['record is invalid', ({ editRecord }) => editRecord({ archive: '../elsewhere' })],
    ['reservation is invalid', ({ editRecord }) => editRecord({ reservations: { '..': { device: 1, inode: 1 } } })],
    ['snapshot changed', ({ backup }) => writeFiles(backup, { 'recovery.json': '{}' })],
    ['backup bytes changed', ({ backup }) => writeFiles(backup, { 'plugin/1.0.0/run.sh': 'echo 6.6.6' })],
    ['backup contains unexpected files', ({ backup }) => writeFiles(backup, { 'plugin/1.0.0/more': '' })],
    ['tree changed', ({ home }) => writeFiles(home, { [`${CACHE}/1.0.0/mine`]: 'not in the backup' })],
    ['tree changed', ({ home }) => writeFiles(home, { [`${CACHE}/1.0.0/run.sh`]: 'echo' })],
  ])('stops at "%s", and touches no cached file', async (refusal, damage) => {
    const interrupted = await interruptedUpdate();
    damage(interrupted);
    // Taken after the damage, so that only what the recovery does can make a difference.
    const before = readFiles(join(interrupted.home, '.codex'));
    await expect(recoverCodexPluginCache(interrupted.home, {})).rejects.toThrow(refusal);
    expect(readFiles(join(interrupted.home, '.codex'))).toEqual(before);
    // The record stays, so the next inspection meets the same problem instead of passing over it.
    expect(existsSync(join(interrupted.home, RECORD))).toBe(true);
  });
});
