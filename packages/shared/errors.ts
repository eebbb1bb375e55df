import { isRecord } from './json.ts';

/** The message of whatever was thrown. */
export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The stack of whatever was thrown, else its message. */
export function failureText(failure: unknown): string {
  return (failure instanceof Error && failure.stack) || errorMessage(failure);
}

/** The machine code of whatever was thrown, such as "ENOENT", when it has one. */
export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}

const MAX_CAUSE_LINKS = 5;

/** The machine codes of a failure and its causes, the outermost first. */
export function codesOf(failure: unknown): string[] {
  const codes: string[] = [];
  for (let [link, depth] = [failure, 0]; isRecord(link) && depth <= MAX_CAUSE_LINKS; link = link.cause, depth++) {
    if (typeof link.code === 'string') codes.push(link.code);
  }
  return codes;
}
