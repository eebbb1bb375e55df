/*
 * Turns the state of one folder into a readiness value with a message. It opens the folder, stops
 * if the policy finds private mode, asks the service for its status, and checks the folder again
 * before it answers. Whatever throws on the way ends in the one catch, where `stateOf` picks the
 * state from the failure's code or status.
 */
import { failureFacts, nativeErrorMessage, nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import type { AgentReadiness } from '@tarrowind/shared/agent/views/readiness.ts';
import { nativeCodeMessages } from '@tarrowind/shared/failures/tasks.ts';
import { isKeyOf, isRecord } from '@tarrowind/shared/json.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { isRetryableError } from '../../retry.ts';
import type { Ground } from './ground.ts';

const READY = 'Vextal Agent server support is available. Choose a coding agent or model connection to run a task.';
const PROJECT_STATES = {
  NATIVE_PROJECT_REQUIRED: 'project-required',
  NATIVE_ACCOUNT_MISMATCH: 'account-mismatch',
  NATIVE_PROJECT_UNAVAILABLE: 'project-unavailable',
  NATIVE_PROJECT_CONFLICT: 'project-conflict',
} as const;

/** Whether tasks can run in a folder, and if not, why. Never fails. */
export async function readiness({ folders, policy }: Ground, cwd: string): Promise<AgentReadiness> {
  try {
    const { identity, check } = await folders.open(cwd);
    if (policy.suspendIfPrivate(identity)) return privateMode(identity);
    const reply = await identity.request('/agent/native/status', undefined, 'GET');
    if (
      !isRecord(reply) ||
      reply.ready !== true ||
      !isRecord(reply.capabilities) ||
      reply.capabilities.harness !== true
    ) {
      return { state: 'server-update-required', message: nativeCodeMessages.NATIVE_SCHEMA_UNAVAILABLE };
    }
    // The identity or the private mode may have changed while the service was asked, so both are
    // looked at again, and the context comes from the newer identity.
    const now = await check();
    return policy.suspendIfPrivate(now) ? privateMode(now) : { state: 'ready', message: READY, context: now.context };
  } catch (cause) {
    // An outage has many forms and one sentence.
    const failure = isRetryableError(cause) ? nativeStatusError(503) : cause;
    return { state: stateOf(failure), message: nativeErrorMessage(failure) };
  }
}

function privateMode({ context }: FolderIdentity): AgentReadiness {
  return { state: 'private-mode', message: nativeCodeMessages.NATIVE_PRIVATE_MODE, context };
}

function stateOf(failure: unknown): AgentReadiness['state'] {
  const { code, status } = failureFacts(failure);
  // A project code wins over the status: a 404 with NATIVE_PROJECT_REQUIRED gives
  // 'project-required', not 'server-update-required'.
  if (isKeyOf(PROJECT_STATES, code)) return PROJECT_STATES[code];
  if (status === 404 || code === 'NATIVE_SCHEMA_UNAVAILABLE') return 'server-update-required';
  if (status === 401 || code === 'NATIVE_SIGN_IN_REQUIRED') return 'sign-in-required';
  return status === 403 ? 'unavailable' : 'server-unavailable';
}
