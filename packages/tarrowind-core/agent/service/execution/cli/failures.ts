/** What can go wrong with a CLI task, and how each ends its run. */
import { codedError, failureFacts, isCliSignInRefusal, nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import type { GuardLimit } from '@tarrowind/shared/agent/views/run-status.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';

/**
 * Every ending except `completed` and `aborted` must carry a sentence to show, and `limited` must
 * also name the guard that was reached.
 */
export type CliEnding =
  | { state: 'completed' }
  | { state: 'limited'; error: Sentence; limit: GuardLimit }
  | { state: 'aborted'; error?: Sentence }
  | { state: 'needs_attention'; error: Sentence };

export const OUT_OF_TIME: CliEnding = {
  state: 'limited',
  limit: 'time',
  error: taskFailures.cliOutOfTime,
};

export const STOP_UNCONFIRMED: CliEnding = {
  state: 'needs_attention',
  error: taskFailures.cliStopUnconfirmed,
};

/**
 * Two failures share this code, so `reason` has to tell them apart: `displayLimit` sets 'output'
 * and `turnLimit` sets 'turns'. `endingOfFailure` depends on that pair.
 */
const LIMIT = 'NATIVE_CLI_OUTPUT_LIMIT';
const FAILED = 'NATIVE_CLI_FAILED';

export const cliFailures = {
  displayLimit: () =>
    codedError(LIMIT, 'CLI task output reached its display limit. Review the saved output before starting more work.', {
      reason: 'output',
    }),
  turnLimit: () => codedError(LIMIT, taskFailures.cliOutOfTurns, { reason: 'turns' }),
  signInRefused: () => codedError('NATIVE_CLI_SIGN_IN', 'The CLI’s provider refused its saved sign-in.'),
  problem: () =>
    codedError(
      FAILED,
      'The CLI reported a problem or an unsupported request. Review its output and sign-in before starting another task.',
    ),
  incomplete: () =>
    codedError(FAILED, 'The CLI did not complete this task. Review its output before starting another task.'),
};

/** For a failure that was not the run's own stop. */
export function endingOfFailure(failure: unknown, provider: string): CliEnding {
  const { code, reason } = failureFacts(failure);
  // This has to come before the general check on LIMIT below, which would report a run that is out
  // of turns as one with too much output.
  if (code === LIMIT && reason === 'turns') {
    return { state: 'limited', error: taskFailures.cliOutOfTurns, limit: 'turns' };
  }
  // A refused sign-in is reduced to its code and the provider, so that the message can be chosen
  // for that provider. Any other failure is passed on whole.
  const error = nativeErrorMessage(isCliSignInRefusal(failure) ? { code, provider } : failure);
  // With 'turns' handled above, any other reason under this code, even a missing one, ends as an
  // output limit.
  if (code === LIMIT) return { state: 'limited', error, limit: 'output' };
  // What nobody else explains was the CLI's, such as a start that failed.
  return {
    state: 'needs_attention',
    error: error === taskFailures.unexplained ? nativeCodeMessages.NATIVE_CLI_FAILED : error,
  };
}
