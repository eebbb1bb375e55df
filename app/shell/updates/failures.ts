import { AppUpdateManifestError } from '@tarrowind/core/engine/release/manifest-error.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { BetaUpdateManifestError } from './beta/manifest-error.ts';

/** The feed or the downloaded file is not what the signed release says. */
export class AppUpdateVerificationError extends Failure {
  override readonly name = 'AppUpdateVerificationError';
  readonly code = 'UPDATE_VERIFICATION_FAILED';

  constructor(message: string, options?: ErrorOptions, sentence = updateFailures.feedUnverified) {
    super(sentence, message, options);
  }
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

/** @param unexplained what to say when the failure itself explains nothing */
export function classifyUpdateFailure(error: unknown, unexplained: Sentence): UpdateFailure {
  const isOfRelease =
    error instanceof AppUpdateManifestError ||
    error instanceof BetaUpdateManifestError ||
    error instanceof AppUpdateVerificationError;
  const code = isOfRelease ? error.code : 'UPDATE_CHECK_FAILED';
  return { phase: PHASES[code] ?? 'verification-failed', code, detail: sentenceOf(error) ?? unexplained };
}
