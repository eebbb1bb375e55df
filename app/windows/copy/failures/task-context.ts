/**
 * Builds one regular expression out of lists of stage names and reason codes and tests a text
 * against it. The entries go into the pattern as they stand, so one with a character special to
 * regular expressions would have to be escaped.
 */
const contextStages = [
  'identity check',
  'saved context',
  'document list',
  'document list limit',
  'document read',
  'document account boundary',
  'document shape',
  'context storage',
  'context selection',
  'session registration',
  'session receipt',
  'context registration',
  'context receipt',
  'context formatting',
  'hosted context resolution',
  'resolver account boundary',
  'required context receipt',
  'selected context limit',
  'document version',
  'model admission',
  'usage reporting',
];

const receiptReasons = [
  'inventory_limit',
  'inventory_unavailable',
  'inventory_changed',
  'required_context_incomplete',
  'native_receipt_conflict',
  'native_receipt_unavailable',
];

const stage = `(?:${contextStages.join('|')})`;
const status = 'HTTP [45]\\d\\d';
/**
 * A reason code counts only after one of these two stages and a status: "model admission; HTTP
 * 409; inventory_limit" fits, "document read; HTTP 409; inventory_limit" does not.
 */
const refusedReceipt = `(?:model admission|usage reporting); ${status}; (?:${receiptReasons.join('|')})`;
const notPrepared = `could not be prepared \\((?:${stage}|${stage}; ${status}|${refusedReceipt})\\)`;
const timedOut = `timed out \\(${stage}\\)`;
const contextFailure = new RegExp(
  `^Task context (?:${notPrepared}|${timedOut})\\. Refresh the project and try again\\.$`,
);

/** Whether the text is, whole, one of the sentences that name the stage at which a task's context failed. */
export function isTaskContextMessage(text: string): boolean {
  return contextFailure.test(text);
}
