export type AppUpdateManifestErrorCode =
  | 'INVALID_MANIFEST'
  | 'EXPIRED_MANIFEST'
  | 'UNKNOWN_SIGNING_KEY'
  | 'INVALID_SIGNATURE'
  | 'UNSAFE_URL'
  | 'NETWORK_ERROR'
  | 'RELEASE_NOT_PUBLISHED'
  | 'MANIFEST_TOO_LARGE';

/** Why there is no release to offer. Every code but NETWORK_ERROR and RELEASE_NOT_PUBLISHED means it is not trusted. */
export class AppUpdateManifestError extends Error {
  override readonly name = 'AppUpdateManifestError';
  readonly code: AppUpdateManifestErrorCode;

  constructor(code: AppUpdateManifestErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export function invalidManifest(message: string, options?: ErrorOptions): AppUpdateManifestError {
  return new AppUpdateManifestError('INVALID_MANIFEST', message, options);
}
