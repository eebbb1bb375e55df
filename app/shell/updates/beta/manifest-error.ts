/*
 * Gives each failure of the Beta check a code for the program and a sentence for the person. An
 * explicit sentence wins over the one tied to the code, and codes without either fall back to
 * betaUnverified.
 */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';

type Code = 'UNSAFE_URL' | 'NETWORK_ERROR' | 'RELEASE_NOT_PUBLISHED' | 'MANIFEST_TOO_LARGE' | 'INVALID_MANIFEST';

const SENTENCES: Partial<Record<Code, Sentence>> = {
  NETWORK_ERROR: updateFailures.betaNotChecked,
  RELEASE_NOT_PUBLISHED: updateFailures.betaUnpublished,
};

/** Why there is no Beta to offer. */
export class BetaUpdateManifestError extends Failure {
  override readonly name = 'BetaUpdateManifestError';
  readonly code: Code;

  constructor(code: Code, message: string, options: ErrorOptions & { sentence?: Sentence } = {}) {
    super(options.sentence ?? SENTENCES[code] ?? updateFailures.betaUnverified, message, options);
    this.code = code;
  }
}
