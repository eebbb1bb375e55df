import { Engine } from '@tarrowind/core/control-room/engine.ts';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import { errorMessage, failureText } from '@tarrowind/shared/errors.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { removalsOf, UninstallPlanner } from '../removal/uninstall-planner.ts';
import { findActiveTask } from '../requests/agents/active-task.ts';
import { registerIpcHandlers } from '../requests/register.ts';
import type { Shell } from '../shell.ts';
import { openRememberWindow } from '../surfaces/capture-window.ts';
import { openManagerWindow, openOnboardingWindow, reportWindowFailure } from '../surfaces/open-surface.ts';
import { openPrimaryWindow } from '../surfaces/primary-window.ts';
import { sendToWindow } from '../surfaces/slots.ts';
import { TrayController } from '../tray/controller.ts';
import type { TrayActions } from '../tray/menu.ts';
import { createAppUpdateController, type UpdateFacts } from '../updates/create-controller.ts';
import { engineOptions } from './engine-options.ts';
import { launchedByUser } from './launched-by-user.ts';
import { PrimaryWindowGate } from './primary-window-gate.ts';
import { endApp, shutdownApp } from './shutdown.ts';

/** Starts engine, requests, tray and updater. Stops early for a quit, or when the app runs already. */
export async function startApp(shell: Shell, updates: UpdateFacts): Promise<void> {
  const { desktop, log } = shell;
  const primaryWindow = new PrimaryWindowGate(() => {
    openPrimaryWindow(shell).catch((error) => {
      log.error(`primary window request failed: ${failureText(error)}`);
      // Whoever has just opened the app would see nothing at all, and no later try would help.
      const sentence = sentenceOf(error);
      if (sentence === desktopFailures.noBrowser || sentence === desktopFailures.browserFails) {
        reportWindowFailure(shell, error);
      }
    });
  });

  desktop.windows.onMissed(() => primaryWindow.request());

  // A runtime that cannot be installed holds nothing up: it shows as a status that asks for repair.
  const [opensWindow] = await Promise.all([
    launchedByUser(process.argv, process.platform, desktop.loginItem),
    shell.runtime.ensure(),
    shell.agentPreview.activate(),
  ]);
  if (shell.shutdown) return;

  const options = { ...engineOptions(shell, () => primaryWindow.request()), requestIncumbentOpen: opensWindow };
  shell.engineStart = Engine.start(options, modules);
  const started = await shell.engineStart;
  if (started.kind === 'already-running') return desktop.application.quit();
  // A newer instance may have had the engine stopped already; the quit follows by itself.
  if (shell.shutdown || started.engine.stopped) return;
  shell.engine = started.engine;
  shell.removalPlanner = new UninstallPlanner(removalsOf(started.engine));
  registerIpcHandlers(shell, () => endApp(shell, 'uninstall shutdown'));

  await applyStartAtLoginDefault(shell);
  shell.appUpdater = await createAppUpdateController(shell, updates, () => shutdownApp(shell));
  if (shell.shutdown) return;

  shell.tray = new TrayController(started.engine, trayActions(shell), desktop);
  // A check that ended before there was a tray had nobody to tell.
  const memoryState = started.engine.services.memory.watcher.getState();
  if (memoryState) shell.tray.setNativeMemoryState(memoryState);
  // The tray's first status asks the service, and one that is out of reach must not keep the window from the user.
  const trayStarted = shell.tray.start();
  primaryWindow.markReady(opensWindow);
  shell.appUpdater.start();
  await trayStarted;
}

async function applyStartAtLoginDefault({ startAtLogin, log }: Shell): Promise<void> {
  try {
    await startAtLogin.applyStartAtLoginDefault();
    if (await startAtLogin.startAtLoginRegression()) {
      log.debug('start-at-login is off at the platform despite saved intent on');
    }
  } catch (error) {
    log.debug(`start-at-login default unavailable: ${errorMessage(error)}`);
  }
}

function trayActions(shell: Shell): TrayActions {
  const report = (opening: Promise<void>) => void opening.catch((error) => reportWindowFailure(shell, error));
  const openActiveTask = async () => openManagerWindow(shell, 'activeTask', await findActiveTask(shell));
  return {
    openOnboarding: () => report(openOnboardingWindow(shell)),
    openManager: (view) => report(view === 'activeTask' ? openActiveTask() : openManagerWindow(shell, view)),
    openRemember: () => report(openRememberWindow(shell)),
    refreshMode: () => sendToWindow(shell.slots.main?.window, 'onPrivateModeChanged'),
    quit: () => shell.desktop.application.quit(),
  };
}
