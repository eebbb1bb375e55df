/** How a failure gets from the place that knows its cause into a plan, a result or an inspection. */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { adviceFor } from '@tarrowind/shared/failures/program-advice.ts';
import { programWords } from '@tarrowind/shared/failures/program-words.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { pathOf } from './files/path-failure.ts';
import { type CommandResult, failureResult } from './runtime/command-runner.ts';

/** What to tell of a failure in a record. */
export function toldOf(failure: unknown, otherwise: Sentence = UNEXPLAINED): Sentence {
  return sentenceOf(failure) ?? otherwise;
}

/** Adds what the failure kept from being done, for the log. */
export function because(what: string, cause: unknown, otherwise?: Sentence): Failure {
  return new Failure(toldOf(cause, otherwise), `${what}: ${errorMessage(cause)}`, { cause });
}

/** For `catch`: fails as before, with a sentence for a person. */
export function telling(otherwise: Sentence): (cause: unknown) => never {
  return (cause) => {
    throw new Failure(toldOf(cause, otherwise), errorMessage(cause), { cause });
  };
}

export function commandFailureText({ exitCode, stdout, stderr, errorCode }: CommandResult): string {
  return stderr.trim() || stdout.trim() || errorCode || `exit code ${exitCode}`;
}

/** For a command that failed, or a step of ours. Where an agent's program failed, only its own words tell why. */
export function failureOf(hostId: IntegrationHostId, result: CommandResult, message: string): Failure {
  const sentence = result.errorCode === 'ETIMEDOUT' ? pluginFailures.tookTooLong : result.sentence;
  const told = sentence ?? adviceFor(programWords(commandFailureText(result)), hostId) ?? UNEXPLAINED;
  return new Failure(told, message, result.path === undefined ? {} : { path: result.path });
}

/** The result of a step of ours that failed. */
export function failedStep(error: unknown, code?: string, more = ''): CommandResult {
  const path = pathOf(error);
  return { ...failureResult(errorMessage(error) + more, code), sentence: toldOf(error), ...(path && { path }) };
}
