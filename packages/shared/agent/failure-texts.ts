/** The fixed sentences in which a run's failures are told. Refused window requests have others (`host-code-messages`). */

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
export type ContextStage = keyof typeof contextStageLabels;

/** By the code in a refusal of the service's inventory and session endpoints. */
export const inventoryFailureMessages = {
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
};

export const resolverFailureMessages = {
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
};

/** The codes whose sentence depends on nothing else. */
export const nativeCodeMessages = {
  NATIVE_RUN_UNAVAILABLE:
    'No saved task status is available in this account and project folder. This does not confirm whether the task ran. Keep the original task for review; do not repeat it as a new task.',
  NATIVE_CLI_WORKSPACE_BUSY:
    'Another CLI agent is editing this working tree. Wait for it to finish or stop it before starting this task.',
  NATIVE_CLI_UNAVAILABLE:
    'The selected CLI is unavailable or not signed in. Check its installation and sign-in in the current Tarrowind profile.',
  NATIVE_CLI_READ_ONLY:
    'Read-only mode is on. CLI coding agents can edit files and run integrations. Use a model connection or turn off Read-only mode before running this CLI agent.',
  NATIVE_CLI_MODEL: 'Refresh the CLI model list and choose a supported model and effort.',
  NATIVE_CLI_FAILED:
    'The CLI could not complete this task. Review the output, sign-in, and its normal permissions before starting another task.',
  NATIVE_CLI_CONTEXT_LIMIT:
    'The task and its required context exceed the CLI input limit. Shorten the task or project context.',
  NATIVE_CLI_OUTPUT_LIMIT: 'The CLI task reached its output limit. Review the saved output and any file changes.',
  NATIVE_PRIVATE_MODE:
    'Private mode is on. Vextal Agent preview saves local task history, so native tasks are unavailable until Private mode is off.',
  NATIVE_CAPTURE_POLICY_UNAVAILABLE:
    'Vextal Agent could not verify Private or Read-only mode. Refresh before running a task.',
  NATIVE_READ_ONLY: 'Read-only mode is on. Start a task without permission to write team memory.',
  NATIVE_SIGN_IN_REQUIRED: 'Sign in to Vextal again in this Tarrowind profile before running a native agent task.',
  NATIVE_PROJECT_REQUIRED: 'Link this folder to a project in your current Vextal account to use Vextal Agent.',
  NATIVE_ACCOUNT_MISMATCH:
    'Your signed-in user does not have access to the account linked to this folder. Sign in with an authorized user or review the project link.',
  NATIVE_PROJECT_UNAVAILABLE:
    'This folder’s linked project is no longer available in its Vextal account. Review the project link.',
  NATIVE_PROJECT_CONFLICT:
    'This folder’s project link is conflicting or changed during the check. Review the project link and refresh.',
  NATIVE_SCHEMA_UNAVAILABLE:
    'Vextal Agent server support is not ready. Apply the native agent backend migrations before running a task.',
};
export type NativeCode = keyof typeof nativeCodeMessages;

export const statusMessages: Record<number, string> = {
  401: 'Sign in to Vextal again before running a native agent task.',
  403: 'Your account does not have access to this native agent operation.',
  404: 'Vextal Agent server support is not available on this server. Update or deploy the native agent backend before running a task.',
  423: 'The workspace capture policy blocked this native agent operation. Check Private or Read-only mode.',
};
export const otherStatusMessage =
  'Vextal Agent could not reach its server support. Check your connection and try again.';

export const fallbackMessage =
  'Native run stopped. Check identity, endpoint approval and context availability before resuming.';
