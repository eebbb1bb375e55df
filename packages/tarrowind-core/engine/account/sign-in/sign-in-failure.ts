const NOT_SAVED = 'Sign-in could not be saved safely. Restart Tarrowind and try again.';
const TEXT_BY_CODE = {
  'account-setup-required': 'Finish Vextal account setup in your browser, then try again.',
  'api-rejected': 'Sign-in could not reach Vextal. Check your connection and try again.',
  'identity-mismatch': NOT_SAVED,
  'publication-failed': NOT_SAVED,
};

/** The user proved who they are, but this computer could not be set up for their account. */
export class LoginBootstrapError extends Error {
  override readonly name = 'LoginBootstrapError';
  readonly code: keyof typeof TEXT_BY_CODE;

  constructor(code: keyof typeof TEXT_BY_CODE, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** What the sign-in window says about a failure. */
export function signInFailureText(failure: unknown): string {
  if (failure instanceof LoginBootstrapError) return TEXT_BY_CODE[failure.code];
  return 'Sign-in could not be completed. Check your connection and try again.';
}
