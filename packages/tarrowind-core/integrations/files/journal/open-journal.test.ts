/*
 * Runs `OpenJournal` on real files in temporary homes, to show what a killed, failed or refused
 * write leaves on disk. Kills go through the crash harness with `read` as the recovery step, since
 * reading settles leftovers before it parses the journal. Failures are injected by counting disk
 * effects, and leftovers are planted by hand under the names that recovery looks for. One
 * transaction id and one record shape serve throughout, so that expected texts can be compared
 * with files exactly.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, renameSync, statSync, unlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { z } from 'zod';
import { readDirectoryIdentity, readEntryIdentity } from '../entry-identity.ts';
import { resolveHomeDirectory } from '../home-paths.ts';
import { OpenJournal } from './open-journal.ts';
import { jsonLine, StoredIdentity } from './stored-records.ts';

const id = randomUUID();
const { parse } = z.strictObject({ id: z.string(), phase: z.string(), pins: z.array(StoredIdentity).optional() });
/**
 * Key order matters, as files are compared as text: `id`, `phase`, then `more`. An `id` in `more`
 * replaces the value but keeps its first place.
 */
const line = (phase: string, more = {}) => jsonLine({ id, phase, ...more });

async function create(home: string, phase = 'old') {
  const folder = await resolveHomeDirectory(home, ['in'], true, 'Test');
  const parentIdentity = await readDirectoryIdentity(folder, 'Test');
  return OpenJournal.create({ path: join(folder, '.j'), label: 'Test journal', parentIdentity }, parse, { id, phase });
}

const read = (home: string) => OpenJournal.read(home, 'in/.j', parse, 'Test journal');

describe('killed at any moment', () => {
  test('a new journal is there whole or not at all', async () => {
    // A half-written staging file is discarded, which gives `{}`. Once its text is whole, recovery
    // publishes it even if the kill came before the link.
    const allowed = [{ 'in/.j': line('old') }, {}];
    expect(await crashAtEveryEffect({ work: create, recover: read, allowed })).toEqual(allowed);
  });

  // The old text survives while only a staging file exists and the journal still parses. From the
  // write-ahead name on, the new text wins.
  test('a rewritten journal has its old or its new text, and its inode', async () => {
    const inodeIn = (home: string) => statSync(join(home, 'in/.j'), { bigint: true }).ino;
    let inode = 0n;
    const allowed = [{ 'in/.j': line('new') }, { 'in/.j': line('old') }];
    const outcomes = await crashAtEveryEffect({
      async prepare(home) {
        await create(home);
        inode = inodeIn(home);
      },
      work: async (home) => (await read(home))!.update({ phase: 'new' }),
      recover: read,
      // A changed inode gives `false`, which equals neither allowed folder.
      outcome: (home) => inodeIn(home) === inode && readFiles(home),
      allowed,
    });
    expect(outcomes).toEqual(allowed);
  });
});

test('whichever effect of an update fails, the last text can be restored and the work goes on', async () => {
  // Fails effect 0, then 1, and so on, until an update meets no failure; that last pass expects
  // `new`. Only one effect fails per pass, so the cleanup after it can still run.
  for (let failing = 0, hasFailed = true; hasFailed; failing++) {
    const home = temporaryFolder();
    const journal = await create(home);
    let effects = 0;
    watchEffects(() => (effects++ === failing ? Promise.reject(new Error('EIO')) : undefined));
    hasFailed = await journal.update({ phase: 'new' }).then(
      () => false,
      () => true,
    );
    watchEffects();
    await journal.restore();
    // A failure after publication may leave `new` on disk, yet `record` moves on only when the
    // whole write succeeds, so `restore` writes `old` back.
    expect(readFiles(home)).toEqual({ 'in/.j': line(hasFailed ? 'old' : 'new') });
    await journal.remove();
  }
});

test('a journal that somebody edited, swapped or made first is left alone', async () => {
  const home = temporaryFolder();
  const journal = await create(home);
  const { path } = journal.place;
  await expect(create(home)).rejects.toThrow('A test journal appeared before the transaction began');
  // Writing in place keeps the inode, so only the comparison of texts can notice this edit.
  writeFileSync(path, line('theirs'));
  await expect(journal.update({ phase: 'new' })).rejects.toThrow('Test journal contents changed');
  // Here the text is the expected one and the inode is not: both files exist at once before the
  // rename.
  writeFileSync(`${path}2`, line('old'));
  renameSync(`${path}2`, path);
  await expect(journal.remove()).rejects.toThrow('Test journal identity changed');
});

