import { createDesktop, type TrialWays } from '@tarrowind/platform/desktop/create-desktop.ts';
import { failureText } from '@tarrowind/shared/errors.ts';
import { createLogger, type Logger } from '@tarrowind/shared/logging/logger.ts';
import { refuseStandIn } from '@tarrowind/shared/network/address-map.ts';
import { createShell, type Shell } from '../shell.ts';
import { reportStartupFailure } from './failures.ts';
import { type Installation, thisInstallation } from './installation.ts';
import { registerQuitHooks } from './shutdown.ts';
import { startApp } from './start.ts';

interface Trial extends TrialWays {
  /** Gets the shell before anything runs in it. */
  alterShell?(shell: Shell): void;
}

/** Makes this process the app. Resolves when start-up is over; the process then stays until it is told to quit. */
export async function runApp(installation: Installation = thisInstallation(), trial?: Trial): Promise<void> {
  let log: Logger | undefined;
  // Opened at first use, since the desktop must be there to say that the log could not be opened.
  const openLog = () => {
    log ??= createLogger();
    return log;
  };
  const desktop = createDesktop({ ...installation, ...trial, log: (message) => openLog().warn(message) });
  let shell: Shell | undefined;
  try {
    if (installation.packaged && refuseStandIn()) openLog().warn('VEXTAL_STAND_IN is ignored by an installed app.');
    shell = createShell(desktop, openLog(), installation.runtimeBundle);
    trial?.alterShell?.(shell);
    logStrayFailures(shell.log);
    registerQuitHooks(shell);
    await startApp(shell, installation.updates);
  } catch (error) {
    if (!shell?.shutdown) await reportStartupFailure(error, openLog, desktop);
  }
}

/** Nobody reads the terminal of an app that started at login, and one lost promise must not end the agents' day. */
function logStrayFailures(log: Logger): void {
  process.on('unhandledRejection', (reason) => log.error(`unhandled rejection: ${failureText(reason)}`));
  process.on('uncaughtExceptionMonitor', (error) => log.fatal(`uncaught exception: ${failureText(error)}`));
}
