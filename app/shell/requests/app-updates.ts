/*
 * Answers the manager's requests about updates of the app itself, by passing them to the update
 * controller that the shell holds. Two flags on the shell, installingUpdate and downloadingBeta,
 * keep a second installation or Beta download from starting beside the first. An installation
 * reports trouble by throwing, while a Beta that is not on offer, has no fitting file or is
 * already on its way is answered with a failed result.
 */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { noBetaInstaller, updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { appUpdates } from '../../windows/bridge/areas/app.ts';
import type { Done } from '../../windows/bridge/define.ts';
import type { BetaUpgradeResult } from '../../windows/bridge/records/app-updates.ts';
import { requireOnOff } from '../gate/argument-checks.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { refuse } from '../gate/refusal.ts';
import type { Shell } from '../shell.ts';
import { sendToWindow } from '../surfaces/slots.ts';
import type { AppUpdateController } from '../updates/controller.ts';
import { openLink } from './links.ts';

/**
 * Best first, by index: where a Linux release offers both, the AppImage (2) goes before the deb
 * (3).
 */
const PREFERRED_FORMATS = ['dmg', 'exe', 'AppImage', 'deb'];

export function answerAppUpdates(shell: Shell): Route[] {
  return routes(appUpdates, {
    getAppUpdateState: { from: 'manager', run: () => requireUpdater(shell).getState() },
    checkForAppUpdate: { from: 'manager', changes: true, run: () => requireUpdater(shell).checkForUpdates() },
    setAppAutoDownload: {
      from: 'manager',
      changes: true,
      takes: 1,
      run([value]) {
        // The value comes from a page, so it is checked before the controller sees it.
        const enabled = requireOnOff(value, 'Invalid app update setting.');
        return requireUpdater(shell).setAutomaticDownload(enabled);
      },
    },
    downloadAppUpdate: { from: 'manager', changes: true, run: () => requireUpdater(shell).downloadUpdate() },
    restartAndInstallAppUpdate: { from: 'manager', changes: true, run: () => restartAndInstall(shell) },
    openTarrowindDownloadPage: {
      from: 'manager',
      run: () => openLink(shell, requireUpdater(shell).getState().downloadPage),
    },
    upgradeBeta: { from: 'manager', changes: true, run: (_, { windowId }) => upgradeBeta(shell, windowId) },
  });
}

/**
 * Called within each request and not when the routes are built, so the routes can exist before the
 * controller does.
 */
function requireUpdater({ appUpdater }: Shell): AppUpdateController {
  return appUpdater ?? refuse('Tarrowind updates are not initialized.');
}

/**
 * The flag is set before the first await, so a request that arrives during the wait finds it. It
 * is cleared on failure alone, which allows another attempt after a called-off restart. After a
 * success it stays set.
 */
async function restartAndInstall(shell: Shell): Promise<Done> {
  const updater = requireUpdater(shell);
  if (shell.installingUpdate) throw new Failure(updateFailures.installing);
  shell.installingUpdate = true;
  try {
    await updater.restartAndInstall();
    return DONE;
  } catch (error) {
    shell.installingUpdate = false;
    throw error;
  }
}

/**
 * No await lies between the check of the flag and its setting, so two quick requests cannot both
 * pass.
 */
async function upgradeBeta(shell: Shell, windowId: string): Promise<BetaUpgradeResult> {
  const updater = requireUpdater(shell);
  if (shell.downloadingBeta) return { status: 'failed', reason: updateFailures.betaDownloading };
  const candidate = updater.getBetaCandidate();
  if (!candidate) return { status: 'failed', reason: updateFailures.noBetaOffered };
  const { platform, arch } = updater.getState();
  const [artifact] = candidate.artifacts
    .filter((offered) => offered.platform === platform && offered.arch === arch)
    .sort((a, b) => PREFERRED_FORMATS.indexOf(a.format) - PREFERRED_FORMATS.indexOf(b.format));
  // The sentence names platform and architecture, since a Beta may exist without a file for this
  // computer.
  if (!artifact) return { status: 'failed', reason: noBetaInstaller.of({ platform, arch }) };

  const { desktop, slots, log } = shell;
  shell.downloadingBeta = true;
  try {
    // Loaded inside the try, so that a failed import also clears the flag in finally.
    const { downloadBetaInstaller } = await import('../updates/beta/installer.ts');
    return await downloadBetaInstaller(candidate, artifact, {
      downloads: desktop.application.paths.downloads,
      openFile: (path) => desktop.opener.openFile(path),
      onProgress(progress) {
        const window = slots.surfaceWindow('manager');
        // The manager may have been closed or opened anew during the download. Progress goes to
        // the window that asked, and is dropped if another has taken its place.
        if (window?.id === windowId) sendToWindow(window, 'onAppUpgradeProgress', progress);
      },
      log,
    });
  } finally {
    shell.downloadingBeta = false;
  }
}
