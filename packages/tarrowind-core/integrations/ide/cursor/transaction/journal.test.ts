/*
 * Tests the outer journal's parser and its size check without touching the disk. One valid journal
 * is built from small constants, and each refusal case replaces one top-level field of it and
 * expects the exact fault. The other two tests read the older form back and forth and fill a
 * journal up to its size limit. Since the parser works out backup, holding and rollback paths by
 * itself, the fixtures get theirs from the same functions.
 */
import { describe, expect, it } from 'vitest';
import { type CursorOuterJournal, mutationPaths, parseCursorTransactionJournal, rollbackPathOf } from './journal.ts';
import { assertSettleable } from './journal-file.ts';

/**
 * The one id behind each derived path below. A fixture made with another id would be refused for
 * its paths before its intended fault was reached.
 */
const id = '7d3e9b14-2a6f-4c85-9f3a-1c7d2e405b2d';
const content = { size: 0, sha256: 'a'.repeat(64) };
const tree = [{ relativePath: 'package.json', ...content }];
const identity = { device: 1, inode: 2 };
/**
 * The index must equal the entry's place in `mutations`, because the holding path is made from it.
 * One case below uses index 1 in first place to be refused for exactly that.
 */
const fileAt = (source: string, index = 0) =>
  ({
    kind: 'file',
    role: 'global',
    ...mutationPaths(id, source, index),
    mode: 0o644,
    originalFile: content,
    originalTree: null,
    replacement: null,
  }) as const;
const file = fileAt('.cursor/mcp.json');

const journal: CursorOuterJournal = {
  schemaVersion: 2,
  id,
  phase: 'prepared',
  targetVersion: '1.0.0',
  legacyVsixIdentity: 'vextal.vextal-cursor@1.4.0',
  nativeDestinationRelativeHome: '.cursor/plugins/local/vextal',
  nativeBackupRelativeHome: rollbackPathOf(id),
  previousNativeFiles: null,
  installedNativeFiles: tree,
  mutations: [file],
  nativeRollbackQuarantine: null,
};

describe('the outer journal', () => {
  // Many cases keep a known set of keys so as to get past the schema check. `legacyVsixExpected:
  // true` makes a set that is allowed, and is then refused because the identity beside it is not
  // null.
  it.each([
    [{ extra: 1 }, 'an invalid schema'],
    [{ schemaVersion: 1 }, 'invalid metadata'],
    [{ legacyVsixExpected: true }, 'invalid metadata'],
    [{ legacyVsixIdentity: 'Vextal.vextal-cursor@1.4.0' }, 'invalid metadata'],
    [{ nativeDestinationRelativeHome: 'Documents' }, 'invalid metadata'],
    [{ nativeBackupRelativeHome: 'Documents' }, 'an unsafe native backup'],
    [{ previousNativeFiles: [] }, 'invalid previous native tree'],
    [{ installedNativeFiles: [...tree, ...tree] }, 'unsafe installed native tree'],
    [{ installedNativeFiles: [{ ...content, relativePath: '../x' }] }, 'unsafe installed native tree'],
    [{ installedNativeFiles: [{ ...tree[0], size: -1 }] }, 'an invalid file descriptor'],
    [{ nativeRollbackQuarantine: { identity } }, 'invalid native rollback metadata'],
    [{ nativeRollbackQuarantine: { identity, manifestIdentity: identity } }, 'inconsistent native rollback metadata'],
    [{ mutations: [fileAt('.ssh/id_ed25519')] }, 'an unsafe mutation'],
    [{ mutations: [fileAt('.cursor/commands/mine.md')] }, 'an unsafe mutation'],
    [{ mutations: [{ ...fileAt('.cursor/extensions/other-1.0.0'), role: 'extension' }] }, 'an unsafe mutation'],
    [{ mutations: [file, fileAt('.cursor/mcp.json', 1)] }, 'an unsafe mutation'],
    [{ mutations: [{ ...file, backupRelativeHome: 'Documents/x' }] }, 'an unsafe mutation backup'],
    [{ mutations: [fileAt('.cursor/mcp.json', 1)] }, 'an unsafe mutation holding path'],
    [{ mutations: [{ ...file, mode: 0o4755 }] }, 'inconsistent mutation metadata'],
  ])('is refused with %j', (changes, fault) => {
    // The `$` ties the fault to the end of the message, so 'an unsafe mutation' does not also pass
    // for 'an unsafe mutation backup'.
    expect(() => parseCursorTransactionJournal({ ...journal, ...changes })).toThrow(new RegExp(`has ${fault}$`));
  });

  it('reads the older form, and again what is written back of that', () => {
    const { legacyVsixIdentity: _, nativeRollbackQuarantine: __, ...common } = journal;
    // The older form has neither an identity nor a quarantine, so both keys are taken out before
    // the flag is added.
    const read = parseCursorTransactionJournal({ ...common, schemaVersion: 1, legacyVsixExpected: true });
    expect(read).toEqual({ ...journal, legacyVsixIdentity: null, legacyVsixExpected: true });
    // The result has version 2 together with the old flag, a mix that the parser must accept or a
    // recovered older journal could not be read a second time.
    expect(parseCursorTransactionJournal(JSON.parse(JSON.stringify(read)))).toEqual(read);
  });

  it('is not begun if it fits now but would not with a rollback recorded', () => {
    // 213 entries stay below the limit of 256 files, so size alone is tested. Each path starts
    // with its own number followed by `x`, which keeps them distinct after padding to 500
    // characters.
    const longFiles = Array.from({ length: 213 }, (_, n) => ({ ...content, relativePath: `${n}`.padEnd(500, 'x') }));
    const large = { ...journal, installedNativeFiles: longFiles };
    assertSettleable(large);
    // What is left of 131072 bytes after the JSON and its line end. The longer version adds `+`
    // and `room - 1` letters, exactly `room` characters, so the journal just fits until a
    // rollback's identities are added.
    const room = 128 * 1024 - JSON.stringify(large).length - 1;
    expect(() => assertSettleable({ ...large, targetVersion: `1.0.0+${'x'.repeat(room - 1)}` })).toThrow(
      'is too large',
    );
  });
});
