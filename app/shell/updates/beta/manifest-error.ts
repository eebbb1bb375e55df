type Code = 'UNSAFE_URL' | 'NETWORK_ERROR' | 'RELEASE_NOT_PUBLISHED' | 'MANIFEST_TOO_LARGE' | 'INVALID_MANIFEST';

/** Why there is no Beta to offer. */
export class BetaUpdateManifestError extends Error {
  override readonly name = 'BetaUpdateManifestError';
  readonly code: Code;

  constructor(code: Code, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
