import { isKeyOf } from '../json.ts';
import { appFailures, UNEXPLAINED } from './app.ts';
import type { Sentence } from './sentence.ts';

/**
 * A failure that knows what a person should read of it. Its message is for the log and for programs, and may name a
 * folder: no window ever sees it.
 *
 * @example throw new Failure(projectFailures.gitUnreadable, `Cannot safely link ${folder}.`)
 */
export class Failure extends Error {
  readonly sentence: Sentence;
  /** The file or folder that it is about. */
  readonly path: string | undefined;

  /** @param sentence `UNEXPLAINED` for what no person can act on, and for what only its cause explains */
  constructor(sentence: Sentence, message: string = sentence, options?: ErrorOptions & { path?: string }) {
    super(message, options);
    this.sentence = sentence;
    this.path = options?.path;
  }
}

const OF_SYSTEM = {
  EACCES: appFailures.notPermitted,
  EPERM: appFailures.notPermitted,
  EROFS: appFailures.notPermitted,
  ENOSPC: appFailures.diskFull,
  EDQUOT: appFailures.diskFull,
  // Later builds have removed a part that this one had still to load.
  ERR_MODULE_NOT_FOUND: appFailures.replaced,
};

/** What a person may be told of whatever was thrown, or else of its cause. Its words never count. */
export function sentenceOf(failure: unknown): Sentence | undefined {
  if (!(failure instanceof Error)) return undefined;
  if (failure instanceof Failure && failure.sentence !== UNEXPLAINED) return failure.sentence;
  const code = 'code' in failure && failure.code;
  return isKeyOf(OF_SYSTEM, code) ? OF_SYSTEM[code] : sentenceOf(failure.cause);
}
