/** Why a task's context could not be prepared, or its usage not reported. */
import { sentences, template } from './sentence.ts';

/** The stages of preparing a task's context, as they are named inside a sentence. */
export const contextStageLabels = {
  identity: 'identity check',
  cache: 'saved context',
  list: 'document list',
  listLimit: 'document list limit',
  document: 'document read',
  boundary: 'document account boundary',
  shape: 'document shape',
  storage: 'context storage',
  selection: 'context selection',
  session: 'session registration',
  sessionReceipt: 'session receipt',
  registration: 'context registration',
  contextReceipt: 'context receipt',
  compile: 'context formatting',
  resolve: 'hosted context resolution',
  resolveBoundary: 'resolver account boundary',
  resolveReceipt: 'required context receipt',
  contextLimit: 'selected context limit',
  version: 'document version',
  admission: 'model admission',
  usage: 'usage reporting',
};
/**
 * This is the union of the keys, such as 'listLimit', not of the labels. The sentences need the
 * label: 'document list limit' fits the pattern below, 'listLimit' doesn't, so look a stage up in
 * the table before filling a template. A new entry widens both this type and that pattern.
 */
export type ContextStage = keyof typeof contextStageLabels;

/** By the code in a refusal of the service's inventory and session endpoints. */
export const inventoryFailureMessages = sentences({
  inventory_limit:
    'Project context exceeds the server’s inventory limit. Server support needs updating before this task can run.',
  inventory_unavailable: 'Vextal could not verify all project context. Check server availability before trying again.',
  inventory_changed: 'Project context changed while loading. Refresh the project and try again.',
  required_context_incomplete:
    'Required project rules could not be loaded completely. Check project context before running this task.',
  native_receipt_conflict:
    'The context receipt conflicted with current project state. Refresh the project and try again.',
  native_receipt_unavailable:
    'Vextal could not save the context receipt. Check server availability before trying again.',
});

/** By the resolver's code. */
export const resolverFailureMessages = sentences({
  REQUEST_REJECTED: 'Vextal rejected the context request. Update Tarrowind before trying this task again.',
  RESOLVE_V2_UNAVAILABLE:
    'Hosted context is unavailable for this account or coding app. Check server support before trying again.',
  DEADLINE_EXCEEDED: 'Hosted context did not finish within its deadline. Try again after Vextal recovers.',
  DATABASE_TIMEOUT: 'The context database took too long to respond. Try again after Vextal recovers.',
  EMBEDDING_UNAVAILABLE: 'The context search dependency is unavailable. Try again after it recovers.',
  RESOLVE_CLAIM_ATTESTATION_FAILED:
    'Hosted context could not verify its account and policy. Refresh the project before trying again.',
  DATABASE_CALL_BUDGET_EXCEEDED:
    'Hosted context reached its database operation limit. Server support needs attention before trying again.',
  AUDIT_FAILED: 'Hosted context could not save its completion receipt. Try again after Vextal recovers.',
  RESOLVE_ID_CONFLICT: 'Hosted context found a conflicting request. Start a new task after reviewing this failure.',
  INVALID_PROJECT: 'Hosted context could not verify the selected project. Refresh the project before trying again.',
  RATE_LIMITED: 'Hosted context is temporarily rate limited. Wait before trying again.',
  SERVER_UNAVAILABLE: 'The hosted context server is temporarily unavailable. Try again after it recovers.',
  RESOLVE_FAILED: 'Hosted context could not be completed. Check Vextal availability before trying again.',
});

/**
 * The labels go into the pattern unescaped, so they must hold no characters that are special
 * there. The alternation also needs a group around it wherever something follows, or the rest
 * would belong to the last label alone. That 'document list' precedes 'document list limit' does
 * no harm, because matching backtracks to the longer label.
 */
const stage = Object.values(contextStageLabels).join('|');
/**
 * Covers the error statuses from 400 to 599: 'HTTP 503' fits, 'HTTP 302' doesn't. The backslashes
 * are doubled because this is a string that becomes part of a larger pattern.
 */
const status = 'HTTP [45]\\d\\d';
/**
 * A status followed by one inventory code, as in 'HTTP 409; inventory_changed'. A code added to
 * that table is accepted here by itself; the resolver's codes are not. In `notPrepared` this form
 * may follow only 'model admission' or 'usage reporting', which are spelled out there, so a
 * renamed label has to be changed in both places. In `usageUnconfirmed` the details bring their
 * own leading space and brackets, and may be an empty string.
 */
const refusal = `${status}; (?:${Object.keys(inventoryFailureMessages).join('|')})`;

/** The details name the stage, and what the service answered. */
export const contextFailures = {
  notPrepared: template('Task context could not be prepared ({details}). Refresh the project and try again.', {
    details: `(?:${stage})(?:; ${status})?|(?:model admission|usage reporting); ${refusal}`,
  }),
  timedOut: template('Task context timed out ({stage}). Refresh the project and try again.', { stage }),
  usageUnconfirmed: template(
    'Task usage could not be confirmed{details}. Keep this task for reconciliation; do not repeat it as a new task.',
    { details: `(?: \\((?:${status}|${refusal})\\))?` },
  ),
};
