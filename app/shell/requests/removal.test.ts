import { expect, test, vi } from 'vitest';
import type { UninstallPlanPreview } from '../../windows/bridge/records/removal.ts';
import { appImageOf } from '../removal/testing/app-image.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';

const MISSING = { refused: 'Tarrowind uninstall preview is missing or expired; review it again.' };

async function startAsAppImage() {
  const { shell, driver } = await startShell();
  const { application } = shell.desktop;
  Object.assign(application, { packaged: true });
  Object.assign(process.env, appImageOf(application.executable));
  const ask = pretendWindow(shell, 'manager');
  const prepare = () => ask('prepareTarrowindUninstall', 'tarrowind-only') as Promise<UninstallPlanPreview>;
  return {
    shell,
    ask,
    prepare,
    apply: ({ planId }: UninstallPlanPreview) => ask('applyTarrowindUninstall', planId),
    exit: vi.spyOn(application, 'exit').mockImplementation(() => {}),
    trashed: () => driver.asked().filter(({ kind }) => kind === 'moveToTrash'),
  };
}

test('a development build says that it cannot remove itself, without a look at the agents', async () => {
  const { shell, agents } = await startShell();
  const ask = pretendWindow(shell, 'manager');
  expect(await ask('prepareTarrowindUninstall', 'all')).toEqual({ refused: 'Unknown Tarrowind uninstall option.' });
  expect(await ask('prepareTarrowindUninstall', 'tarrowind-and-integrations')).toMatchObject({
    planId: null,
    status: 'blocked',
    blockedReason: 'Development builds must be stopped from their terminal and removed manually.',
  });
  expect(agents.claude.calls()).toEqual([]);
});

test('of two removals at once one runs, and its answer leaves before the shutdown begins', async () => {
  const { shell, prepare, apply, exit, trashed } = await startAsAppImage();
  const previews = [await prepare(), await prepare()];
  const answers = await Promise.all(previews.map(apply));
  expect(answers).toContainEqual(expect.objectContaining({ ok: true, appRemovalStarted: true }));
  expect(answers).toContainEqual({ refused: 'Tarrowind uninstall is already in progress.' });
  expect([shell.shutdown, shell.uninstalling, trashed().length]).toEqual([undefined, true, 1]);
  await expect.poll(() => exit.mock.calls).toEqual([[0]]);
  expect([shell.engine, shell.removalPlanner]).toEqual([undefined, undefined]);
});

test('a preview ends with its window, when it is given up, and when the app has changed', async () => {
  const { shell, ask, prepare, apply, trashed } = await startAsAppImage();
  const [givenUp, outdated] = [await prepare(), await prepare()];
  await ask('discardTarrowindUninstall', givenUp.planId);
  expect(await apply(givenUp)).toEqual(MISSING);

  Object.assign(process.env, appImageOf(shell.desktop.application.executable, 'Another.AppImage'));
  expect(await apply(outdated)).toEqual({
    refused: 'The installed Tarrowind application changed after the uninstall preview.',
  });
  expect(await apply(outdated)).toEqual(MISSING);

  const discard = vi.spyOn(shell.removalPlanner!, 'discard');
  const orphan = prepare();
  pretendWindow(shell, 'setup');
  expect(await orphan).toEqual({ refused: 'The management window closed while preparing Tarrowind uninstall.' });
  expect([discard.mock.calls.length, trashed()]).toEqual([1, []]);
});

test('the app stays and works on when start at login stays on, or the trash refuses', async () => {
  const { shell, prepare, apply, trashed } = await startAsAppImage();
  vi.spyOn(shell.startAtLogin, 'isStartAtLoginEnabled').mockResolvedValueOnce(true);
  expect(await apply(await prepare())).toEqual({
    refused: 'Tarrowind could not disable Start at login, so the app was not removed.',
  });
  vi.spyOn(shell.desktop.opener, 'moveToTrash').mockRejectedValueOnce(new Error('No trash here.'));
  expect(await apply(await prepare())).toEqual({ refused: 'No trash here.' });
  expect([shell.shutdown, shell.uninstalling, trashed()]).toEqual([undefined, false, []]);
});
