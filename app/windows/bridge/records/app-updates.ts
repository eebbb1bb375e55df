import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';

type AppUpdatePhase =
  | 'idle'
  | 'unsupported'
  | 'checking'
  | 'current'
  | 'ahead'
  | 'available'
  | 'downloading'
  | 'ready'
  | 'unpublished'
  | 'verification-failed'
  | 'error';

export type ReleaseChannel = 'stable' | 'beta-test';

export interface AppUpdateState {
  phase: AppUpdatePhase;
  currentVersion: string;
  channel: ReleaseChannel;
  platform: 'darwin' | 'win32' | 'linux';
  arch: 'arm64' | 'x64';
  /** "relaunch": the newer version is on disk already. "manual-download": the user fetches an installer. */
  installMode: 'restart' | 'relaunch' | 'manual-download';
  automaticDownloadSupported: boolean;
  automaticDownloadEnabled: boolean;
  /** One sentence for the user. */
  detail: string;
  downloadPage: string;
  availableVersion?: string;
  checkedAt?: string;
  releaseDate?: string;
  /** Present only while downloading. */
  progress?: { percent: number; transferred: number; total: number; bytesPerSecond: number };
  errorCode?: string;
  /** The check went well, and what failed is the download. */
  downloadFailed?: true;
}

/** Not for a release that has no file for this computer: it fails the verification too, but nobody can act on that. */
export function updateNeedsAttention(update: Pick<AppUpdateState, 'phase' | 'detail'> | null | undefined): boolean {
  return update?.phase === 'verification-failed' && update.detail !== updateFailures.notForThisComputer;
}

export type BetaUpgradeResult =
  | { status: 'opened'; file: string; version: string }
  | { status: 'hash-mismatch' }
  | { status: 'failed'; reason: Sentence };

/** In bytes. */
export interface BetaUpgradeProgress {
  received: number;
  total: number;
}
