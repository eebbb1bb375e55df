/** The updater's state as plain data: where it begins, and what a check may find. */
import type { UpdateArtifact } from '@tarrowind/core/engine/release/artifacts.ts';
import type { DownloadProgress } from '@tarrowind/platform/updater/download.ts';
import type { FeedFile } from '@tarrowind/platform/updater/feed.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import type { BetaReleaseManifest } from './beta/manifest.ts';

/** What is running here. */
export type UpdateTarget = Pick<AppUpdateState, 'currentVersion' | 'channel' | 'platform' | 'arch'>;

/** A file of the signed release, with the one entry of the feed that agrees with it. */
export interface VerifiedUpdate {
  artifact: UpdateArtifact;
  source: FeedFile;
}

export interface UpdateFinding {
  shown: Pick<AppUpdateState, 'phase' | 'detail' | 'releaseDate' | 'availableVersion'> & { installMode?: 'relaunch' };
  /** Where the app can download and install the release by itself. */
  update?: VerifiedUpdate;
  betaCandidate?: BetaReleaseManifest;
}

export function defaultInstallMode({ channel, platform }: UpdateTarget): AppUpdateState['installMode'] {
  return channel === 'beta-test' || platform === 'linux' ? 'manual-download' : 'restart';
}

export function initialState(target: UpdateTarget, supported: boolean): AppUpdateState {
  const channel = target.channel === 'stable' ? 'stable' : 'Beta';
  return {
    ...target,
    phase: supported ? 'idle' : 'unsupported',
    installMode: defaultInstallMode(target),
    automaticDownloadSupported: false,
    automaticDownloadEnabled: false,
    detail: supported
      ? `Tarrowind has not checked the ${channel} release channel yet.`
      : 'Update checks are unavailable in this development build.',
    downloadPage: buildSettings.downloadPageUrl,
  };
}

export function withinBounds({ percent, transferred, total, bytesPerSecond }: DownloadProgress): DownloadProgress {
  const amount = (value: number) => (Number.isFinite(value) && value > 0 ? value : 0);
  return {
    percent: Math.min(100, amount(percent)),
    transferred: amount(transferred),
    total: amount(total),
    bytesPerSecond: amount(bytesPerSecond),
  };
}
