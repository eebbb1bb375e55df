/*
 * Tries crashAtEveryEffect on transactions whose verdict is known beforehand. The base is a sound
 * one that renames a file aside, writes the new one and unlinks the backup; a table of flaws then
 * overrides parts of it, and each must be refused with a fitting message. Work and recovery change
 * files through disk.ts, where effects are counted, while layouts and checks use node:fs directly.
 * The text in REPLACE must keep the effects of replaceWithBackup.work in the same order, because
 * real and pretended deaths are compared by effect number.
 */
import { chmodSync, existsSync, linkSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { close, createExclusive, rename, setMode, unlink, write } from '../files/disk.ts';
import { removeFile } from '../files/removing/remove-file.ts';
import { crashAtEveryEffect, type Transaction } from './crash-harness.ts';
import { writeFiles } from './folder-contents.ts';
import { pictureOf } from './folder-picture.ts';
import { temporaryFolder } from './temporary-folder.ts';

async function create(path: string, text: string): Promise<void> {
  const file = await createExclusive(path);
  await write(file, text).finally(() => close(file));
}

/** Moves the old file aside, writes the new one in its place and drops the backup: sound with `restoreBackup`. */
const replaceWithBackup: Transaction = {
  prepare: (folder) => writeFiles(folder, { state: 'old!' }),
  async work(folder) {
    // From here until the unlink, "backup" holds the old text, and its presence tells a recovery
    // that the work did not finish.
    await rename(join(folder, 'state'), join(folder, 'backup'));
    await create(join(folder, 'state'), 'new!');
    await unlink(join(folder, 'backup'));
  },
  allowed: [{ state: 'old!' }, { state: 'new!' }],
};

/** The same work for a process of its own. */
const REPLACE = `await disk.rename(at('state'), at('backup'));
  await disk.write(await disk.createExclusive(at('state')), 'new!');
  await disk.unlink(at('backup'));`;

function program(work: string): string[] {
  // Code given by -e has no file of its own to resolve a relative import from, so it gets the full
  // URL.
  const start = `import * as disk from '${import.meta.resolve('../files/disk.ts')}';`;
  return ['--input-type=module', '-e', `${start} const at = (name) => process.env.HOME + '/' + name; ${work}`];
}

async function restoreBackup(folder: string): Promise<void> {
  // The rename also replaces a half-written "state". As the only change it can be repeated after a
  // death, and without a backup nothing is written.
  if (existsSync(join(folder, 'backup'))) await rename(join(folder, 'backup'), join(folder, 'state'));
}

test('passes a sound transaction, and puts the home folder back', async () => {
  const home = process.env.HOME;
  const outcomes = await crashAtEveryEffect({ ...replaceWithBackup, recover: restoreBackup });
  // The undisturbed run comes first, hence "new!" before "old!".
  expect(outcomes).toEqual([{ state: 'new!' }, { state: 'old!' }]);
  expect(process.env.HOME).toBe(home);
});

test('takes the states before and after for the sound ones, modes included, and repeats deaths by SIGKILL', async () => {
  // Without "allowed" the harness judges by the pictures before and after the work, and these hold
  // modes as well as digests.
  const { allowed, ...transaction } = { ...replaceWithBackup, outcome: pictureOf, recover: restoreBackup };
  expect(await crashAtEveryEffect({ ...transaction, retry: transaction.work, program: program(REPLACE) })).toHaveLength(
    2,
  );
  // Undisturbed work now ends in mode 400 and passes as the new end. After an early death the old
  // text has mode 400 too, which the state before did not.
  const recover = (folder: string) => restoreBackup(folder).then(() => setMode(join(folder, 'state'), 0o400));
  await expect(crashAtEveryEffect({ ...transaction, recover })).rejects.toThrow(/unlikeBefore: {\s+state: 'file 400/);
});

// Each row replaces only the named parts of replaceWithBackup; the rest, "allowed" included, stays
// unless given.
test.each<[string, Partial<Transaction>, RegExp]>([
  ['no recovery', {}, /work died before effect 2 \(create state\).*backup: 'old!'/],
  [
    'a file that is visible half-written',
    {
      prepare() {},
      work: (folder) => create(join(folder, 'state'), 'new!'),
      allowed: [{}, { state: '' }, { state: 'new!' }],
    },
    /state: 'ne'/,
  ],
  [
    'a roll-back that only a living process would run',
    { work: (folder) => Promise.try(replaceWithBackup.work, folder).catch(() => restoreBackup(folder)) },
    /work died before effect 2.*not allowed/,
  ],
  [
    'a recovery that is sound only if it is not killed itself',
    {
      async recover(folder) {
        // Once the backup is unlinked, "old!" is on the disk nowhere. A death before the create
        // leaves neither file, and the next recovery returns here with an empty folder.
        if (!existsSync(join(folder, 'backup'))) return;
        await removeFile(join(folder, 'state'));
        await unlink(join(folder, 'backup'));
        await create(join(folder, 'state'), 'old!');
      },
    },
    /work died before effect 2 .* and the recovery died before effect 3 \(create state\)/,
  ],
  ['a recovery that fails', { recover: (folder) => rename(join(folder, 'backup'), join(folder, 'state')) }, /ENOENT/],
  [
    'a change that goes round the door',
    {
      // rmSync does not pass through disk.ts, so it still deletes after the pretended death.
      work: (folder) => create(join(folder, 'other'), '').finally(() => rmSync(join(folder, 'other'), { force: true })),
    },
    /files changed after the death/,
  ],
  [
    'a recovery that never comes to rest',
    {
      // setMode writes at every start, even with nothing to restore. Only with "retry" does the
      // harness run the further recovery that shows it.
      recover: (folder) => restoreBackup(folder).then(() => setMode(join(folder, 'state'), 0o600)),
      retry: replaceWithBackup.work,
    },
    /a further recovery still wrote/,
  ],
  ['a second try that gets nowhere', { recover: restoreBackup, retry() {} }, /second try did not reach the end.*old!/],
  [
    'a program that a real kill leaves otherwise',
    { recover: restoreBackup, program: program(`await disk.makeFolder(at('other')); ${REPLACE}`) },
    /A real kill before effect \d left something else.*other/,
  ],
  ['work without effects', { work: (folder) => writeFileSync(join(folder, 'state'), 'new!') }, /nothing to prove/],
])('catches %s', async (_, flaw, complaint) => {
  // With samplePairs the harness uses instant files and kept copies of the folder, and must find
  // the same flaws that way.
  for (const samplePairs of [false, true]) {
    await expect(crashAtEveryEffect({ ...replaceWithBackup, ...flaw, samplePairs })).rejects.toThrow(complaint);
  }
});

test('two runs that share the work play every pair between them', async () => {
  process.env.CRASH_TALLY = join(temporaryFolder(), 'tally');
  // Recovery deaths are divided into shares only where remains are kept, which needs samplePairs.
  const shared = { ...replaceWithBackup, recover: restoreBackup, samplePairs: true };
  for (const share of ['1/1', '1/2', '2/2']) {
    process.env.SHARE_OF_RUN = share;
    await crashAtEveryEffect(shared);
  }
  const tallies = readFileSync(process.env.CRASH_TALLY, 'utf8').trim().split('\n');
  const [alone = 0, ...halves] = tallies.map((line) => JSON.parse(line).pairs);
  // The first half must hold some pairs but not all, and the second exactly the rest: of 10 pairs,
  // 4 would leave 6.
  expect(halves).toEqual([expect.toSatisfy((pairs) => pairs > 0 && pairs < alone), alone - halves[0]]);
});

test('a recovery that dies again and again finds the very files that the work left, by all that tells them apart', async () => {
  const identity = async (path: string) => {
    // This must be the lstat of node:fs/promises: instantFiles replaces it, so that a copied file
    // tells the inode of its original. The numbers are bigints, which JSON cannot hold, hence the
    // joined text.
    const { dev, ino, mode } = await lstat(path, { bigint: true });
    return [dev, ino, mode].join();
  };
  const entries = ['.', 'folder', 'folder/file', 'twin', 'link'];
  const deaths = await crashAtEveryEffect({
    samplePairs: true,
    prepare(folder) {
      writeFiles(folder, { 'folder/file': 'x' });
      chmodSync(join(folder, 'folder/file'), 0o751);
      linkSync(join(folder, 'folder/file'), join(folder, 'twin'));
      symlinkSync('nowhere', join(folder, 'link'));
    },
    async work(folder) {
      const known = await Promise.all(entries.map((name) => identity(join(folder, name))));
      await create(join(folder, 'journal'), JSON.stringify(known));
      await unlink(join(folder, 'twin'));
    },
    async recover(folder) {
      const text = existsSync(join(folder, 'journal')) ? readFileSync(join(folder, 'journal'), 'utf8') : '';
      // The closing bracket is written last, so a journal cut short fails this test. The twin is
      // then still there, as its unlink comes after the write.
      if (text.endsWith(']')) {
        const left = entries.filter((name) => name !== 'twin' || existsSync(join(folder, name)));
        // Drops the twin's identity, at index 3, once the twin is gone, so that both lists stay in
        // step.
        const known = JSON.parse(text).filter((_: string, index: number) => left.includes(entries[index]!));
        expect(await Promise.all(left.map((name) => identity(join(folder, name))))).toEqual(known);
        await removeFile(join(folder, 'twin'));
      }
      // The journal goes last: a recovery killed earlier finds it again and repeats the
      // comparison.
      await removeFile(join(folder, 'journal'));
    },
  });
  // One outcome without the twin, and one with it from deaths before the journal was whole.
  expect(deaths).toHaveLength(2);
});
