import { join } from 'node:path';
import { compareAppVersions } from '@tarrowind/core/engine/release/versions.ts';
import type { Application } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { type DownloadProgress, downloadToCache } from '@tarrowind/platform/updater/download.ts';
import { type FeedFile, readFeed, type UpdaterFeed } from '@tarrowind/platform/updater/feed.ts';
import {
  handOverCommand,
  type Launcher,
  launchDetached,
  requireReplaceable,
} from '@tarrowind/platform/updater/hand-over.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { updatesFolder } from './feed-check.ts';

const PRERELEASE = /^[\d.]+-/;

/** Downloads and installs on macOS and Windows. It does nothing unasked, and is told which file it may touch. */
export interface PlatformUpdater {
  /** Nothing unless the feed has a finished release that is newer than the app. */
  checkForUpdates(): Promise<UpdaterFeed | undefined>;
  /** Resolves to the path of the file, whose contents nobody has checked yet. */
  downloadUpdate(file: FeedFile, onProgress: (progress: DownloadProgress) => void): Promise<string>;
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
  // What an earlier run downloaded has been installed or will be fetched anew. Its installer may still hold the file.
  const tidied = removeTree(cache).catch((error) => log.debug(`self-update warning: ${errorMessage(error)}`));
  return {
    async checkForUpdates() {
      const feed = await readFeed(updatesFolder);
      const isNewer = compareAppVersions(feed.version, application.version) > 0;
      return isNewer && !PRERELEASE.test(feed.version) ? feed : undefined;
    },
    async downloadUpdate({ url, size }, onProgress) {
      await tidied;
      const address = new URL(url, updatesFolder);
      log.info(`self-update: downloading ${address}`);
      return downloadToCache(address, size, cache, onProgress);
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
