import { homedir } from 'node:os';
import { cacheVersion, writeLegacyWiring } from '@tarrowind/core/integrations/codex/testing/codex-files.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test, vi } from 'vitest';
import type { UninstallPlanPreview } from '../../windows/bridge/records/removal.ts';
import { MEMORY_STAYS_OFF } from '../removal/previews.ts';
import { appImageOf } from '../removal/testing/app-image.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';
import type { AppUpdateController } from '../updates/controller.ts';
import { updaterFor } from '../updates/testing/updater-for.ts';

/**
 * The answer to a plan id that was discarded, whether by the window or after a failed check of the
 * app.
 */
const MISSING = { refused: 'Tarrowind uninstall preview is missing or expired; review it again.' };

async function startAsAppImage() {
  const { shell, driver, standIn } = await startShell();
  const { application } = shell.desktop;
  // Without these two lines the shell would count as a development build, and its previews would
  // be blocked as in the first test.
  Object.assign(application, { packaged: true });
  Object.assign(process.env, appImageOf(application.executable));
  // Shared by the three methods below: a test sets `phase` to pretend an update, and reads
  // `running` to see whether the removal stopped or restarted the updater.
  const updater = { phase: 'current', running: true };
  shell.appUpdater = {
    getState: () => ({ phase: updater.phase }),
    start: () => void Object.assign(updater, { running: true }),
    stop: () => void Object.assign(updater, { running: false }),
  } as unknown as AppUpdateController;
  const ask = pretendWindow(shell, 'manager');
  const prepare = () => ask('prepareTarrowindUninstall', 'tarrowind-only') as Promise<UninstallPlanPreview>;
  return {
    shell,
    standIn,
    updater,
    ask,
    prepare,
    // Sends nothing of the preview but its id, so what gets removed rests on what the planner kept
    // and not on what the window hands back.
    apply: ({ planId }: UninstallPlanPreview) => ask('applyTarrowindUninstall', planId),
    exit: vi.spyOn(application, 'exit').mockImplementation(() => {}),
    trashed: () => driver.asked().filter(({ kind }) => kind === 'moveToTrash'),
  };
}

test('a development build says that it cannot remove itself, without a look at the agents', async () => {
  const { shell, agents } = await startShell();
  const ask = pretendWindow(shell, 'manager');
  // An unknown mode is refused outright, while a known one gets a preview that is blocked and has
  // no plan id to apply.
  expect(await ask('prepareTarrowindUninstall', 'all')).toEqual({ refused: 'Unknown Tarrowind uninstall option.' });
  expect(await ask('prepareTarrowindUninstall', 'tarrowind-and-integrations')).toMatchObject({
    planId: null,
    status: 'blocked',
    blockedReason: 'Development builds must be stopped from their terminal and removed manually.',
  });
  // The look at the app itself comes before the planner, so a blocked app leaves the agents
  // unasked.
  expect(agents.claude.calls()).toEqual([]);
});

test('a ready preview tells whose memory stays off, which settings that cannot be read do not bar', async () => {
  const { ask } = await startAsAppImage();
  // Shortens a preview to its status, with `, told` added when the warning ends in the sentence
  // about memory.
  async function previewWith(settings: string) {
    writeFiles(homedir(), { '.claude/settings.json': settings });
    const answer = await ask('prepareTarrowindUninstall', 'tarrowind-and-integrations');
    const { status, warning } = answer as UninstallPlanPreview;
    return `${status}${warning.endsWith(MEMORY_STAYS_OFF) ? ', told' : ''}`;
  }
  const off = '{"autoMemoryEnabled":false}';
  // The second case is broken JSON: it counts as memory that wasn't switched off, and the preview
  // is ready all the same.
  expect([await previewWith('{}'), await previewWith('{'), await previewWith(off)]).toEqual([
    'ready',
    'ready',
    'ready, told',
  ]);
  writeLegacyWiring(homedir());
  cacheVersion(homedir(), '0.9.0');
  // Memory is still off here, but the old Codex wiring blocks the plan, and a blocked plan isn't
  // given the sentence.
  expect(await previewWith(off)).toBe('blocked');
});

test('of two removals at once one runs, and its answer leaves before the shutdown begins', async () => {
  const { shell, prepare, apply, exit, trashed } = await startAsAppImage();
  const previews = [await prepare(), await prepare()];
  // Both calls start before either is awaited, so each finds the flag down at first. Which of them
  // wins is left open by the two checks below.
  const answers = await Promise.all(previews.map(apply));
  expect(answers).toContainEqual(expect.objectContaining({ ok: true, appRemovalStarted: true }));
  expect(answers).toContainEqual({ refused: 'Tarrowind uninstall is already in progress.' });
  // The answers are in but the shutdown hasn't begun: it waits for the next turn of the event
  // loop. The single entry in the trash shows that the refused removal moved nothing.
  expect([shell.shutdown, shell.uninstalling, trashed().length]).toEqual([undefined, true, 1]);
  // Polled, because the exit follows the answer at some later moment.
  await expect.poll(() => exit.mock.calls).toEqual([[0]]);
  expect([shell.engine, shell.removalPlanner]).toEqual([undefined, undefined]);
});

