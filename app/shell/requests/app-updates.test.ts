import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { expect, test, vi } from 'vitest';
import { ask, failToSaveDrafts } from '../../testing/fixture-pages.ts';
import { shutdownApp } from '../life/shutdown.ts';
import { startShell } from '../testing/start-shell.ts';
import { createAppUpdateController, type UpdateFacts } from '../updates/create-controller.ts';

/** A manager window of version 1.0.0, with 2.0.0 published on its channel. */
async function openOutdated(facts: Omit<UpdateFacts, 'enabled'>) {
  const started = await startShell();
  const { shell, engine, standIn } = started;
  const { application } = shell.desktop;
  const steps: string[] = [];
  application.version = '1.0.0';
  // A real quit would end the test run, so it is noted in steps instead, as is the start of the
  // installer below.
  vi.spyOn(application, 'quit').mockImplementation(() => void steps.push('quit'));
  await standIn.publishApp({ channel: facts.channel, version: '2.0.0' });
  shell.appUpdater = await createAppUpdateController(
    shell,
    { ...facts, enabled: true },
    () => shutdownApp(shell),
    async ({ program }) => {
      // Whether the engine had stopped is read at the moment the program would start, so the text
      // proves the order and not just the outcome.
      steps.push(`${program} ${engine.stopped ? 'after' : 'before'} the engine stopped`);
    },
  );
  return { ...started, steps, paths: application.paths, manager: await started.open('manager') };
}

test('on Windows an update is installed only untouched, with the drafts saved and the engine stopped', async () => {
  const { manager, engine, driver, steps, paths } = await openOutdated({
    channel: 'stable',
    platform: 'win32',
    arch: 'x64',
  });
  const installer = join(paths.applicationData, 'pending-update', 'vextal-tarrowind-2.0.0-win-x64.exe');
  const install = () => ask(manager, 'restartAndInstallAppUpdate');
  await ask(manager, 'setAppAutoDownload', false);
  expect(await ask(manager, 'checkForAppUpdate')).toMatchObject({ phase: 'available' });
  // The scene is on the stable channel, where no Beta is on offer, so the request comes back with
  // a reason.
  expect(await ask(manager, 'upgradeBeta')).toMatchObject({ reason: expect.stringMatching(/^No published/) });
  expect(await ask(manager, 'downloadAppUpdate')).toMatchObject({ phase: 'ready' });
  expect(statSync(dirname(installer)).mode & 0o777).toBe(0o700);

  // With r+ the file is neither emptied nor replaced: one byte at its start changes and its length
  // stays, so a comparison of sizes would not notice it.
  writeFileSync(installer, '!', { flag: 'r+' });
  expect(await install()).toEqual({ refused: updateFailures.feedUnverified });
  expect(await ask(manager, 'getAppUpdateState')).toMatchObject({ phase: 'verification-failed' });

  // Now the check downloads by itself and ends at ready, where the check above stopped at
  // available. That also replaces the spoiled installer.
  await ask(manager, 'setAppAutoDownload', true);
  expect(await ask(manager, 'checkForAppUpdate')).toMatchObject({ phase: 'ready' });
  await failToSaveDrafts(manager);
  // Not awaited, because this installation waits for an answer about the unsaved drafts. The
  // second request has to arrive during that wait.
  const calledOff = install();
  await expect.poll(() => driver.openFiles()).toHaveLength(2);
  expect(await install()).toEqual({ refused: 'Tarrowind update installation is already running.' });
  await driver.answer('Keep window open');
  expect(await calledOff).toEqual({ refused: updateFailures.restartCalledOff });
  expect([engine.stopped, steps]).toEqual([false, []]);

  // push returns the new length, here 1, so saved depends on the engine alone: a draft saved after
  // the stop would count as unsaved.
  await manager.exposeFunction('saveNow', () => ({ saved: steps.push('draft saved') > 0 && !engine.stopped }));
  await manager.evaluate('void (saveDraft = saveNow)');
  expect(await install()).toEqual({ ok: true });
  expect(steps).toEqual(['draft saved', `${installer} after the engine stopped`, 'quit']);
});

test('a Beta on Linux puts an AppImage that can start into Downloads, and opens it once', async () => {
  const { manager, driver, paths } = await openOutdated({ channel: 'beta-test', platform: 'linux', arch: 'x64' });
  const name = 'vextal-tarrowind-beta-2.0.0-linux-x86_64.AppImage';
  const file = join(paths.downloads, name);
  await ask(manager, 'checkForAppUpdate');
  // The listener must be in place before the download starts. Each report overwrites the one
  // before, so the last line sees the final one.
  await manager.evaluate('void tarrowind.onAppUpgradeProgress((latest) => (globalThis.progress = latest))');
  // Both calls leave the page together, so the second meets the download of the first still
  // running.
  expect(await manager.evaluate('Promise.all([tarrowind.upgradeBeta(), tarrowind.upgradeBeta()])')).toEqual([
    { status: 'opened', file, version: '2.0.0' },
    { status: 'failed', reason: 'A Tarrowind Beta download is already running.' },
  ]);
  // The folder holds the finished file and no partial one, and 0o700 lets its owner run it.
  expect([readdirSync(paths.downloads), statSync(file).mode & 0o777]).toEqual([[name], 0o700]);
  expect(driver.asked().filter(({ kind }) => kind === 'openFile')).toEqual([{ kind: 'openFile', target: file }]);
  expect(await manager.evaluate('progress')).toEqual({ received: 300_000, total: 300_000 });
});
