import { sentences } from './sentence.ts';

/** The fixed sentence of each failure code. The main process words its failures with them, and the windows show them. */

const savedDataUnreadable =
  'Tarrowind can’t open saved agents, tasks or pairings: this computer’s key store was replaced or reset, or their files are damaged. Nothing was deleted. Restore the earlier key store, then restart Tarrowind.';

/** The only failures of a request about paired devices or workflow roles. */
export const deviceCodeMessages = sentences({
  NATIVE_DEVICE_SERVICE_NOT_ENABLED:
    'Remote connections are not enabled on the Vextal service. Service setup must be completed before pairing.',
  NATIVE_DEVICE_SIGN_IN_REQUIRED: 'Sign in to Vextal in Tarrowind, then try this device connection again.',
  NATIVE_DEVICE_ACCESS_DENIED:
    'Your account does not have access to this device connection. Check the selected workspace and account access.',
  NATIVE_DEVICE_NOT_FOUND:
    'This device connection could not be found. Refresh paired devices. If it persists, check that Tarrowind and the Vextal service are up to date.',
  NATIVE_DEVICE_CHANGED:
    'The device connection changed. Refresh paired devices and review the current request before trying again.',
  NATIVE_DEVICE_PRIVATE_MODE:
    'Private or read-only mode is preventing this device request. Review the project and account privacy settings.',
  NATIVE_DEVICE_RATE_LIMITED: 'Too many device requests. Wait a moment before trying again.',
  NATIVE_DEVICE_SERVICE_UNAVAILABLE: 'The device connection service is unavailable. Try again later.',
  NATIVE_DEVICE_NETWORK_UNAVAILABLE:
    'Tarrowind could not reach the device connection service. Check this computer’s connection and try again.',
  NATIVE_DEVICE_TIMED_OUT: 'The device request timed out. Refresh to check its current state before trying again.',
  NATIVE_DEVICE_PROTECTED_STORAGE:
    'This computer’s protected storage is unavailable. Restart Tarrowind and allow access to its operating system key store if prompted.',
  NATIVE_DEVICE_STORAGE_UNREADABLE: savedDataUnreadable,
  NATIVE_DEVICE_PROJECT_REQUIRED: 'Link this folder to a Vextal project you can access before connecting devices.',
  NATIVE_DEVICE_PROJECT_CHANGED:
    'This folder’s project link changed or is unavailable. Review its project link and refresh.',
  NATIVE_DEVICE_UNAVAILABLE: 'Device request unavailable. Check your workspace and paired devices.',
  // Why a saved agent's model cannot take a workflow role.
  NATIVE_WORKFLOW_MODEL_REQUIRED: 'Choose a saved model for this agent before reviewing its Workflow role.',
  NATIVE_WORKFLOW_MODEL_CONNECTION_REQUIRED:
    'Open this agent’s Models settings, review its saved model connection, then try the Workflow review again.',
  NATIVE_WORKFLOW_MODEL_TOOLS_UNSUPPORTED:
    'This model does not support the tools needed for a Workflow role. Choose a model with tool support.',
  NATIVE_WORKFLOW_MODEL_CONTEXT_REQUIRED:
    'Open this agent’s Models settings and save a context size at least as large as its output limit, or lower the output limit to fit the model’s context. Then review the Workflow role again.',
  NATIVE_WORKFLOW_MODEL_OUTPUT_LIMIT:
    'Open this agent’s Models settings and set the output limit between 128 and 8,192 tokens. Then review the Workflow role again.',
  // Why a device can't be paired, approved or given a key.
  NATIVE_DEVICE_PAIRING_BEGUN:
    'An earlier pairing of this computer was not finished. Wait until ten minutes have passed since it began, then begin again.',
  NATIVE_DEVICE_PAIRING_NAME:
    'This computer’s pairing began under another name. Confirm the code that you were shown, or begin again under that name to see it. After ten minutes you can choose a new one.',
  NATIVE_DEVICE_PAIRING_CODE: 'That is not the confirmation code of this pairing. Type the code that is shown above.',
  NATIVE_DEVICE_PAIRING_EXPIRED: 'This confirmation code has expired. Begin pairing again.',
  NATIVE_DEVICE_FINGERPRINT:
    'That is not this device’s fingerprint. Check each group against the device. If they all agree, revoke the device and pair it again.',
  NATIVE_DEVICE_KEY_MISSING: 'No usable API key is saved for this model connection. Save its key in Models first.',
  NATIVE_DEVICE_KEY_CONNECTION: 'Approve the matching model connection in Models first.',
  // Why a role can't be set up as it was chosen.
  NATIVE_WORKFLOW_ROLE_EXISTS:
    'This agent already has this workflow role in this folder. Choose another agent or role, or stop and disable the earlier one first.',
  NATIVE_WORKFLOW_ROLES_FULL: 'This folder has as many workflow roles as it can hold. Stop and disable one first.',
  NATIVE_WORKFLOW_ROLE_CHANGED:
    'This workflow role changed, or can’t be run on this computer. Refresh paired devices, then choose a role again.',
  NATIVE_WORKFLOW_SKILL_CHANGED:
    'A skill of this workflow role was changed or archived since the role was made, or is too long. Update the role’s skills in Vextal, then choose its new revision.',
  NATIVE_WORKFLOW_ROLE_TOO_LONG:
    'This workflow role’s instructions and skills leave no room for a task. Shorten them or remove a skill in Vextal, then choose the role’s new revision.',
  NATIVE_WORKFLOW_AGENT_NOT_READY:
    'This agent is paused or not ready. Check it in Agents, then review the workflow role again.',
  NATIVE_WORKFLOW_MEMORY_REQUIRED:
    'This workflow role saves project memories, which this agent may not do. Turn on Remember in the agent’s settings, or choose another agent.',
  NATIVE_WORKFLOW_CHECK_FILE:
    'A required check has no usable test file. Choose a .test.mjs, .test.cjs or .test.js file of at most 1 MB inside this project.',
  NATIVE_WORKFLOW_RUNTIME_UNAVAILABLE:
    'Tarrowind’s included Node runtime, which runs the required checks, could not be prepared. Restart Tarrowind, then review the workflow role again.',
  NATIVE_WORKFLOW_REVIEW_EXPIRED: 'This review has expired or changed. Review the workflow access again.',
  // Why an approved role can't go on.
  NATIVE_WORKFLOW_SETUP_CHANGED:
    'The agent, model, paired device or check files this role was approved with changed or could not be read. Review them, then choose Retry. If they changed on purpose, stop and disable the role and approve it again.',
  NATIVE_WORKFLOW_CHECK_CHANGED:
    'A test file of this role’s required checks changed or is missing. Restore it, then choose Retry. If it changed on purpose, stop and disable the role and approve it again.',
  NATIVE_WORKFLOW_RUNTIME_CHANGED:
    'Tarrowind’s included Node runtime, which runs the required checks, changed since this role was approved. Stop and disable the role, then approve it again.',
  NATIVE_WORKFLOW_ACCESS_EXPIRED:
    'This role’s 24-hour approval has expired. Stop and disable it, then approve the role again.',
  NATIVE_WORKFLOW_ACCESS_MISSING:
    'This role’s saved access is missing from this computer’s protected storage. Stop and disable it, then approve the role again.',
  // Why a role may not receive another's tasks.
  NATIVE_RECEIVING_CHANGED: 'The receiving policy changed or is unavailable. Review the exact agents and limits again.',
  NATIVE_RECEIVING_CAPACITY:
    'Same-computer child tasks need capacity for at least two agents. Review the device task limit first.',
  NATIVE_RECEIVING_SAME_AGENT: 'An agent can’t receive tasks from itself. Choose two roles of different agents.',
  NATIVE_RECEIVING_CODING_AGENTS:
    'Two coding agents can’t work in the same folder at once, so neither can receive tasks from the other. Choose an agent with a saved model for one of the two.',
});
export type DeviceCode = keyof typeof deviceCodeMessages;

