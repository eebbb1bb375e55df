/*
 * Checks that the journal parsers turn down a malformed record with the message meant for its
 * fault, and that the reader accepts a file only up to its size limit and not through a link. The
 * fixtures grow out of one another: a plain swap, then its pinned form, then the two Cursor
 * journals. Cases spread a small change over a record that is otherwise valid, so that the refusal
 * can come from nothing else.
 */
import { randomUUID } from 'node:crypto';
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { parseCursorSwapJournal, parsePlainSwapJournal } from './swap-journal.ts';
import { readSwapJournal } from './swap-journal-file.ts';

const id = randomUUID();
const pin = { device: 1, inode: 2 };
const manifest = { relativePath: '.cursor-plugin/plugin.json', size: 1, sha256: 'a'.repeat(64) };
const files = [manifest];
const swap = { stageName: `.vextal.stage-${id}`, targetVersion: '1.2.3', files };
const plain = { schemaVersion: 1, ...swap };
const pinned = { ...swap, transactionId: id, stageIdentity: pin, destinationIdentity: pin };
const install = { ...pinned, schemaVersion: 2, phase: 'publishing', manifestIdentity: null };
/**
 * These two go together, because the parser refuses a backup identity without backup files, and
 * the reverse.
 */
const backup = { backupIdentity: pin, backupFiles: files };
/**
 * A rollback keeps no backup under another name, so null is the one value that fits here.
 */
const decided = { ...pinned, ...backup, schemaVersion: 3, direction: 'rollback', retainedBackupName: null };

// 257 entries are one more than allowed. The count is checked before the entries, so that list is
// refused for its length and not for its repeated path.
test.each([
  [{ extra: 1 }, 'an invalid schema'],
  [{ schemaVersion: 4 }, 'an unsupported version'],
  [{ stageName: `.vextal.stage-${id}/../vextal` }, 'an invalid stage name'],
  [{ targetVersion: 'v1.2.3' }, 'an invalid target version'],
  [{ files: Array(257).fill(manifest) }, 'an invalid file list'],
  [{ files: [manifest, manifest] }, 'an unsafe file path'],
  [{ files: [{ ...manifest, relativePath: '../notes' }] }, 'an unsafe file path'],
  [{ files: [{ ...manifest, size: 0 }] }, 'an invalid file size'],
  [{ files: [{ ...manifest, sha256: 'A'.repeat(64) }] }, 'an invalid file digest'],
])('refuses a plain swap, case %#', (change, refusal) => {
  expect(() => parsePlainSwapJournal({ ...plain, ...change }, 'Antigravity')).toThrow(
    `Antigravity recovery journal has ${refusal}`,
  );
});

test('reads both of the forms for Cursor, a missing temporary as none', () => {
  expect(parseCursorSwapJournal(install)).toEqual({ ...install, publishTemp: null });
  expect(parseCursorSwapJournal(decided)).toEqual(decided);
});

test.each([
  [{ ...install, manifestIdentity: undefined }, 'an invalid transactional schema'],
  [{ ...install, files: [{ ...manifest, relativePath: 'a' }] }, 'no activation manifest'],
  [{ ...install, stageIdentity: null }, 'an invalid stage identity'],
  [{ ...install, publishTemp: { relativePath: 'unlisted', identity: null } }, 'invalid publication temp metadata'],
  [{ ...install, phase: 'staged' }, 'inconsistent transactional metadata'],
  [{ ...install, phase: 'activated' }, 'inconsistent transactional metadata'],
  [{ ...decided, transactionId: randomUUID() }, 'an invalid legacy-recovery schema'],
  [{ ...decided, backupFiles: [] }, 'an invalid backup file list'],
  [{ ...decided, backupIdentity: null }, 'inconsistent legacy-recovery metadata'],
  [{ ...decided, direction: 'discard-stage' }, 'inconsistent legacy-recovery metadata'],
  [{ ...decided, direction: 'commit', retainedBackupName: '../vextal' }, 'inconsistent legacy-recovery metadata'],
])('refuses a journal for Cursor, case %#', (journal, refusal) => {
  // The round trip drops members that are undefined, so the first case arrives without
  // `manifestIdentity`, as it would from a file.
  expect(() => parseCursorSwapJournal(JSON.parse(JSON.stringify(journal)))).toThrow(`has ${refusal}`);
});

test('reads a file of up to 128 KiB, and no link', async () => {
  const path = join(temporaryFolder(), 'journal');
  expect(await readSwapJournal(path)).toBeNull();
  // Trailing spaces are valid JSON, so the padding brings the file to exactly 128 * 1024 bytes
  // without changing the record.
  writeFileSync(path, JSON.stringify(plain).padEnd(131_072));
  expect(await readSwapJournal(path)).toEqual(plain);
  symlinkSync(path, `${path}-link`);
  await expect(readSwapJournal(`${path}-link`)).rejects.toThrow(`is unsafe: ${path}-link`);
  writeFileSync(path, JSON.stringify(plain).padEnd(131_073));
  await expect(readSwapJournal(path)).rejects.toThrow('is unsafe');
});
