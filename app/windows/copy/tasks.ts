/** Why an agent's task stopped or was held back. The records may come from a newer version of the app. */
import type { GuardLimit, RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { rowOf } from './row-of.ts';

/**
 * The two excluded reasons need a second field to choose their sentence, so nativeStopCause
 * handles them apart. For the others the compiler insists on a row.
 */
const stopCauseText: Record<Exclude<RunStopCause['reason'], 'access_changed' | 'guard_limit'>, string> = {
  usage_unconfirmed:
    'Usage for this task could not be confirmed with Vextal, so the task stopped. Restore the connection, then review the task before continuing.',
  context_changed:
    'The project’s context changed while the task was running, so it stopped before its next step. Review what it finished, then start a new task.',
  endpoint_unavailable:
    'The model connection did not answer or stopped answering, so the task stopped. Check that the model is running and reachable from this computer.',
  model_reply_unreadable:
    'The model’s reply could not be read as a valid answer or tool call, so the task stopped. Nothing in that reply was acted on. The model may not handle this task’s tools reliably. Review the task, then start again or choose another model.',
  turn_not_saved:
    'The model replied, but this computer could not confirm it saved the turn, so the task stopped. Nothing in that reply was acted on. Check this computer’s connection to Vextal and its storage, then review the task before continuing.',
  tool_call_invalid:
    'The model could not form a valid call to one of this task’s tools, although it was told what was wrong each time, so the task stopped. None of those calls was run. The model may not handle this task’s tools reliably. Review the task, then start again or choose another model.',
};

/**
 * Begins with a space because it is joined directly to a full stop. What follows it in a row must
 * bring its own space too.
 */
const accessChangeReview = ' Nothing more ran. Review what the task finished before starting again.';

/**
 * Keyed by the cause's detail, not its reason. A detail that is absent or unlisted finds no row
 * here, and nativeStopCause then uses a general sentence.
 */
const accessChangeStops: Record<NonNullable<RunStopCause['detail']>, string> = {
  signed_out: `This computer’s Vextal sign-in ended or was no longer accepted while the task was running, so the task stopped.${accessChangeReview} Sign in again first.`,
  access_revoked: `Vextal stopped accepting this task’s access to the account or project, so the task stopped.${accessChangeReview} Check that you still have access.`,
  project_boundary: `The task’s folder is no longer linked to the same Vextal account and project, so the task stopped.${accessChangeReview} Check the folder’s project link.`,
  session_closed: `The task’s session with Vextal was closed, so the task stopped.${accessChangeReview}`,
};

/**
 * Each row is a whole sentence with its full stop, since nativeStopCause adds another sentence
 * after it.
 */
const guardLimitStops: Record<GuardLimit, string> = {
  turns: 'The task reached its maximum number of model turns and stopped.',
  tokens: 'The task reached its total token limit and stopped.',
  cost: 'The task reached its cost limit and stopped.',
  repeated_steps: 'The task kept repeating the same step with the same result and was stopped.',
  time: 'The task reached its time limit and was stopped.',
  context_window: 'The task’s next request was larger than the model’s context window, so it stopped.',
  output: 'The task reached an output limit before it finished.',
};

/**
 * The same keys as in guardLimitStops, but worded as phrases that fit inside a sentence, as in
 * "80% of the total tokens limit".
 */
const guardLimitNames: Record<GuardLimit, string> = {
  turns: 'model turns',
  tokens: 'total tokens',
  cost: 'cost',
  repeated_steps: 'repeated steps',
  time: 'time',
  context_window: 'model context window',
  output: 'output length',
};

/**
 * Chooses a table by the reason, then a row by the detail or limit where the reason has one. For
 * example, guard_limit with the limit "cost" gives "The task reached its cost limit and stopped."
 * followed by the advice to review the saved work.
 */
export function nativeStopCause(cause: unknown): string {
  // Empty means there is no cause to tell of. A record with an unlisted reason is different: it
  // does report a stop, so it gets the sentence at the end.
  if (!isRecord(cause)) return '';
  // This reason and guard_limit have no row in stopCauseText. Without their own branches they
  // would be reported as not recognized.
  if (cause.reason === 'access_changed') {
    return (
      rowOf(accessChangeStops, cause.detail) ??
      `Access to Vextal changed while the task was running, so the task stopped.${accessChangeReview} Check the sign-in and the folder’s project link.`
    );
  }
  if (cause.reason === 'guard_limit') {
    // Even when the limit is missing or unlisted, the reason shows that some limit was reached, so
    // the sentence still says that much.
    const stop = rowOf(guardLimitStops, cause.limit) ?? 'The task reached one of its limits and stopped.';
    return `${stop} Review the saved work before raising a limit or starting again.`;
  }
  return (
    rowOf(stopCauseText, cause.reason) ??
    'This computer reported a stop cause this window does not recognize yet. Open the task to see why it stopped.'
  );
}

/** One sentence without its closing full stop. */
export function nativeGuardNotice(notice: unknown): string {
  if (!isRecord(notice)) return '';
  // Undefined for a missing or unlisted limit; each case that uses it then has its own wording for
  // that.
  const limit = rowOf(guardLimitNames, notice.limit);
  switch (notice.kind) {
    case 'budget_warning':
      // The ?? keeps a percentage of 0, which || would replace. A percentage of 40 reads "40%",
      // while 150 or 12.5 reads "at least 80%".
      return `Budget warning: ${whole(notice.percent, 100) ?? 'at least 80'}% of the ${limit ?? 'task'} limit is used`;
    case 'limit_reached':
      return `Limit reached: ${limit ?? 'a saved task limit'}. The task stopped`;
    case 'delegation_refused':
      // The two sentences differ in more than the name, "the delegation limit for cost" against "a
      // delegation limit", so a substitute word would not do.
      return limit
        ? `A delegated task was not started: the delegation limit for ${limit} was reached`
        : 'A delegated task was not started: a delegation limit was reached';
    case 'repeated_steps':
      // A count of 4 reads "4 times"; one above a million, or one that is no whole number, reads
      // "several times".
      return `No progress: the same step ran ${whole(notice.count, 1_000_000) ?? 'several'} times in a row with the same result. The task was stopped`;
    case 'lease_lost':
      return 'Claim lost: this computer’s claim on the assignment ran out or could not be renewed';
    case 'capacity_wait':
      return 'Waiting for capacity: another task holds this working folder, or every task slot on this computer is in use. Nothing has run yet';
    default:
      return 'This computer reported a guard notice this window does not recognize yet';
  }
}

/**
 * Gives the value back only if it is a whole number from 0 to the maximum, both included. Anything
 * else, including NaN, a numeric string or a fraction, gives undefined, so the caller can put
 * words in place of the number. It does not clamp: 150 with a maximum of 100 is undefined, not
 * 100.
 */
function whole(value: unknown, maximum: number): number | undefined {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 && value <= maximum ? value : undefined;
}
