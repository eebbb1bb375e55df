/*
 * Defines the one error type for a refused or unavailable update manifest. The code is for
 * programs, the message gives the detail, and the sentence passed to `Failure` is chosen from the
 * code unless the caller supplies one.
 */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';

export type AppUpdateManifestErrorCode =
  | 'INVALID_MANIFEST'
  | 'EXPIRED_MANIFEST'
  | 'UNKNOWN_SIGNING_KEY'
  | 'INVALID_SIGNATURE'
  | 'UNSAFE_URL'
  | 'NETWORK_ERROR'
  | 'RELEASE_NOT_PUBLISHED'
  | 'MANIFEST_TOO_LARGE';

/**
 * Partial on purpose of the lookup below: a code without an entry falls back to
 * `releaseUnverified`.
 */
const SENTENCES: Partial<Record<AppUpdateManifestErrorCode, Sentence>> = {
  EXPIRED_MANIFEST: updateFailures.releaseOutOfDate,
  NETWORK_ERROR: updateFailures.notChecked,
  RELEASE_NOT_PUBLISHED: updateFailures.unpublished,
};

/** Why there is no release to offer. Every code but NETWORK_ERROR and RELEASE_NOT_PUBLISHED means it is not trusted. */
export class AppUpdateManifestError extends Failure {
  override readonly name = 'AppUpdateManifestError';
  readonly code: AppUpdateManifestErrorCode;

  /**
   * An explicit sentence wins over the one for the code. The time check uses this to report a
   * publication time in the future as INVALID_MANIFEST with the out-of-date sentence.
   */
  constructor(code: AppUpdateManifestErrorCode, message: string, options: ErrorOptions & { sentence?: Sentence } = {}) {
    super(options.sentence ?? SENTENCES[code] ?? updateFailures.releaseUnverified, message, options);
    this.code = code;
  }
}

export function invalidManifest(message: string, options?: ErrorOptions): AppUpdateManifestError {
  return new AppUpdateManifestError('INVALID_MANIFEST', message, options);
}