/** The failures of an agent request that the user can act on. */
export const agentCodeMessages = sentences({
  TARROWIND_PROTECTED_STORAGE_UNAVAILABLE:
    'This computer’s protected storage is unavailable. Restart Tarrowind and allow access to the operating system key store if prompted.',
  TARROWIND_PROTECTED_STORAGE_UNREADABLE: savedDataUnreadable,
  NATIVE_CAPTURE_POLICY_UNAVAILABLE: 'Privacy settings could not be verified. Refresh Vextal Agent and try again.',
  NATIVE_PRIVATE_MODE:
    'Private mode is on. Vextal Agent preview saves local task history, so native tasks are unavailable until Private mode is off.',
  NATIVE_READ_ONLY: 'Read-only mode is on. Start a task without permission to write team memory.',
  NATIVE_SIGN_IN_REQUIRED: 'Sign in to Vextal again in this Tarrowind profile before running a native agent task.',
  NATIVE_PROJECT_REQUIRED: 'Link this folder to a Vextal project you can access to use Vextal Agent.',
  NATIVE_ACCOUNT_MISMATCH:
    'Your signed-in user does not have access to the account linked to this folder. Sign in with an authorized user or review the project link.',
  NATIVE_PROJECT_UNAVAILABLE:
    'This folder’s linked project is no longer available in its Vextal account. Review the project link.',
  NATIVE_PROJECT_CONFLICT:
    'This folder’s project link is conflicting or changed during the check. Review the project link and refresh.',
  NATIVE_RUN_UNAVAILABLE:
    'No saved task status is available in this account and project folder. This does not confirm whether the task ran. Keep the original task for review; do not repeat it as a new task.',
  NATIVE_CLI_APPROVAL: 'Review this coding agent connection before saving it.',
  NATIVE_CLI_UNAVAILABLE:
    'The coding agent needs installation or sign-in in this Tarrowind profile. Check its connection and try again.',
  NATIVE_CLI_MODEL: 'Refresh the CLI model list and choose a supported model and effort.',
  NATIVE_CLI_READ_ONLY:
    'Read-only mode is on. Coding agents can edit project files; turn it off before starting a CLI task.',
  NATIVE_CLI_REVIEW: 'This coding task needs review. Check its saved result before starting another task.',
  NATIVE_CLI_CONTEXT_LIMIT:
    'This task exceeds the coding agent’s context limit. Shorten the task or start a new conversation.',
  NATIVE_CLI_WORKSPACE_BUSY:
    'Another coding agent is editing this working tree. Wait for it to finish or stop it before starting this task.',
  NATIVE_TASK_SLOTS_BUSY:
    'Every task slot on this computer is in use, so this task was not started. Wait for a task to finish or stop one, then retry.',
  NATIVE_AGENT_BUSY:
    'This agent is already running as many tasks as it allows, so this task was not started. Wait for its task to finish or stop it, then retry.',
  NATIVE_VIEW_CONFLICT:
    'A newer draft is already saved. Your text is still here. Reload the saved draft before replacing it.',
  NATIVE_VIEW_UNAVAILABLE:
    'The saved draft is unavailable for this project and account. Your current text has been kept.',
  NATIVE_CONTINUATION_UNAVAILABLE: 'The previous task is unavailable in this project and agent. Start a new task.',
  NATIVE_CONTINUATION_RUNNING: 'Wait for this task to finish before continuing.',
  NATIVE_CONTINUATION_UNCERTAIN: 'This task needs review before continuing. Start a new task instead.',
  NATIVE_CONTINUATION_MODEL: 'Continue with this conversation’s original model connection, or start a new task.',
  NATIVE_CONTINUATION_LIMIT: 'This conversation reached its history limit. Start a new task.',
  NATIVE_CONTINUATION_FORK: 'This task already has a follow-up. Open its latest turn.',
  NATIVE_KEY_INVALID:
    'This API key has dots or other characters that no key can have. Providers show a key in full only when it is made: create a new one, copy it whole and set it again.',
  NATIVE_CREDIT_UNAVAILABLE: 'Vextal credit funding is not available for this account.',
  NATIVE_CREDIT_CONSENT:
    'Vextal credits need your one-time agreement on this computer before a task can use them. Nothing was sent.',
  NATIVE_CREDIT_MODE:
    'This workspace is not paying with Vextal credits, so a credit-funded task cannot run. Nothing was sent, and Vextal did not switch to another way of paying.',
  NATIVE_CREDIT_LOCAL_ONLY:
    'This task is set to run only on local models. Vextal credits send the task to Vextal’s server and the model provider, so it was not started. Nothing was sent.',
  NATIVE_CREDIT_PRIVATE:
    'Private mode is on. Vextal credits send the task to Vextal’s server and the model provider, so it was not started. Nothing was sent.',
  NATIVE_CREDIT_REQUEST:
    'This task cannot use Vextal credits as set up. A credit-funded task runs one Anthropic model from Vextal’s list at its listed prices, with a cost limit above zero. Choose the model again in Models. Nothing was sent.',
  NATIVE_CREDIT_SESSION:
    'Vextal credits need a live connection to Vextal for this task, and one could not be opened. Nothing was sent. Check the connection, then start a new task.',
});

export const hostCodeMessages = sentences({ ...deviceCodeMessages, ...agentCodeMessages });
