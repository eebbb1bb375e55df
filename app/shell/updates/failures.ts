import { AppUpdateManifestError } from '@tarrowind/core/engine/release/manifest-error.ts';
import type { ReleaseChannel } from '../../windows/bridge/records/app-updates.ts';
import { BetaUpdateManifestError } from './beta/manifest-error.ts';

/** The feed or the downloaded file is not what the signed release says. */
export class AppUpdateVerificationError extends Error {
  override readonly name = 'AppUpdateVerificationError';
  readonly code = 'UPDATE_VERIFICATION_FAILED';
}

export interface UpdateFailure {
  phase: 'unpublished' | 'verification-failed' | 'error';
  code: string;
  detail: string;
}

export function classifyUpdateFailure(error: unknown, channel: ReleaseChannel): UpdateFailure {
  if (error instanceof AppUpdateVerificationError) {
    const detail =
      'Tarrowind did not download or install this release because its update metadata could not be verified.';
    return { phase: 'verification-failed', code: error.code, detail };
  }
  const isBeta = error instanceof BetaUpdateManifestError;
  const code = isBeta || error instanceof AppUpdateManifestError ? error.code : 'UPDATE_CHECK_FAILED';
  if (code === 'RELEASE_NOT_PUBLISHED') {
    const detail = isBeta
      ? 'No Tarrowind beta is published yet. Tarrowind will check again automatically.'
      : 'No signed Tarrowind release has been published yet. Tarrowind will check again automatically.';
    return { phase: 'unpublished', code, detail };
  }
  if (code === 'NETWORK_ERROR' || code === 'UPDATE_CHECK_FAILED') {
    const updates = channel === 'beta-test' ? 'Beta updates' : 'updates';
    const detail = `Could not check for Tarrowind ${updates}. You can keep using Tarrowind and try again.`;
    return { phase: 'error', code, detail };
  }
  const detail = isBeta
    ? 'Tarrowind did not offer this Beta because its published release metadata was invalid.'
    : 'Tarrowind did not download or install this release because its signed release manifest could not be verified.';
  return { phase: 'verification-failed', code, detail };
}
