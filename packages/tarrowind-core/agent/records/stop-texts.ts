/** Why a run stopped, where no more precise sentence is known. */

export const connectionTurnFailedText =
  'The model connection did not complete this turn. Review the connection before starting more work.';

/**
 * The words promise that nothing in the reply was acted on, so this text fits a stop that comes
 * before any call in that reply has run.
 */
export const unreadableReplyText =
  'The model’s reply could not be read as a valid answer or tool call, so nothing in it was acted on. The model may not handle this task’s tools reliably. Review this task, then start again or choose another model.';

/**
 * Unlike an unreadable reply, the reply itself may have been fine here: what is missing is proof
 * that the turn was saved.
 */
export const unsavedTurnText =
  'The model replied, but this computer could not confirm it saved that turn, so nothing in the reply was acted on. Check this computer’s connection to Vextal and its storage, then review this task before starting more work.';

/**
 * True only after several attempts, each answered with what was wrong, and with none of those
 * calls run. One malformed call does not justify it.
 */
export const invalidToolCallsText =
  'The model could not form a valid call to one of this task’s tools, although it was told what was wrong each time, so the task stopped. None of those calls was run. The model may not handle this task’s tools reliably. Review this task, then start again or choose another model.';

export const repeatedExchangeMessage =
  'This task and another agent kept exchanging the same messages or results with nothing new, so the task was stopped. Review the saved work before starting again.';

export const didNotCompleteText =
  'This task did not complete. Review its connection, saved output and limits before starting more work.';
