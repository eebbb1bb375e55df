/** The coded failures of the local agent's work, and the one sentence in which each is told. */
import { codingAgentNames } from '../coding-agents.ts';
import { fieldsOf, isKeyOf } from '../json.ts';
import {
  contextStageLabels,
  fallbackMessage,
  inventoryFailureMessages,
  type NativeCode,
  nativeCodeMessages,
  otherStatusMessage,
  resolverFailureMessages,
  statusMessages,
} from './failure-texts.ts';

export type CodedError = Error & { code: string };

/** What a failure says of itself beside its message. Anything may be thrown, so nothing is certain. */
export interface FailureFacts {
  name?: unknown;
  code?: unknown;
  stage?: unknown;
  reason?: unknown;
  status?: unknown;
  statusCode?: unknown;
  provider?: unknown;
}

const KEEP_TASK = 'Keep this task for reconciliation; do not repeat it as a new task.';
const REFRESH = 'Refresh the project and try again.';

export function failureFacts(failure: unknown): FailureFacts {
  return fieldsOf(failure);
}

export function codedError(code: string, message: string, facts: Omit<FailureFacts, 'code'> = {}): CodedError {
  return Object.assign(new Error(message), { code }, facts);
}

export function nativeCodeError(code: NativeCode): CodedError {
  return codedError(code, nativeCodeMessages[code]);
}

export function nativeStatusError(status: number): Error & { status: number } {
  return Object.assign(new Error(statusMessages[status] ?? otherStatusMessage), { status });
}

export function isStatusBetween(status: unknown, lowest: number, highest: number): status is number {
  return typeof status === 'number' && Number.isInteger(status) && status >= lowest && status <= highest;
}

export function cliSignInRefusedMessage(provider: unknown): string {
  const name = isKeyOf(codingAgentNames, provider) ? codingAgentNames[provider] : 'The coding agent';
  return `${name}’s provider refused its saved sign-in, so this task could not finish. The sign-in was revoked or has expired. Edit this agent in Agents and choose Sign in, then start a new task.`;
}

/** One fixed sentence for any failure. The failure's own message is never used: it may quote a key or a path. */
export function nativeErrorMessage(failure: unknown): string {
  const facts = failureFacts(failure);
  return (
    messageOfCode(facts) ??
    (typeof facts.status === 'number' ? nativeStatusError(facts.status).message : fallbackMessage)
  );
}

export function hasKnownMessage(failure: unknown): boolean {
  return nativeErrorMessage(failure) !== fallbackMessage;
}

function messageOfCode(facts: FailureFacts): string | undefined {
  const { code, reason } = facts;
  if (isKeyOf(nativeCodeMessages, code)) return nativeCodeMessages[code];
  if (code === 'NATIVE_CLI_SIGN_IN') return cliSignInRefusedMessage(facts.provider);
  if (code === 'NATIVE_INVENTORY_FAILURE' && isKeyOf(inventoryFailureMessages, reason))
    return inventoryFailureMessages[reason];
  if (code === 'NATIVE_RESOLVER_FAILURE' && isKeyOf(resolverFailureMessages, reason))
    return resolverFailureMessages[reason];
  return messageOfStage(facts);
}

function messageOfStage({ code, stage, reason, status }: FailureFacts): string | undefined {
  if (!isKeyOf(contextStageLabels, stage)) return undefined;
  const label = contextStageLabels[stage];
  const failedWith = (...details: string[]) =>
    stage === 'usage'
      ? `Task usage could not be confirmed${details.length > 0 ? ` (${details.join('; ')})` : ''}. ${KEEP_TASK}`
      : `Task context could not be prepared (${[label, ...details].join('; ')}). ${REFRESH}`;

  if (code === 'NATIVE_CONTEXT_TIMEOUT') {
    return stage === 'usage'
      ? `Task usage reporting timed out. ${KEEP_TASK}`
      : `Task context timed out (${label}). ${REFRESH}`;
  }
  if (code === 'NATIVE_CONTEXT_PREFLIGHT') return failedWith();
  if (!isStatusBetween(status, 400, 599)) return undefined;
  if (code === 'NATIVE_CONTEXT_HTTP') return failedWith(`HTTP ${status}`);
  const isReceipt = code === 'NATIVE_CONTEXT_INVENTORY' && (stage === 'usage' || stage === 'admission');
  return isReceipt && isKeyOf(inventoryFailureMessages, reason) ? failedWith(`HTTP ${status}`, reason) : undefined;
}

export function isCliSignInRefusal(failure: unknown): boolean {
  return failureFacts(failure).code === 'NATIVE_CLI_SIGN_IN';
}

/** Whether the service says that the project's context is no longer the one that the run froze. */
export function isContextChanged(failure: unknown): boolean {
  const { code, reason } = failureFacts(failure);
  return (code === 'NATIVE_INVENTORY_FAILURE' || code === 'NATIVE_CONTEXT_INVENTORY') && reason === 'inventory_changed';
}

/** Whether a provider's failure lies with the server or the way to it, not with the request. */
export function isEndpointUnavailable(failure: unknown): boolean {
  const { code, status } = failureFacts(failure);
  if (code === 'aborted' || code === 'incomplete_stream') return true;
  return code === 'provider_error' && (typeof status !== 'number' || isStatusBetween(status, 500, 599));
}
