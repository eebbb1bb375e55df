/*
 * Works out from the build's facts whether this copy may look for updates and whether it can
 * install them itself, then builds the controller to match. Only a supported stable build on macOS
 * or Windows gets a platform updater and reads the saved download setting; the rest run without
 * one. State changes flow from the controller to the tray and the main window, and a click on a
 * notice leads back to the updates page. The caller has to start the periodic checks.
 */
import { join } from 'node:path';
import { outputOf } from '@tarrowind/platform/desktop/system/system-programs.ts';
import type { Launcher } from '@tarrowind/platform/updater/hand-over.ts';
import { failureText } from '@tarrowind/shared/errors.ts';
import type { AppUpdateState, ReleaseChannel } from '../../windows/bridge/records/app-updates.ts';
import type { Shell } from '../shell.ts';
import { openManagerWindow, reportWindowFailure } from '../surfaces/open-surface.ts';
import { sendToWindow } from '../surfaces/slots.ts';
import { AppUpdateController } from './controller.ts';
import { updateNotice } from './notice.ts';
import { readAppUpdateSettings, writeAppUpdateSettings } from './settings-file.ts';
import type { PlatformUpdater } from './stable/platform-updater.ts';

const PLATFORMS = ['darwin', 'win32', 'linux'] as const;
const ARCHITECTURES = ['arm64', 'x64'] as const;

/** Which releases this copy looks for. A checkout looks for none. */
export interface UpdateFacts {
  enabled: boolean;
  channel: ReleaseChannel;
  platform: string;
  arch: string;
}

/** The updater of this app, heard by tray and window, and not started yet. */
export async function createAppUpdateController(
  shell: Shell,
  facts: UpdateFacts,
  beforeInstall: () => Promise<void>,
  launch?: Launcher,
): Promise<AppUpdateController> {
  const { log, desktop } = shell;
  const { version: currentVersion, paths } = desktop.application;
  const { channel } = facts;
  const platform = PLATFORMS.find((known) => known === facts.platform);
  // A translated x64 copy is given 'arm64', so the check selects the Apple silicon file.
  const arch = (await isTranslated(facts)) ? 'arm64' : ARCHITECTURES.find((known) => known === facts.arch);
  // An unknown platform or processor makes the copy unsupported, and start() then does nothing.
  // The 'linux' and 'x64' fallbacks below merely fill the target.
  const supported = facts.enabled && platform !== undefined && arch !== undefined;
  const installsByItself = supported && channel === 'stable' && platform !== 'linux';
  const settingsFile = join(paths.applicationData, 'app-update-settings.json');

  const controller = new AppUpdateController({
    target: { currentVersion, channel, platform: platform ?? 'linux', arch: arch ?? 'x64' },
    supported,
    backend: installsByItself ? await loadPlatformUpdater(shell, platform, launch) : undefined,
    automaticDownloadEnabled: installsByItself && (await readAppUpdateSettings(settingsFile, log)),
    persistAutomaticDownload: (enabled) => writeAppUpdateSettings(settingsFile, enabled),
    mayQuit: () => shell.quitApproval.windowsAgree(),
    beforeInstall,
    notify: (state) => notifyAppUpdate(shell, state),
    log,
  });
  // The subscription reports at once, so the tray starts with the present state. It also gets the
  // start of a download, where transferred is 0, then nothing until the progress is gone again.
  controller.subscribe((state) => {
    // The tray shows no progress, and would ask for the whole status at each step of it.
    if (!state.progress?.transferred) shell.tray?.setAppUpdateState(state);
    sendToWindow(shell.slots.main?.window, 'onAppUpdateState', state);
  });
  return controller;
}

/** An x64 build on Apple silicon is offered the release that runs there natively. */
async function isTranslated({ platform, arch }: UpdateFacts): Promise<boolean> {
  if (platform !== 'darwin' || arch !== 'x64') return false;
  // The -n flag prints the bare value and -i ignores a name that the system does not know. Just a
  // printed 1 counts as translated.
  const answer = await outputOf({ program: '/usr/sbin/sysctl', args: ['-in', 'sysctl.proc_translated'] }).catch(
    () => '',
  );
  return answer.trim() === '1';
}

async function loadPlatformUpdater(
  { desktop: { application }, quitApproval, log }: Shell,
  platform: 'darwin' | 'win32',
  launch: Launcher | undefined,
): Promise<PlatformUpdater | undefined> {
  // A failure to load does not stop the app from starting. The controller then has no backend:
  // automatic download is unsupported, and a check that finds a newer release reports that the
  // updater is unavailable.
  try {
    const { createPlatformUpdater } = await import('./stable/platform-updater.ts');
    return createPlatformUpdater({ platform, application, quit: () => quitApproval.quitWithoutAsking(), launch, log });
  } catch (error) {
    log.error(`platform updater unavailable: ${failureText(error)}`);
    return undefined;
  }
}

function notifyAppUpdate(shell: Shell, state: AppUpdateState): void {
  shell.desktop.showNotice({
    ...updateNotice(state),
    // The click handler cannot await, so a window that fails to open is reported here instead of
    // becoming an unhandled rejection.
    onClick: () => void openManagerWindow(shell, 'updates').catch((error) => reportWindowFailure(shell, error)),
  });
}
