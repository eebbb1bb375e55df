/** The coded failures of the local agent's work, and the one sentence in which each is told. */
import { sentenceOf } from '../failures/failure.ts';
import type { Sentence } from '../failures/sentence.ts';
import {
  contextFailures,
  contextStageLabels,
  inventoryFailureMessages,
  resolverFailureMessages,
} from '../failures/task-context.ts';
import {
  type NativeCode,
  nativeCodeMessages,
  signInRefusals,
  signInRefusalsOnMac,
  statusMessages,
  taskFailures,
} from '../failures/tasks.ts';
import { fieldsOf, isKeyOf } from '../json.ts';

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
  cause?: unknown;
}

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
  return Object.assign(new Error(messageOfStatus(status)), { status });
}

export function isStatusBetween(status: unknown, lowest: number, highest: number): status is number {
  return typeof status === 'number' && Number.isInteger(status) && status >= lowest && status <= highest;
}

export function cliSignInRefusedMessage(provider: unknown): Sentence {
  const refusals = process.platform === 'darwin' ? signInRefusalsOnMac : signInRefusals;
  return isKeyOf(refusals, provider) ? refusals[provider] : refusals.other;
}

/** One sentence of the app's own for any failure. The failure's message is never used: it may quote a key or a path. */
export function nativeErrorMessage(failure: unknown): Sentence {
  return knownMessage(failure) ?? sentenceOf(failure) ?? taskFailures.unexplained;
}

/** Whether the failure is one of the agent's work, which has its own sentence for it. */
export function hasKnownMessage(failure: unknown): boolean {
  return knownMessage(failure) !== undefined;
}

function knownMessage(failure: unknown): Sentence | undefined {
  const facts = failureFacts(failure);
  return messageOfCode(facts) ?? (typeof facts.status === 'number' ? messageOfStatus(facts.status) : undefined);
}

function messageOfStatus(status: number): Sentence {
  const known: Partial<Record<number, Sentence>> = statusMessages;
  return known[status] ?? statusMessages.other;
}

function messageOfCode(facts: FailureFacts): Sentence | undefined {
  const { code, reason } = facts;
  if (isKeyOf(nativeCodeMessages, code)) return nativeCodeMessages[code];
  if (code === 'NATIVE_CLI_SIGN_IN') return cliSignInRefusedMessage(facts.provider);
  if (code === 'NATIVE_INVENTORY_FAILURE' && isKeyOf(inventoryFailureMessages, reason))
    return inventoryFailureMessages[reason];
  if (code === 'NATIVE_RESOLVER_FAILURE' && isKeyOf(resolverFailureMessages, reason))
    return resolverFailureMessages[reason];
  return messageOfStage(facts);
}

function messageOfStage({ code, stage, reason, status }: FailureFacts): Sentence | undefined {
  if (!isKeyOf(contextStageLabels, stage)) return undefined;
  const label = contextStageLabels[stage];
  const isUsage = stage === 'usage';
  const failedWith = (...details: string[]) =>
    isUsage
      ? contextFailures.usageUnconfirmed.of({ details: details.length > 0 ? ` (${details.join('; ')})` : '' })
      : contextFailures.notPrepared.of({ details: [label, ...details].join('; ') });

  if (code === 'NATIVE_CONTEXT_TIMEOUT')
    return isUsage ? taskFailures.usageTimedOut : contextFailures.timedOut.of({ stage: label });
  if (code === 'NATIVE_CONTEXT_PREFLIGHT') return failedWith();
  if (!isStatusBetween(status, 400, 599)) return undefined;
  if (code === 'NATIVE_CONTEXT_HTTP') return failedWith(`HTTP ${status}`);
  const isReceipt = code === 'NATIVE_CONTEXT_INVENTORY' && (isUsage || stage === 'admission');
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
