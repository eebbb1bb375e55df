/** The whole app for one test: real pages, engine and desktop layer, in the test's home folder. */
import { homedir } from 'node:os';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { onTestFinished } from 'vitest';
import { type LaunchedApp, launchApp } from '../../../app/testing/launch-app.ts';
import { builtPages } from '../../../app/windows/testing/built-pages.ts';

export const JOURNEY_MS = 150_000;
export const AT_LOGIN = '--tarrowind-autostart';

export async function launch(...args: string[]): Promise<LaunchedApp> {
  const pages = await builtPages('onboarding.html', 'setup.html', 'manager.html', 'remember.html');
  // Without a bundle, which spares each home a copy of Node.
  const app = launchApp({ home: homedir(), args, installation: { pages, runtimeBundle: temporaryFolder() } });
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
