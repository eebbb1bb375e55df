/*
 * Runs takeover, backup and restore against real folders in a home directory, with only the
 * service replaced by a function. Most cases write a memory folder, run one operation, and compare
 * the whole folder with what should be there. Races are staged by hooking into the disk effects,
 * so that a write lands exactly before a chosen flush, mkdir, rename or link. The last two tests
 * kill the work at every such effect and demand that a second run ends in the one allowed state.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { type Effect, watchEffects } from '@tarrowind/shared/files/disk.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { type FolderContents, readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test, vi } from 'vitest';
import { restoreClaudeMemoryArchive } from './archive.ts';
import { createVerifiedBackup } from './backup.ts';
import { scanClaudeMemoryDirs } from './claude-folders.ts';
import { readNativeMemoryManaged } from './claude-switch.ts';
import type { Ingest } from './ingest.ts';
import { takeOverNativeMemoryDirs } from './takeover.ts';
import { claudeFiles, memoryFolder, writeMemory } from './testing/claude-home.ts';

const accept: Ingest = async () => ({ ok: true, summary: 'taken' });
/**
 * The pattern names what to leave out, so this gives the folder without its archive.
 */
const liveFiles = (dir: string) => readFiles(dir, /^\.archived/);

async function takeOver(ingest = accept) {
  // The folders are scanned anew at each call, so a second takeover in the same test gets only
  // what is still live.
  return takeOverNativeMemoryDirs({ dirs: (await scanClaudeMemoryDirs()).liveDirs, ingest, log: recordingLogger() });
}

/** Acts once, right before the effect of this kind on a file of this name. */
function before(kind: Effect['kind'], name: string, act: (path: string) => void): void {
  watchEffects((effect) => {
    if (effect.kind !== kind || basename(effect.path) !== name) return;
    // The hook is removed before act runs; otherwise a later effect of the same kind and name
    // would set it off again.
    watchEffects();
    act(effect.path);
  });
}

test('a backup holds plain copies and says what they are; a second in the same second gets its own folder', async () => {
  // Only Date is frozen, so real timers still run, and both backups below fall in the same second.
  vi.useFakeTimers({ now: new Date('2026-03-04T05:06:07.089Z'), toFake: ['Date'] });
  const dir = writeMemory('-work-shop');
  // The byte E9 alone is not valid UTF-8, so a copy made by way of decoded text would come out
  // changed. The four bytes and their hash in the manifest show that raw bytes were copied.
  const latin1 = Buffer.from('caf\xe9', 'latin1');
  writeFileSync(join(dir, 'old.md'), latin1);

  // gone.md does not exist. It is left out of the manifest and does not make the backup fail.
  const { backupDir, manifestPath } = await createVerifiedBackup(dir, ['old.md', 'gone.md']);
  // The key joins the project's name to the first 12 hex digits of the hash of the full memory
  // path. The folder in it is the time without milliseconds, its colons turned to hyphens.
  const key = `-work-shop-${sha256Hex(dir).slice(0, 12)}`;
  expect(backupDir).toBe(join(homedir(), '.config/vextal/backups/native-memory', key, '2026-03-04T05-06-07Z'));
  expect(readFileSync(join(backupDir, 'old.md'))).toEqual(latin1);
  expect(JSON.parse(readFileSync(manifestPath, 'utf8'))).toMatchObject({
    schema: 1,
    created_at: '2026-03-04T05:06:07.089Z',
    source_dir: dir,
    files: [{ name: 'old.md', bytes: 4, sha256: sha256Hex(latin1) }],
  });
  expect((await createVerifiedBackup(dir, [])).backupDir).toBe(`${backupDir}-2`);
  await expect(createVerifiedBackup(dir, ['../x.md'])).rejects.toThrow('non-basename entry: ../x.md');
});

test('a copy that differs from its source stops everything before a file has moved', async () => {
  const dir = writeMemory('a');
  const files = claudeFiles();
  // The extra byte lands in the copy after it is written and before it is flushed, so the copy no
  // longer matches its source.
  before('flush', 'topic.md', (copy) => appendFileSync(copy, '!'));
  expect(await takeOver()).toEqual({
    status: 'backup-failed',
    refusedDir: dir,
    reason: UNEXPLAINED,
    completed: [],
    disabled: false,
  });
  // This covers the whole .claude folder, so neither the memory files nor anything else in it,
  // settings included, may have changed.
  expect(claudeFiles()).toEqual(files);
});

test('scraps are archived without being sent; what is too long, or a pipe, stays; a link comes back as one', async () => {
  // The heading is longer than eight characters and the line under it has five, yet nothing is
  // sent, so a heading alone does not lift a folder over the threshold. The file tiny has no .md
  // ending and shows up in neither list of the receipt.
  const dir = writeMemory('a', {
    'MEMORY.md': '# A long heading\n- short\n',
    'huge.md': 'é'.repeat(100_001),
    tiny: 'x',
  });
  execFileSync('mkfifo', [join(dir, 'pipe.md')]);
  symlinkSync('tiny', join(dir, 'link.md'));
  const files = readFiles(dir);

  // An ingest that rejects would end the run as refused with nothing completed, so a receipt in
  // completed proves that it was not called.
  const { completed, disabled } = await takeOver(() => Promise.reject(new Error('nothing is to be sent')));
  expect(completed[0]?.receipt).toMatchObject({ moved: ['link.md', 'MEMORY.md'], skippedLive: ['huge.md', 'pipe.md'] });
  expect(disabled).toBe(true);
  await restoreClaudeMemoryArchive(dir);
  expect(readFiles(dir)).toEqual(files);
});

