import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { explanationOf, Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';

const TEXT_BY_CODE = {
  'account-setup-required': signInFailures.accountMissing,
  'api-rejected': signInFailures.unreachable,
  'identity-mismatch': signInFailures.notSaved,
  'publication-failed': signInFailures.notSaved,
};

/** The user proved who they are, but this computer could not be set up for their account. */
export class LoginBootstrapError extends Failure {
  override readonly name = 'LoginBootstrapError';
  readonly code: keyof typeof TEXT_BY_CODE;

  constructor(code: keyof typeof TEXT_BY_CODE, message: string, options?: ErrorOptions) {
    const ofCause = code === 'account-setup-required' ? undefined : remedyOf(options?.cause);
    super(ofCause ?? TEXT_BY_CODE[code], message, options);
    this.code = code;
  }
}

/** What the sign-in window says about a failure. */
export function signInFailureText(failure: unknown): Sentence {
  return remedyOf(failure) ?? signInFailures.incomplete;
}

/** No restart and no other connection helps with a full disk. An outage is told together with what it held up. */
function remedyOf(failure: unknown): Sentence | undefined {
  const explanation = explanationOf(failure);
  return explanation === appFailures.outage ? undefined : explanation;
}
