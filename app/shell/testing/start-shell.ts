import { Engine } from '@tarrowind/core/control-room/engine.ts';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import { drivenDesktop } from '@tarrowind/platform/desktop/testing/driven-desktop.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { keyInHome } from '@tarrowind/stand-ins/keyring/key-in-home.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { onTestFinished } from 'vitest';
import { fixturePages } from '../../testing/fixture-pages.ts';
import { engineOptions } from '../life/engine-options.ts';
import { thisInstallation } from '../life/installation.ts';
import { endApp, shutdownApp } from '../life/shutdown.ts';
import { removalsOf, UninstallPlanner } from '../removal/uninstall-planner.ts';
import { registerIpcHandlers } from '../requests/register.ts';
import { createShell } from '../shell.ts';
import { openRememberWindow } from '../surfaces/capture-window.ts';
import { openManagerWindow, openOnboardingWindow, openSetupWindow } from '../surfaces/open-surface.ts';
import { WINDOW_KINDS, type WindowKind } from '../surfaces/surface.ts';

/**
 * Keyed by window kind, so that open() can reach the right opener from the same name that selects
 * the page.
 */
const OPENERS = {
  onboarding: openOnboardingWindow,
  setup: openSetupWindow,
  manager: openManagerWindow,
  capture: openRememberWindow,
};

/** A shell in the test's own process, with real windows on fixture pages, the real engine and the stand-ins. No tray. */
export async function startShell({
  signedIn = true,
  preview = false,
  silent = [] as WindowKind[],
  keyring = temporaryFolder(),
} = {}) {
  const agents = standInAgents();
  const standIn = await startStandIn();
  // Done before the engine starts, so the engine meets a signed-in user from its first moment.
  if (signedIn) await standIn.signIn();
  const { executable } = thisInstallation();
  const { desktop, driver } = drivenDesktop({
    pages: fixturePages(silent),
    executable,
    storageKey: keyInHome(keyring),
  });
  const log = recordingLogger();
  const shell = createShell(desktop, log, temporaryFolder());
  if (preview) await shell.agentPreview.write(true);
  await shell.agentPreview.activate();
  const options = engineOptions(shell, () => {});
  shell.engineStart = Engine.start(options, modules);
  const started = await shell.engineStart;
  // Also narrows the type: only a running result is used for its engine below.
  if (started.kind !== 'running') throw new Error('Another engine runs in the home folder of this test.');
  // Set by hand here. Without an engine openPrimaryWindow returns without opening anything.
  shell.engine = started.engine;
  shell.removalPlanner = new UninstallPlanner(removalsOf(started.engine));
  registerIpcHandlers(shell, () => endApp(shell, 'uninstall shutdown'));
  // The windows go first, and the shell is shut down once they are gone.
  onTestFinished(async () => {
    await desktop.dispose();
    await shutdownApp(shell);
  });

  // The sign-in, setup and manager openers resolve only after the page has reported ready. For a
  // silent kind this would wait until the timeout, so such tests call the opener themselves and do
  // not await it at once.
  const open = async (kind: WindowKind) => {
    await OPENERS[kind](shell);
    return driver.page(WINDOW_KINDS[kind].page);
  };
  return { shell, engine: started.engine, driver, standIn, agents, log, open };
}
