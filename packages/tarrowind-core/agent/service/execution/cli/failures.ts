/** What can go wrong with a CLI task, and how each ends its run. */
import { codedError, failureFacts, isCliSignInRefusal, nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import type { GuardLimit } from '@tarrowind/shared/agent/views/run-status.ts';

export type CliEnding =
  | { state: 'completed' }
  | { state: 'limited'; error: string; limit: GuardLimit }
  | { state: 'aborted' | 'needs_attention'; error: string };

export const OUT_OF_TIME: CliEnding = {
  state: 'limited',
  limit: 'time',
  error: 'This CLI task reached its configured time limit. Review the output and any file changes before continuing.',
};

export const STOP_UNCONFIRMED: CliEnding = {
  state: 'needs_attention',
  error: 'The CLI process did not confirm it stopped. Review the running CLI before starting more work in this folder.',
};

const LIMIT = 'NATIVE_CLI_OUTPUT_LIMIT';
const FAILED = 'NATIVE_CLI_FAILED';

export const cliFailures = {
  displayLimit: () =>
    codedError(LIMIT, 'CLI task output reached its display limit. Review the saved output before starting more work.', {
      reason: 'output',
    }),
  turnLimit: () =>
    codedError(LIMIT, 'The CLI reached its turn limit. Review the partial answer and file changes.', {
      reason: 'turns',
    }),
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
  const error = nativeErrorMessage(isCliSignInRefusal(failure) ? { code, provider } : failure);
  if (code === LIMIT) return { state: 'limited', error, limit: reason === 'turns' ? 'turns' : 'output' };
  return { state: 'needs_attention', error };
}
