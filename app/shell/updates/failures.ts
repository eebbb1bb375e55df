import { AppUpdateManifestError } from '@tarrowind/core/engine/release/manifest-error.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import type { ReleaseChannel } from '../../windows/bridge/records/app-updates.ts';
import { BetaUpdateManifestError } from './beta/manifest-error.ts';

/** The feed or the downloaded file is not what the signed release says. */
export class AppUpdateVerificationError extends Failure {
  override readonly name = 'AppUpdateVerificationError';
  readonly code = 'UPDATE_VERIFICATION_FAILED';
}

export interface UpdateFailure {
  phase: 'unpublished' | 'verification-failed' | 'error';
  code: string;
  detail: Sentence;
}

/** Any other code means that the release is not trusted. */
const PHASES: Record<string, UpdateFailure['phase']> = {
  RELEASE_NOT_PUBLISHED: 'unpublished',
  NETWORK_ERROR: 'error',
  UPDATE_CHECK_FAILED: 'error',
};

export function classifyUpdateFailure(error: unknown, channel: ReleaseChannel): UpdateFailure {
  const isOfRelease =
    error instanceof AppUpdateManifestError ||
    error instanceof BetaUpdateManifestError ||
    error instanceof AppUpdateVerificationError;
  const code = isOfRelease ? error.code : 'UPDATE_CHECK_FAILED';
  const sentence = sentenceOf(error) ?? UNEXPLAINED;
  const unexplained = channel === 'beta-test' ? updateFailures.betaNotChecked : updateFailures.notChecked;
  const detail = sentence === UNEXPLAINED ? unexplained : sentence;
  return { phase: PHASES[code] ?? 'verification-failed', code, detail };
}
