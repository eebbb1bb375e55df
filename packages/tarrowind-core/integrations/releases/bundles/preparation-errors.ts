/*
 * Turns failed checks into errors that carry a code and a class name for the agent concerned.
 * `REFUSALS` holds the class and the codes of each agent, `preparationError` picks from it, and
 * `checkingBundle` does so for whatever a group of checks throws.
 */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { IdeHostId } from '../artifact-allowlist.ts';

class ArtifactPreparationError extends Failure {
  readonly code: string;

  constructor(code: string, message: string) {
    // The ending of the code picks the failure: `CURSOR_ARTIFACT_MISSING` counts as a missing
    // release, `INVALID_CURSOR_BUNDLE` as an untrusted one. Renaming a code can change that.
    super(/MISSING$/.test(code) ? pluginFailures.releaseMissing : pluginFailures.releaseUntrusted, message);
    this.code = code;
  }
}

export class CursorArtifactPreparationError extends ArtifactPreparationError {
  override readonly name = 'CursorArtifactPreparationError';
}

export class AntigravityArtifactPreparationError extends ArtifactPreparationError {
  override readonly name = 'AntigravityArtifactPreparationError';
}

const REFUSALS = {
  cursor: {
    Refusal: CursorArtifactPreparationError,
    missing: 'CURSOR_ARTIFACT_MISSING',
    sizeRequired: 'CURSOR_ARTIFACT_SIZE_REQUIRED',
    invalid: 'INVALID_CURSOR_BUNDLE',
  },
  antigravity: {
    Refusal: AntigravityArtifactPreparationError,
    missing: 'ANTIGRAVITY_ARTIFACT_MISSING',
    sizeRequired: 'ANTIGRAVITY_ARTIFACT_SIZE_REQUIRED',
    invalid: 'INVALID_ANTIGRAVITY_BUNDLE',
  },
};

export function preparationError(
  host: IdeHostId,
  kind: 'missing' | 'sizeRequired' | 'invalid',
  message: string,
): Failure {
  return new REFUSALS[host].Refusal(REFUSALS[host][kind], message);
}

/** Runs checks that throw plain errors, and fails as that agent's invalid bundle. */
export function checkingBundle<T>(host: IdeHostId, checks: () => T): T {
  try {
    return checks();
  } catch (error) {
    // Only the message of the first error survives. The checks must be synchronous, as a rejected
    // promise would escape this catch.
    throw preparationError(host, 'invalid', errorMessage(error));
  }
}
