import { join } from 'node:path';
import { compareAppVersions } from '@tarrowind/core/engine/release/versions.ts';
import type { Application } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { type DownloadProgress, downloadToCache } from '@tarrowind/platform/updater/download.ts';
import { readFeed, type UpdaterFeed } from '@tarrowind/platform/updater/feed.ts';
import {
  handOverCommand,
  type Launcher,
  launchDetached,
  requireReplaceable,
} from '@tarrowind/platform/updater/hand-over.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { VerifiedUpdate } from '../state.ts';
import { updatesFolder } from './feed-check.ts';
import { verifyOrDiscard } from './verify-download.ts';

const PRERELEASE = /^[\d.]+-/;

/** Downloads and installs on macOS and Windows. It does nothing unasked, and is told which file it may touch. */
export interface PlatformUpdater {
  /** Nothing unless the feed has a finished release that is newer than the app. */
  checkForUpdates(): Promise<UpdaterFeed | undefined>;
  /** Resolves to the path of the signed file, which an earlier run may have downloaded. */
  downloadUpdate(update: VerifiedUpdate, onProgress: (progress: DownloadProgress) => void): Promise<string>;
  /** Removes what was downloaded, unless it is the file of this update. */
  discardAllBut(update: VerifiedUpdate | undefined): Promise<void>;
  /** Fails where no update can take the app's place. */
  requireReplaceable(): Promise<void>;
  quitAndInstall(path: string): Promise<void>;
  relaunch(): void;
}

export interface PlatformUpdaterOptions {
  platform: 'darwin' | 'win32';
  application: Pick<Application, 'version' | 'executable' | 'paths' | 'relaunch'>;
  quit(): void;
  launch?: Launcher | undefined;
  log: Logger;
}

export function createPlatformUpdater(options: PlatformUpdaterOptions): PlatformUpdater {
  const { platform, application, quit, launch = launchDetached, log } = options;
  const cache = join(application.paths.applicationData, 'pending-update');
  return {
    async checkForUpdates() {
      const feed = await readFeed(updatesFolder, platform);
      const isNewer = compareAppVersions(feed.version, application.version) > 0;
      return isNewer && !PRERELEASE.test(feed.version) ? feed : undefined;
    },
    async downloadUpdate({ artifact, source }, onProgress) {
      const verified = (path: string) => verifyOrDiscard(path, artifact, 'Downloaded update verification failed');
      // One that an earlier run downloaded serves, if it still is the signed file.
      return verified(join(cache, artifact.file)).catch(async () => {
        const address = new URL(source.url, updatesFolder);
        log.info(`self-update: downloading ${address}`);
        return verified(await downloadToCache(address, source.size, cache, onProgress));
      });
    },
    async discardAllBut(update) {
      try {
        if (!update || !(await linkStatus(join(cache, update.artifact.file)))) await removeTree(cache);
      } catch (error) {
        // The installer that has just started this version may still hold its file.
        log.debug(`self-update warning: ${errorMessage(error)}`);
      }
    },
    requireReplaceable: () => requireReplaceable(platform, application.executable),
    async quitAndInstall(path) {
      log.info(`self-update: installing ${path}`);
      await launch(handOverCommand(platform, path, application.executable));
      quit();
    },
    relaunch() {
      application.relaunch();
      quit();
    },
  };
}
