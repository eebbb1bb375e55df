/*
 * Checks how reservations of working trees exclude each other, and what becomes of them after a
 * crash, a lost key or a failed write. Each startApp call makes a new instance over the same
 * directory and vault, so it reads the list that an earlier one wrote but knows nothing of the
 * runs that one was executing. A crash is therefore played by simply going on with a new instance.
 * Where a CLI must be alive, a real process is used.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { memoryVault } from '../../testing/memory-vault.ts';
import { WorkingTreeReservations } from './working-tree-reservations.ts';

const BUSY = { code: 'NATIVE_CLI_WORKSPACE_BUSY' };

function device() {
  const vault = memoryVault();
  return { startApp: () => new WorkingTreeReservations(homedir(), vault), run: randomUUID() };
}

test('a tree is held against what lies in it and what it lies in, until it is released', async () => {
  const { startApp, run } = device();
  const reservations = startApp();
  await reservations.take(run, '/work/repo');
  // The same folder, one inside it and one above it: the last is refused because the reserved
  // tree's ancestors include it.
  for (const root of ['/work/repo', '/work/repo/sub', '/work']) {
    await expect(reservations.take(randomUUID(), root)).rejects.toMatchObject(BUSY);
  }
  // Shares the beginning of its name with the reserved tree but is a sibling; whole folders are
  // compared, not path prefixes.
  await reservations.take(randomUUID(), '/work/repo2');
  await reservations.release(run);
  // Both start at once, but changes to the list run one after the other, so the second sees the
  // first's entry.
  const both = await Promise.allSettled([1, 2].map(() => reservations.take(randomUUID(), '/work/repo')));
  expect(both.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
});

test('after a crash a tree is held as long as its CLI lives, and not at all if none was started', async () => {
  const { startApp, run } = device();
  const cli = spawn('sleep', ['600']);
  onTestFinished(() => void cli.kill());
  const crashed = startApp();
  await crashed.take(run, '/a');
  await crashed.noteProcess(run, cli.pid!);
  // No process is noted for this run, so nothing holds its tree once the instance is gone.
  await crashed.take(randomUUID(), '/b');

  const reservations = startApp();
  await reservations.take(randomUUID(), '/b');
  await expect(reservations.take(randomUUID(), '/a')).rejects.toMatchObject(BUSY);
  cli.kill();
  // The signal alone does not mean that the process has ended.
  await once(cli, 'exit');
  await reservations.take(randomUUID(), '/a');
});

test('a lost key costs the list, not every task from then on; a locked keyring costs nothing', async () => {
  const { startApp, run } = device();
  await startApp().take(run, '/a');
  const locked = codedError('TARROWIND_PROTECTED_STORAGE_UNAVAILABLE', 'locked');
  const damagedKey = ['native-agent:storage:native-cli-device-reservations-v1', 'damaged'] as const;
  const [vault, other] = [memoryVault(new Map([damagedKey])), randomUUID()];
  // Fails only the first read, so the last take of this test meets the damaged key instead.
  vi.spyOn(vault, 'get').mockRejectedValueOnce(locked);
  const reservations = new WorkingTreeReservations(homedir(), vault);
  await expect(reservations.take(other, '/b')).rejects.toHaveProperty('code', locked.code);
  // Notes the test's own process, which is alive, so the next line can show that the refusal by
  // the locked keyring left the list intact.
  await startApp().noteProcess(run, process.pid);
  await expect(startApp().take(other, '/a')).rejects.toMatchObject(BUSY);
  await reservations.take(other, '/a');
});

test('a release that could not be written does not lock the tree', async () => {
  const { startApp, run } = device();
  const reservations = startApp();
  await reservations.take(run, '/a');
  // Makes the write of the release fail; the call without a callback further down ends this.
  watchEffects(() => {
    throw new Error('The disk is full');
  });
  await expect(reservations.release(run)).rejects.toThrow();
  watchEffects();
  // The old entry is still on disk, but its run is no longer executing and has no process, so it
  // does not hold the tree.
  await reservations.take(randomUUID(), '/a');
});