test('a short line is sent where a character is a syllable', async () => {
  // The line has five characters, as many as "short" in the test above, which was not sent. Here
  // they are enough.
  writeMemory('a', { 'MEMORY.md': '# Memory\n- 用中文回复\n' });
  const ingest = vi.fn(accept);
  await takeOver(ingest);
  expect(ingest).toHaveBeenCalledOnce();
});

test.each<[string, (write: () => void) => Ingest]>([
  ['while the service works', (write) => (folder) => Promise.resolve(write()).then(() => accept(folder))],
  [
    'after its backup',
    (write) => (folder) => Promise.resolve(before('mkdir', '.archived', write)).then(() => accept(folder)),
  ],
  [
    'as it is moved',
    (write) => (folder) => Promise.resolve(before('rename', 'topic.md', write)).then(() => accept(folder)),
  ],
])('a file that the agent writes %s stays live, and the next takeover sends it', async (_, ingestWith) => {
  const dir = writeMemory('a');
  // The folder is read before ingest is called, so the service gets the old text in all three
  // cases. In the first, the backup then copies the new text, the two hashes differ, and the file
  // is not archived. In the other two, service and backup agree, and the change has to be noticed
  // while archiving.
  await takeOver(ingestWith(() => appendFileSync(join(dir, 'topic.md'), 'Learned just now.')));
  // The index stays live along with the topic, so the next scan still finds the folder by it.
  expect(Object.keys(liveFiles(dir))).toEqual(['MEMORY.md', 'topic.md']);

  const ingest = vi.fn(accept);
  await takeOver(ingest);
  expect(ingest.mock.calls[0]?.[0].satellites[0]?.content).toContain('Learned just now.');
  expect(liveFiles(dir)).toEqual({});
});

test('a folder that cannot be archived stays live, and the others go on', async () => {
  const dir = writeMemory('a');
  // A plain file holds the name that the archive folder needs, so archiving fails after ingest and
  // backup have succeeded. The outcome then has a backupDir and a null receipt, which lets the
  // loop go on to b.
  writeFiles(dir, { '.archived': 'not a folder' });
  writeMemory('b');
  const { status, completed } = await takeOver();
  expect([status, completed[0]?.receipt, completed[1]?.receipt?.moved.length]).toEqual(['done', null, 2]);
  expect((await scanClaudeMemoryDirs()).liveDirs).toEqual([dir]);
});

test('a folder that two projects share through a link is taken over once', async () => {
  writeMemory('a');
  // The link is on the project folder, so the two memory paths differ as text and only their real
  // path is the same.
  symlinkSync(dirname(memoryFolder('a')), dirname(memoryFolder('b')));
  const ingest = vi.fn(accept);
  expect(await takeOver(ingest)).toMatchObject({ status: 'done', disabled: true });
  expect(ingest).toHaveBeenCalledOnce();
});

test('each name comes back from its newest archive, and never over a file that the agent has just written', async () => {
  // The suffixes must be compared as numbers: as text, "-10" would sort before "-2", and "older"
  // would come back.
  const dir = writeMemory('a', {
    '.archived/2026-01-01/first.md': 'first',
    '.archived/2026-01-01-2/topic.md': 'older',
    '.archived/2026-01-01-10/topic.md': 'newest',
    '.archived/2026-01-01-10/late.md': 'archived',
  });
  // The agent's file appears just before the link is made. Creating a link fails where the name is
  // taken, so the new text survives and the archived one stays where kept says.
  before('link', 'late.md', (path) => writeFileSync(path, 'just written'));
  const { kept, restored } = await restoreClaudeMemoryArchive(dir);
  expect(kept).toEqual([{ name: 'late.md', at: join(dir, '.archived/2026-01-01-10') }]);
  expect(restored.map(({ name }) => name)).toEqual(['topic.md', 'first.md']);
  expect(readFiles(dir)).toEqual({
    'late.md': 'just written',
    'first.md': 'first',
    'topic.md': 'newest',
    '.archived/2026-01-01-2/topic.md': 'older',
    '.archived/2026-01-01-10/late.md': 'archived',
  });
});

