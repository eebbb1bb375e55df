import { errorMessage } from '@tarrowind/shared/errors.ts';

const ABSOLUTE_PATH = /[ '(](\/|[A-Za-z]:\\|\\\\)/;

/** For `catch`: ends a refusal with the path that the user has to look at, unless it names one already. */
export function namePath(path: string): (cause: unknown) => never {
  return (cause) => {
    const message = errorMessage(cause);
    throw ABSOLUTE_PATH.test(message) ? cause : new Error(`${message}: ${path}`, { cause });
  };
}
