/*
 * Runs Cursor's plugin recovery over folders laid out as a version 1 swap could have left them.
 * Trees are plain maps from path to text, flattened and written under the local plugins folder,
 * then read back whole after recovery. That makes a leftover journal, stage or backup show up as a
 * difference. One table goes through the crash harness, another expects refusals that leave the
 * files as they were, and the last test has a backup and no journal.
 */
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CRASH_TEST_TIMEOUT, crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { type FolderContents, readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { smallCursorPlugin } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, test } from 'vitest';
import { describeBytes } from '../../../files/file-contents.ts';
import { recoverCursorManagedInstall } from './recover-install.ts';

const [OLD, NEW] = [smallCursorPlugin('0.9.0'), smallCursorPlugin('1.0.0')];
/**
 * Lacks one file that the journal lists, because `JOURNAL` is built from all of `NEW`. A tree of
 * `PARTIAL` therefore never counts as a whole copy.
 */
const { 'dist/mcp-server.js': _, ...PARTIAL } = NEW;
const id = randomUUID();
const STAGE = `.vextal.stage-${id}`;
const BACKUP = '.vextal.tarrowind-backup';
const RETAINED = `.vextal.tarrowind-legacy-backup-${id}`;

/**
 * Describes only the files of the new version. Nothing in it tells what the backup held.
 */
const JOURNAL = {
  '.vextal.tarrowind-swap.json': JSON.stringify({
    schemaVersion: 1,
    stageName: STAGE,
    targetVersion: '1.0.0',
    files: Object.entries(NEW).map(([relativePath, text]) => ({ relativePath, ...describeBytes(Buffer.from(text)) })),
  }),
};

type Trees = Record<string, FolderContents>;

const rootOf = (home: string) => join(home, '.cursor/plugins/local');
const recover = (home: string) => recoverCursorManagedInstall(home, false);

function flattened(trees: Trees): FolderContents {
  return Object.fromEntries(
    Object.entries(trees).flatMap(([name, files]) =>
      Object.entries(files).map(([path, text]) => [join(name, path), text]),
    ),
  );
}

// The new version stays only where `vextal` is whole. While copying, for instance, `vextal` is
// `PARTIAL`, so `OLD` returns from the backup and the stage goes. No settled tree includes the
// journal, so it has to be gone too.
test.each<[string, Trees, Trees]>([
  ['after the swap', { [BACKUP]: OLD, vextal: NEW }, { [RETAINED]: OLD, vextal: NEW }],
  ['while copying', { [BACKUP]: OLD, vextal: PARTIAL, [STAGE]: NEW }, { vextal: OLD }],
  ['between the renames', { [BACKUP]: OLD, [STAGE]: NEW }, { vextal: OLD }],
  ['after a first install', { vextal: NEW }, { vextal: NEW }],
  ['before the swap', { vextal: OLD, [STAGE]: NEW }, { vextal: OLD }],
  ['before a first install', { [STAGE]: NEW }, {}],
  ['with a stage that is not whole', { [BACKUP]: OLD, [STAGE]: PARTIAL }, { vextal: OLD, [STAGE]: PARTIAL }],
])(
  'settles an earlier version’s swap that stopped %s, through any kills',
  { timeout: CRASH_TEST_TIMEOUT },
  async (_, found, settled) => {
    await crashAtEveryEffect({
      prepare: (home) => writeFiles(rootOf(home), { ...JOURNAL, ...flattened(found) }),
      work: recover,
      recover,
      outcome: (home) => readFiles(rootOf(home)),
      allowed: [flattened(settled)],
      samplePairs: true,
    });
  },
);

// The first two cases have a journal. The last two have none, so they reach the lone backup path.
test.each<[string, FolderContents]>([
  ['cannot prove it created', { ...JOURNAL, ...flattened({ [BACKUP]: OLD, vextal: { ...NEW, notes: 'mine' } }) }],
  ['neither a verified destination nor staging tree', { ...JOURNAL, ...flattened({ vextal: PARTIAL }) }],
  ['does not contain valid native Cursor plugin metadata', flattened({ [BACKUP]: { notes: 'mine' } })],
  ['backup needs attention', flattened({ [BACKUP]: OLD, vextal: NEW })],
])('changes nothing where it must say: %s', async (refusal, files) => {
  writeFiles(rootOf(homedir()), files);
  await expect(recover(homedir())).rejects.toThrow(refusal);
  expect(readFiles(rootOf(homedir()))).toEqual(files);
});

test('puts back a backup that stands alone', async () => {
  writeFiles(rootOf(homedir()), flattened({ [BACKUP]: OLD }));
  await recover(homedir());
  expect(readFiles(rootOf(homedir()))).toEqual(flattened({ vextal: OLD }));
});