test.each<[string, (dir: string) => void, string[]]>([
  ['as the index', () => {}, []],
  ['beside one that the agent has begun since', (dir) => writeFiles(dir, { 'MEMORY.md': 'begun' }), ['begun']],
  [
    'beside one that the agent begins just then',
    () => before('link', 'MEMORY.md', (path) => writeFileSync(path, 'begun')),
    ['begun'],
  ],
])('the newest index comes back %s, and earlier ones beside that, each text once', async (_, begin, begun) => {
  // MEMORY-2.md is taken by a live file and MEMORY-3.md by one in an archive, so the first free
  // number is 4. The text "all of a year" is in two archives and must come back once.
  const dir = writeMemory('a', {
    'MEMORY-2.md': 'mine',
    '.archived/2026-01-01/MEMORY.md': 'all of a year',
    '.archived/2026-01-02/MEMORY.md': 'one morning',
    '.archived/2026-01-03/MEMORY.md': 'all of a year',
    '.archived/2026-01-03/MEMORY-3.md': 'of an earlier restore',
    '.archived/2026-01-04/MEMORY.md': 'one evening',
  });
  begin(dir);
  expect((await restoreClaudeMemoryArchive(dir)).kept).toEqual([]);
  // The first text is the index and the rest are numbered from 4. With nothing begun, "one
  // evening" is MEMORY.md and "all of a year" MEMORY-4.md; with "begun" there, "one evening"
  // becomes MEMORY-4.md and the others move up by one.
  const [index, ...others] = [...begun, 'one evening', 'all of a year', 'one morning'];
  expect(readFiles(dir)).toEqual({
    'MEMORY.md': index,
    'MEMORY-2.md': 'mine',
    'MEMORY-3.md': 'of an earlier restore',
    ...Object.fromEntries(others.map((text, at) => [`MEMORY-${at + 4}.md`, text])),
  });
});

test('what its owner has copied back leaves the archive, but not where only a link leads to it', async () => {
  const archived = '.archived/2026-01-01';
  const dir = writeMemory('a', {
    'MEMORY.md': 'index',
    'topic.md': 'topic',
    [`${archived}/MEMORY.md`]: 'index',
    [`${archived}/topic.md`]: 'topic',
    [`${archived}/linked.md`]: 'linked',
  });
  // Read through the link, the live text equals the archived one, but it is the same file:
  // removing it from the archive would leave the link pointing at nothing.
  symlinkSync(`${archived}/linked.md`, join(dir, 'linked.md'));
  const { kept } = await restoreClaudeMemoryArchive(dir);
  expect(kept).toEqual([{ name: 'linked.md', at: join(dir, archived) }]);
  expect(readFiles(dir)).toEqual({
    'MEMORY.md': 'index',
    'topic.md': 'topic',
    'linked.md': `-> ${archived}/linked.md`,
    [`${archived}/linked.md`]: 'linked',
  });
});

test('a takeover killed at any moment is finished by the next, with a backup of every archived file', async () => {
  const original = readFiles(writeMemory('a'));
  await crashAtEveryEffect({
    prepare: () => writeMemory('a'),
    work: () => takeOver(),
    async outcome(home) {
      // The pattern leaves out whatever does not start with .archived, so this is the reverse of
      // liveFiles.
      const archived = Object.values(readFiles(memoryFolder('a'), /^(?!\.archived)/));
      // Read before the second takeover, whose own backup would otherwise hide a file that the
      // killed run had archived without one.
      const copies = archived.length > 0 ? Object.values(readFiles(join(home, '.config'))) : [];
      // The folder has two files, so a switch already set with fewer than two archived means it
      // was turned off too soon.
      const wasOffEarly = (await readNativeMemoryManaged()).managed && archived.length < 2;
      await takeOver();
      const left = liveFiles(memoryFolder('a'));
      await restoreClaudeMemoryArchive(memoryFolder('a'));
      const backedUp = archived.every((text) => copies.includes(text));
      return { backedUp, wasOffEarly, left, restored: readFiles(memoryFolder('a')) };
    },
    allowed: [{ backedUp: true, wasOffEarly: false, left: {}, restored: original }],
  });
});

test.each<[string, FolderContents, FolderContents]>([
  ['', {}, { 'MEMORY.md': 'newest', 'MEMORY-3.md': 'earlier' }],
  [
    ', beside an index that the agent has begun since,',
    { 'MEMORY.md': 'begun' },
    { 'MEMORY.md': 'begun', 'MEMORY-3.md': 'newest', 'MEMORY-4.md': 'earlier' },
  ],
])('a restore%s killed at any moment is finished by the next', async (_, live, indexes) => {
  // MEMORY-2.md lies in the newest archive, so the earlier index must skip that number and start
  // at 3, even if the kill came before MEMORY-2.md was restored.
  const others = { 'topic.md': 'topic', 'MEMORY-2.md': 'of an earlier restore' };
  const restore = () => restoreClaudeMemoryArchive(memoryFolder('a'));
  await crashAtEveryEffect({
    prepare() {
      writeMemory('a', live);
      writeFiles(join(memoryFolder('a'), '.archived/2026-01-01'), { 'MEMORY.md': 'earlier' });
      writeFiles(join(memoryFolder('a'), '.archived/2026-01-02'), { 'MEMORY.md': 'newest', ...others });
    },
    work: restore,
    recover: restore,
    // The archive is read too, so a text left there as well as restored would not match the
    // allowed state.
    outcome: () => readFiles(memoryFolder('a')),
    allowed: [{ ...others, ...indexes }],
  });
});
