import type { Logger } from '../logging/logger.ts';
import { redactForLog } from '../logging/redact-for-log.ts';
import { UNEXPLAINED } from './app.ts';
import { sentenceOf } from './failure.ts';
import type { Sentence } from './sentence.ts';

/** For a failure that travels inside a record: its cause goes into the log, and its sentence into the record. */
export function told(log: Logger, what: string, failure: unknown): Sentence {
  log.warn(`${what}: ${redactForLog(failure)}`);
  return sentenceOf(failure) ?? UNEXPLAINED;
}
