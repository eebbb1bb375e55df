/*
 * Follows failures in memory takeover and memory sync from their cause to the sentence a person
 * reads. `start` sets up a shell in a fresh home, with `ask` for the raw answer and `read` for the
 * refusal as the window would word it. Each test then brings on one cause after another, such as
 * damaged settings, disk errors, service faults and held locks. The steps share one home and one
 * shell, so their order matters.
 */
import { renameSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { claudeFolder, writeMemory } from '@tarrowind/core/memory/takeover/testing/claude-home.ts';
import type { FerylSyncReport, FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { TakeoverResult } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { lockedIndex, memoryFailures, syncRefusals } from '@tarrowind/shared/failures/memory.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { expect, test } from 'vitest';
import { takeoverProblem } from '../../../manager/memory/memory-words.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { pretendWindow } from '../../testing/pretend-window.ts';
import { startShell } from '../../testing/start-shell.ts';

/**
 * No expected sentence equals this one, so a refusal that the window does not recognise fails its
 * test.
 */
const fallback = 'The window’s own fallback.';

/** Every folder has a name that a window would take for a cause. */
async function start() {
  // HOME is pointed here before the shell starts, so that whatever looks up the home folder later
  // finds the temporary one.
  const home = join(temporaryFolder(), 'network lock catalog');
  process.env.HOME = home;
  const started = await startShell();
  const ask = pretendWindow(started.shell, 'manager');
  // Words the refusal as the window does. An answer without one hands undefined to the wording.
  const read = async (member: string, ...values: unknown[]) =>
    TarrowindCopy.error(((await ask(member, ...values)) as { refused?: string }).refused, { fallback });
  return { ...started, home, ask, read };
}

/**
 * Makes each watched disk effect on a path containing `part` throw an error built like Node's own,
 * with its code and the path in the message. The path brings in the misleading folder names, so
 * the cause has to be read from the code. A bare `watchEffects()` ends it.
 */
function failEffectsIn(part: string, code: string): void {
  watchEffects(({ path }) => {
    if (path.includes(part)) throw Object.assign(new Error(`${code}: '${path}'`), { code, syscall: 'open' });
  });
}

test('what stops the takeover of an agent’s memory is what the person reads', async () => {
  const { shell, home, ask, read, standIn } = await start();
  // Everything below writes into the agent's folder under the home, so this stops the test if HOME
  // was not followed and a real home would be touched.
  expect(homedir()).toBe(home);
  // An opening brace alone is not valid JSON, so the settings count as damaged before any disk
  // error is brought in.
  writeFiles(claudeFolder(), { 'settings.json': '{' });
  expect(await read('disableMemoryOnly')).toBe(memoryFailures.claudeSettingsDamaged);
  writeFiles(claudeFolder(), { 'settings.json': '{}' });
  // The file is sound now and the request is the same, so the error code alone makes the
  // difference: EACCES reads as locked, ENOSPC as a full disk.
  failEffectsIn('settings.json', 'EACCES');
  expect(await read('disableMemoryOnly')).toBe(memoryFailures.claudeSettingsLocked);
  failEffectsIn('settings.json', 'ENOSPC');
  expect(await read('disableMemoryOnly')).toBe(appFailures.diskFull);
  // The note meets two failures: the service answers 500, and writes under `pending-memories` find
  // the disk full. The refusal has to name the disk.
  failEffectsIn('pending-memories', 'ENOSPC');
  await standIn.fault({ path: '/memory/remember', status: 500 });
  const capture = pretendWindow(shell, 'capture');
  expect(await capture('save', { accountId: null, projectId: null, text: 'A note' })).toEqual({
    refused: appFailures.diskFull,
  });
  watchEffects();

  const dir = writeMemory('network');
  expect(await read('restoreMemory', dir)).toBe(memoryFailures.notArchived);
  await ask('setPrivateMode', '1h', 'private');
  // A takeover that fails answers with a result and not with a refusal, so its sentence comes from
  // `takeoverProblem` and not from `read`.
  const problem = async () => takeoverProblem((await ask('takeoverMemory')) as TakeoverResult);
  expect(await problem()).toBe(`${memoryFailures.paused} Nothing was moved and native auto-memory is unchanged.`);
  // The pause has to take hold before anything is sent, so the service must have seen no request
  // on this path.
  expect(await standIn.requests({ path: '/memory/ingest-native' })).toEqual([]);
  await standIn.stop();
  expect(await problem()).toMatch(new RegExp(`^${appFailures.outage} Nothing was moved`));
});

test('what stops memory sync is what the person reads', async () => {
  const { engine, home, ask, read, standIn, driver } = await start();
  expect(await read('feryl.setKinds', { plans: false })).toBe(memoryFailures.notSetUp);
  const root = join(home, 'project name');
  writeWorkspace(root);
  const { registry } = engine.services.workspaces;
  await registry.reportSession(root, 'claude-code');
  await registry.resolveWorkspace(root);
  const { accountId, projects } = standIn.demo;
  await standIn.update('accounts', accountId, { feryl: { enrolled: true, active: true, project_id: projects[0].id } });

  // The folder's link to its project lies there too, and has to stay.
  const [own, elsewhere] = [join(root, '.vextal'), join(home, 'elsewhere')];
  // Moves the folder aside and puts a symlink in its place. Its content can still be reached, so
  // the project link holds, but sync will not keep its own files behind a symlink.
  renameSync(own, elsewhere);
  symlinkSync(elsewhere, own);
  expect(await read('feryl.setKinds', { plans: false })).toBe(memoryFailures.ownFilesBlocked);
  // The same cause shows in two ways here: the sync itself answers null, and the view carries the
  // failure.
  expect([await ask('feryl.syncNow'), ((await ask('feryl.view')) as FerylView).failure]).toEqual([
    null,
    memoryFailures.ownFilesBlocked,
  ]);
  // Removes the symlink and not the folder it points to, which is then moved back.
  rmSync(own);
  renameSync(elsewhere, own);
  // The lock names this very process and the present time, so it cannot pass for one left behind
  // by a process that has ended.
  writeFiles(own, { 'feryl-agents.lock/owner.json': JSON.stringify({ pid: process.pid, at: Date.now() }) });
  expect(await read('feryl.setKinds', { plans: false })).toBe(memoryFailures.busy);
  await removeTree(join(own, 'feryl-agents.lock'));

  // Title and text hold words that sound like causes, as the folder names do.
  const note = { title: 'Lock', body: 'The network catalog.' };
  await standIn.fault({ method: 'POST', path: '/feryl/documents', status: 409, body: { error: 'feryl_file_limit' } });
  expect(await read('feryl.addNote', note)).toBe(syncRefusals.feryl_file_limit);
  await standIn.clearFaults();
  // 2 ** 21 is 2,097,152 characters, or 2 MiB. The name ends in `.md` and passes the shell's test,
  // so it is the size that gets the file refused.
  writeFiles(home, { 'large.md': 'x'.repeat(2 ** 21) });
  driver.queuePick(join(home, 'large.md'));
  expect(await read('feryl.importCursorExport')).toBe(memoryFailures.largeExport);

  // The pass after a refused choice may have written it.
  await removeTree(join(root, '.claude'));
  // Two causes stand at once, a locked index file and a service that answers 503. The report has
  // to list both, while its delivery part names the file alone.
  failEffectsIn('.vextal-shared-memory.md', 'EACCES');
  await standIn.fault({ path: '/feryl/suppressions', status: 503 });
  const { errors, delivery } = (await ask('feryl.syncNow')) as FerylSyncReport;
  const locked = lockedIndex.of({ file: 'vextal-shared-memory.md', agent: 'Claude Code' });
  expect([errors, delivery.error]).toEqual([[appFailures.outage, locked], locked]);
  // A sentence with a file and an agent filled in has to reach the person unchanged, as the fixed
  // ones do.
  expect(TarrowindCopy.error(locked, { fallback })).toBe(locked);
  // Lifts the disk fault first, so that it cannot be the reason for the last refusal.
  watchEffects();
  await ask('setPrivateMode', '1h', 'private');
  expect(await read('feryl.addNote', note)).toBe(memoryFailures.paused);
});