test('a journal may be as long as a reader takes, and no longer', async () => {
  // `line('')` is 57 bytes, so `longest` has 131072 - 57 = 131015 characters of one byte each. One
  // more `x` passes the limit.
  const longest = 'x'.repeat(128 * 1024 - line('').length);
  const home = temporaryFolder();
  await expect(create(home, `${longest}x`)).rejects.toThrow('Test journal is too large');
  expect(readFiles(home)).toEqual({});
  await create(home, longest);
  expect((await read(home))?.record.phase).toBe(longest);
});

describe('what lies beside a journal', () => {
  /** @param onDevice if the disk had another number when they were written */
  async function journalWith(siblings: (rewrite: string) => Record<string, string>, onDevice?: number) {
    const home = temporaryFolder();
    const { device, inode } = await readEntryIdentity((await create(home)).place.path, 'file', 'Test');
    // The name carries the journal's real inode; only the device can be made to differ.
    writeFiles(join(home, 'in'), siblings(`.j.vextal-rewrite-${id}-${onDevice ?? device}-${inode}`));
    return home;
  }
  // Each call draws a new UUID, so two calls for one name give two files.
  const staging = (name: string) => `.${name}.${randomUUID()}.staging`;

  // Broken JSON is refused under a write-ahead name, but would be discarded as a mere staging
  // file. `{}` with its newline counts as whole, so there the parser refuses it. A `create` name
  // has no target, so a journal already present must share the write-ahead file's inode.
  test.each<[string, (rewrite: string) => Record<string, string>]>([
    ['ambiguous write-ahead recovery files', (name) => ({ [name]: line('a'), [`.j.vextal-create-${id}`]: line('b') })],
    ['ambiguous write-ahead staging files', (name) => ({ [staging(name)]: '', [staging(name)]: '' })],
    ['recovery name is invalid', () => ({ [`.j.vextal-create-${id.toUpperCase()}`]: line('new') })],
    ['recovery name is invalid', (name) => ({ [name.replace(/\d+$/, String(2n ** 64n))]: line('new') })],
    ['recovery has a different transaction identity', (name) => ({ [name]: line('new', { id: randomUUID() }) })],
    ['recovery is invalid', (name) => ({ [name]: '{"id":' })],
    ['staging is invalid', (name) => ({ [staging(name)]: '{}\n' })],
    [
      'different valid transaction',
      (name) => ({ [staging(name)]: line('new'), '.j': line('x', { id: randomUUID() }) }),
    ],
    ['identity changed', (name) => ({ [name.replace(/\d+$/, '5')]: line('new') })],
    ['identity changed', () => ({ [`.j.vextal-create-${id}`]: line('new') })],
  ])('is refused for "%s", and nothing is changed', async (refusal, siblings) => {
    const home = await journalWith(siblings);
    const before = readFiles(home);
    await expect(read(home)).rejects.toThrow(refusal);
    expect(readFiles(home)).toEqual(before);
  });

  // A journal that does not parse may have been torn by the rewrite, so the staging file is
  // published instead of removed.
  test('a whole staging file replaces a journal that is damaged', async () => {
    const home = await journalWith((name) => ({ [staging(name)]: line('new'), '.j': '{"id"' }));
    await read(home);
    expect(readFiles(home)).toEqual({ 'in/.j': line('new') });
  });

  // The write-ahead file is linked as the journal and brings its own inode. A rerun must recognise
  // that inode, as it no longer matches the target in the name.
  test('a lost journal is made again from its write-ahead file, through any kill', async () => {
    await crashAtEveryEffect({
      async prepare(home) {
        const { path } = (await create(home)).place;
        const { device, inode } = await readEntryIdentity(path, 'file', 'Test');
        writeFileSync(`${path}.vextal-rewrite-${id}-${device}-${inode}`, line('new'));
        unlinkSync(path);
      },
      work: read,
      recover: read,
      allowed: [{ 'in/.j': line('new') }],
    });
  });

  test('identities that all lay on one device are found after the disks were renumbered', async () => {
    const pins = (...devices: number[]) => ({ pins: devices.map((device) => ({ device, inode: 5 })) });
    // The name and both pins say 4242, a single device, so all are read as lying on the folder's
    // device. The file keeps 4242; only the record in memory is changed.
    const home = await journalWith((name) => ({ [name]: line('new', pins(4242, 4242)) }), 4242);
    const journal = (await read(home))!;
    const { device } = journal.place.parentIdentity;
    expect(journal.record).toMatchObject({ phase: 'new', ...pins(device, device) });
    await journal.remove();
    expect(readdirSync(join(home, 'in'))).toEqual([]);

    // With 4242 and 4243 recorded nothing is translated, so the target in the name does not match
    // the journal.
    const onTwoDisks = await journalWith((name) => ({ [name]: line('new', pins(4242, 4243)) }), 4242);
    await expect(read(onTwoDisks)).rejects.toThrow('identity changed');
  });
});
