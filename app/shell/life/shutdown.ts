import { failureText } from '@tarrowind/shared/errors.ts';
import type { Shell } from '../shell.ts';

/** Closing the last window is no quit: the app lives in the tray. */
export function registerQuitHooks(shell: Shell): void {
  const { application } = shell.desktop;
  application.onQuitRequested((event) => shell.quitApproval.handleBeforeQuit(event));
  application.onAboutToQuit((event) => {
    event.preventDefault();
    return endApp(shell, 'shutdown');
  });
}

/** Shuts down without asking any window, and ends the process even when that fails. */
export async function endApp(shell: Shell, occasion: 'shutdown' | 'uninstall shutdown'): Promise<void> {
  await shutdownApp(shell).catch((error) => shell.log.error(`Tarrowind ${occasion} failed: ${failureText(error)}`));
  await shell.log.settled();
  shell.desktop.application.exit(0);
}

/** Stops everything, once: later callers wait for the same shutdown. It does not end the process. */
export function shutdownApp(shell: Shell): Promise<void> {
  shell.shutdown ??= stopEverything(shell);
  return shell.shutdown;
}

async function stopEverything(shell: Shell): Promise<void> {
  const { tray, removalPlanner, engineStart, windowStates } = shell;
  shell.tray = undefined;
  shell.removalPlanner = undefined;
  shell.engine = undefined;
  shell.appUpdater?.stop();
  // Or a question that nobody answers would keep the engine from stopping.
  shell.desktop.stopAsking();
  tray?.stop();
  await removalPlanner?.stop();
  // Before the engine lets the next instance in, which would read where the windows stood.
  await windowStates.settled();
  // An engine that is still starting holds the socket already, and may be in the middle of renewing the sign-in.
  const started = await engineStart?.catch(() => undefined);
  if (started?.kind === 'running') await started.engine.stop();
}