test('a preview ends with its window, when it is given up, and when the app has changed', async () => {
  const { shell, ask, prepare, apply, trashed } = await startAsAppImage();
  const [givenUp, outdated] = [await prepare(), await prepare()];
  await ask('discardTarrowindUninstall', givenUp.planId);
  expect(await apply(givenUp)).toEqual(MISSING);

  // The environment now names another AppImage than the one that the preview was made for.
  Object.assign(process.env, appImageOf(shell.desktop.application.executable, 'Another.AppImage'));
  expect(await apply(outdated)).toEqual({
    refused: 'The installed Tarrowind application changed after the uninstall preview.',
  });
  // The failed comparison also discarded the plan, so a second try finds none.
  expect(await apply(outdated)).toEqual(MISSING);

  const discard = vi.spyOn(shell.removalPlanner!, 'discard');
  // Left unawaited on purpose of timing: the next line puts another main window in place while the
  // preview is still being made.
  const orphan = prepare();
  pretendWindow(shell, 'setup');
  expect(await orphan).toEqual({ refused: 'The management window closed while preparing Tarrowind uninstall.' });
  // The plan was finished for a window that had gone, so it is discarded exactly once and nothing
  // is moved.
  expect([discard.mock.calls.length, trashed()]).toEqual([1, []]);
});

test('the app stays and works on when start at login stays on, or the trash refuses', async () => {
  const { shell, updater, prepare, apply, trashed } = await startAsAppImage();
  // Pretends that the setting is still on when it is read back after being switched off.
  vi.spyOn(shell.startAtLogin, 'isStartAtLoginEnabled').mockResolvedValueOnce(true);
  expect(await apply(await prepare())).toEqual({
    refused: 'Tarrowind could not disable Start at login, so the app was not removed.',
  });
  // This failure comes one step later, with start at login already off, and has to undo the flag
  // and the stopped updater just the same.
  vi.spyOn(shell.desktop.opener, 'moveToTrash').mockRejectedValueOnce(new Error('No trash here.'));
  expect(await apply(await prepare())).toEqual({
    refused: 'Tarrowind couldn’t be moved to the trash. Remove it with your file manager.',
  });
  expect([shell.shutdown, shell.uninstalling, updater.running, trashed()]).toEqual([undefined, false, true, []]);
});

test('a removal waits for an update, with the same preview, and then stops the updater', async () => {
  const { shell, updater, prepare, apply, exit } = await startAsAppImage();
  const preview = await prepare();
  const busy = [{ phase: 'checking' }, { phase: 'downloading' }, { installingUpdate: true }, { downloadingBeta: true }];
  // A round that sets one of the flags gets phase `ready`, which doesn't bar a removal, so the
  // flag alone must cause the refusal.
  for (const { phase = 'ready', installingUpdate = false, downloadingBeta = false } of busy) {
    updater.phase = phase;
    Object.assign(shell, { installingUpdate, downloadingBeta });
    expect(await apply(preview)).toEqual({
      refused: 'Wait for the active Tarrowind update operation to finish before uninstalling.',
    });
    // Refused before the flag is raised, so the updater wasn't stopped and the plan is still there
    // for the next round.
    expect([shell.uninstalling, updater.running]).toEqual([false, true]);
  }
  // The last round left `installingUpdate` false and the phase at `ready`, so this flag is the one
  // thing left to lower.
  shell.downloadingBeta = false;
  expect([await apply(preview), updater.running]).toMatchObject([{ appRemovalStarted: true }, false]);
  await expect.poll(() => exit.mock.calls).toEqual([[0]]);
});

test('nothing is removed while the user keeps a window open for its draft', async () => {
  const { shell, prepare, apply, trashed } = await startAsAppImage();
  // Saving a draft is a change, and those are refused during a removal.
  const asked = vi.spyOn(shell.quitApproval, 'windowsAgree').mockImplementation(async () => shell.uninstalling);
  // The pretended approval agrees only if the removal flag is already up. A refusal therefore
  // proves that the windows are asked while a draft can still be saved.
  expect(await apply(await prepare())).toEqual({
    refused: 'Tarrowind stayed installed. Save your draft, then try again.',
  });
  expect([asked.mock.calls.length, shell.uninstalling, trashed()]).toEqual([1, false, []]);
});

test('the real updater and a removal never work at once', async () => {
  const { shell, standIn, ask, prepare, apply, exit } = await startAsAppImage();
  await standIn.publishApp({ version: '2.0.0' });
  // Holds the install at its question whether the app may quit, so that the removal can be tried
  // in the middle of it.
  const question = Promise.withResolvers<boolean>();
  const { updater, steps } = updaterFor({}, { automaticDownloadEnabled: true, mayQuit: () => question.promise });
  shell.appUpdater = updater;
  const preview = await prepare();
  expect(await ask('checkForAppUpdate')).toMatchObject({ phase: 'ready' });
  const install = ask('restartAndInstallAppUpdate');
  expect(await apply(preview)).toEqual({ refused: expect.stringMatching(/^Wait for the active Tarrowind update/) });
  // Answering no ends the install without a restart, and the refused preview can be applied
  // afterwards.
  question.resolve(false);
  await install;

  let meanwhile: unknown[] = [];
  // Moving to the trash is a moment at which the removal is surely under way, so the requests are
  // sent from inside it.
  vi.spyOn(shell.desktop.opener, 'moveToTrash').mockImplementation(async () => {
    const requests = ['checkForAppUpdate', 'downloadAppUpdate', 'restartAndInstallAppUpdate', 'upgradeBeta'];
    meanwhile = await Promise.all([...requests.map((name) => ask(name)), ask('setAppAutoDownload', true)]);
  });
  expect(await apply(preview)).toMatchObject({ appRemovalStarted: true });
  const refused = 'Wait for Tarrowind uninstall to finish before changing the app.';
  // Four requests by name and the setting make five refusals, and the empty `steps` shows that the
  // updater took no step of an install.
  expect([meanwhile, steps]).toEqual([Array(5).fill({ refused }), []]);
  await expect.poll(() => exit.mock.calls).toEqual([[0]]);
});
