/** How a failure gets from the place that knows its cause into a plan, a result or an inspection. */
import type { IntegrationHostId, ToldFailure } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { type CommandResult, failureResult } from './runtime/command-runner.ts';

/** An agent's program failed, and only its own words tell why. */
class ProgramFailure extends Failure {
  readonly agentWords: string;

  constructor(message: string, agentWords: string) {
    super(UNEXPLAINED, message);
    this.agentWords = agentWords;
  }
}

/** For a record: what the first of the failure's causes says that says anything. */
export function toldOf(failure: unknown): ToldFailure {
  if (failure instanceof ProgramFailure) return { agentWords: failure.agentWords };
  const sentence = sentenceOf(failure) ?? UNEXPLAINED;
  const cause = sentence === UNEXPLAINED && isRecord(failure) && failure.cause;
  return cause ? toldOf(cause) : { sentence };
}

/** What another record was told, for one more. */
export function toldIn({ sentence, agentWords }: ToldFailure): ToldFailure {
  return { ...(sentence && { sentence }), ...(agentWords && { agentWords }) };
}

/** Adds what the failure kept from being done, for the log, and what a person reads `otherwise`: if no cause says it. */
export function because(what: string, cause: unknown, otherwise: Sentence = UNEXPLAINED): Failure {
  const sentence = toldOf(cause).sentence === UNEXPLAINED ? otherwise : UNEXPLAINED;
  return new Failure(sentence, `${what}: ${errorMessage(cause)}`, { cause });
}

/** For `catch`: fails as before, with a sentence for a person. It is `otherwise` if no cause says one. */
export function telling(otherwise: Sentence): (cause: unknown) => never {
  return (cause) => {
    const { sentence = UNEXPLAINED } = toldOf(cause);
    throw new Failure(sentence === UNEXPLAINED ? otherwise : sentence, errorMessage(cause), { cause });
  };
}

/** Analyzes a file of an agent in which the user has settings too. */
export function analyzing<Analysis>(hostId: IntegrationHostId, file: string, analyze: () => Analysis): Analysis {
  try {
    return analyze();
  } catch (error) {
    return telling(settingsInTheWay.of({ agent: codingAgentNames[hostId], file }))(error);
  }
}

/** What to tell of a command that failed: its own words if it had any. */
export function commandFailureText({ exitCode, stdout, stderr, errorCode }: CommandResult): string {
  return stderr.trim() || stdout.trim() || errorCode || `exit code ${exitCode}`;
}

/** The failure of which a result or another record tells, for one more record. */
export function failureOf({ sentence, agentWords = '' }: ToldFailure, message: string): Failure {
  return sentence ? new Failure(sentence, message) : new ProgramFailure(message, agentWords);
}

/** The result of a step of ours that failed. */
export function failedStep(error: unknown, code?: string, more = ''): CommandResult {
  return { ...failureResult(errorMessage(error) + more, code), ...toldOf(error) };
}
