import { isAbsolute } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';

/**
 * A refusal because of what stands at a path, which its owner may have to see to. The log gets the path too.
 *
 * @example throw new PathFailure('Cursor legacy file is unsafe', path)
 */
export class PathFailure extends Failure {
  constructor(what: string, path: string, options: ErrorOptions & { sentence?: Sentence } = {}) {
    super(options.sentence ?? UNEXPLAINED, `${what}: ${path}`, { ...options, path });
  }
}

/** The path that a failure, or else its cause, is about. The system's own errors carry theirs likewise. */
export function pathOf(failure: unknown): string | undefined {
  if (!(failure instanceof Error)) return undefined;
  if ('path' in failure && typeof failure.path === 'string' && isAbsolute(failure.path)) return failure.path;
  const causes: unknown[] = failure instanceof AggregateError ? failure.errors : [failure.cause];
  return causes.map(pathOf).find((path) => path !== undefined);
}

/** For `catch`: a refusal is about this path, unless it is about another already. */
export function namePath(path: string): (cause: unknown) => never {
  return (cause) => {
    throw pathOf(cause) ? cause : new PathFailure(errorMessage(cause), path, { cause });
  };
}
