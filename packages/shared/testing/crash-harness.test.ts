import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { close, createExclusive, rename, unlink, write } from '../files/disk.ts';
import { removeFile } from '../files/remove-file.ts';
import { crashAtEveryEffect, type Transaction } from './crash-harness.ts';
import { writeFiles } from './folder-contents.ts';

async function create(path: string, text: string): Promise<void> {
  const file = await createExclusive(path);
  await write(file, text).finally(() => close(file));
}

/** Moves the old file aside, writes the new one in its place and drops the backup: sound with `restoreBackup`. */
const replaceWithBackup: Transaction = {
  prepare: (folder) => writeFiles(folder, { state: 'old!' }),
  async work(folder) {
    await rename(join(folder, 'state'), join(folder, 'backup'));
    await create(join(folder, 'state'), 'new!');
    await unlink(join(folder, 'backup'));
  },
  allowed: [{ state: 'old!' }, { state: 'new!' }],
};

async function restoreBackup(folder: string): Promise<void> {
  if (existsSync(join(folder, 'backup'))) await rename(join(folder, 'backup'), join(folder, 'state'));
}

test('passes a sound transaction, and puts the home folder back', async () => {
  const home = process.env.HOME;
  const outcomes = await crashAtEveryEffect({ ...replaceWithBackup, recover: restoreBackup });
  expect(outcomes).toEqual([{ state: 'new!' }, { state: 'old!' }]);
  expect(process.env.HOME).toBe(home);
});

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
      work: (folder) => create(join(folder, 'other'), '').finally(() => rmSync(join(folder, 'other'), { force: true })),
    },
    /files changed after the death/,
  ],
  ['work without effects', { work: (folder) => writeFileSync(join(folder, 'state'), 'new!') }, /nothing to prove/],
])('catches %s', async (_, flaw, complaint) => {
  await expect(crashAtEveryEffect({ ...replaceWithBackup, ...flaw })).rejects.toThrow(complaint);
});
