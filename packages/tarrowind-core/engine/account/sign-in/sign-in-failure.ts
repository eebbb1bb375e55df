import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';

const TEXT_BY_CODE = {
  'account-setup-required': signInFailures.accountMissing,
  'api-rejected': signInFailures.unreachable,
  'identity-mismatch': signInFailures.notSaved,
  'publication-failed': signInFailures.notSaved,
};

const { wrongClock, untrustedNetwork, proxyClosed, diskFull, signInEnded } = appFailures;
const REMEDIES = [wrongClock, untrustedNetwork, proxyClosed, diskFull, signInEnded, signInFailures.unconfirmed];

/** The user proved who they are, but this computer could not be set up for their account. */
export class LoginBootstrapError extends Failure {
  override readonly name = 'LoginBootstrapError';
  readonly code: keyof typeof TEXT_BY_CODE;

  constructor(code: keyof typeof TEXT_BY_CODE, message: string, options?: ErrorOptions) {
    super(remedyOf(options?.cause) ?? TEXT_BY_CODE[code], message, options);
    this.code = code;
  }
}

/** What the sign-in window says about a failure. */
export function signInFailureText(failure: unknown): Sentence {
  if (failure instanceof LoginBootstrapError) return failure.sentence;
  return remedyOf(failure) ?? signInFailures.incomplete;
}

/** What a failure itself says, where that helps more than the texts here. */
function remedyOf(failure: unknown): Sentence | undefined {
  const sentence = sentenceOf(failure);
  return REMEDIES.find((remedy) => remedy === sentence);
}
