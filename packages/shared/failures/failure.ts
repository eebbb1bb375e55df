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

  /** @param sentence `UNEXPLAINED` for what no person can act on, and for what only its cause explains */
  constructor(sentence: Sentence, message: string = sentence, options?: ErrorOptions) {
    super(message, options);
    this.sentence = sentence;
  }
}

const OF_SYSTEM = {
  EACCES: appFailures.notPermitted,
  EPERM: appFailures.notPermitted,
  EROFS: appFailures.notPermitted,
  ENOSPC: appFailures.diskFull,
  EDQUOT: appFailures.diskFull,
};

/** What a person may be told of whatever was thrown. Its words never count; a foreign program's are left to the windows. */
export function sentenceOf(failure: unknown): Sentence | undefined {
  if (!(failure instanceof Error)) return undefined;
  if (!(failure instanceof Failure))
    return 'code' in failure && isKeyOf(OF_SYSTEM, failure.code) ? OF_SYSTEM[failure.code] : undefined;
  return failure.sentence === UNEXPLAINED ? (sentenceOf(failure.cause) ?? UNEXPLAINED) : failure.sentence;
}

/** The same, but nothing for a failure that nobody explains: for where another sentence then serves better. */
export function explanationOf(failure: unknown): Sentence | undefined {
  const sentence = sentenceOf(failure);
  return sentence === UNEXPLAINED ? undefined : sentence;
}
