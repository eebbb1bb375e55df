/** The whole app for one test: real pages, engine and desktop layer, in the test's home folder. */
import { homedir } from 'node:os';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { onTestFinished } from 'vitest';
import { builtAlteredMain } from '../../../app/testing/built-app.ts';
import { type LaunchedApp, type LaunchOptions, launchApp } from '../../../app/testing/launch-app.ts';
import { builtPages } from '../../../app/windows/testing/built-pages.ts';
import { packRuntime } from '../../../scripts/pack-runtime.ts';

export const AT_LOGIN = '--tarrowind-autostart';
/** Sent to the app's process, it moves the app's clocks. */
export const THREE_MINUTES_PASS = 'SIGUSR2';

/** Without the included runtime, which spares each home a copy of Node. */
export function launch(...args: string[]): Promise<LaunchedApp> {
  return launchWith({ runtimeBundle: temporaryFolder() }, args);
}

/** For plugins, which run on the included runtime. */
export async function launchWithRuntime(...args: string[]): Promise<LaunchedApp> {
  return launchWith({ runtimeBundle: await packRuntime() }, args);
}

/** The same, but killed before its first change on the disk that matches, as "<kind> <path>". */
export async function launchUntil(moment: RegExp, ...args: string[]): Promise<LaunchedApp> {
  return launchWith({ runtimeBundle: await packRuntime(), diesBefore: moment.source }, args);
}

async function launchWith(installation: LaunchOptions['installation'], args: string[]): Promise<LaunchedApp> {
  const pages = await builtPages('onboarding.html', 'setup.html', 'manager.html', 'remember.html');
  const alteredMain = await builtAlteredMain();
  const app = launchApp({ home: homedir(), args, installation: { pages, ...installation }, alteredMain });
  onTestFinished(() => app.stop());
  return app;
}

/** The labels at the top level of the tray's menu. */
export function trayLines({ desktop }: LaunchedApp): string[] {
  return desktop.tray()?.menu.flatMap((item) => (item.type === 'separator' ? [] : [item.label])) ?? [];
}

/** The lines of the log that tell of a failure which nobody caught. */
export function strayFailures(app: LaunchedApp): string[] {
  return app.log().match(/^.*(unhandled rejection|uncaught exception|failed to become ready).*$/gm) ?? [];
}
