/** Gives the failures of preparing a task's context a code, so that each has its sentence. */

import { type ContextStage, inventoryFailureMessages, resolverFailureMessages } from '../failures/task-context.ts';
import { isKeyOf } from '../json.ts';
import { codedError, failureFacts, hasKnownMessage, isStatusBetween, nativeStatusError } from './errors.ts';

type ResolverReason = keyof typeof resolverFailureMessages;

export function resolverFailure(failure: unknown): unknown {
  if (hasNativeCode(failure)) return failure;
  const { code, name, statusCode, status = statusCode } = failureFacts(failure);
  if (status === 401 || status === 403 || status === 423) return nativeStatusError(status);
  const reason = isKeyOf(resolverFailureMessages, code) ? code : reasonOf(status, name);
  return codedError('NATIVE_RESOLVER_FAILURE', resolverFailureMessages[reason], { reason, cause: failure });
}

export function contextStageError(stage: ContextStage, failure: unknown): unknown {
  const { code, name, reason, status } = failureFacts(failure);
  if (status === 401 || status === 403 || status === 404 || status === 423) return failure;
  const isReceipt = (stage === 'admission' || stage === 'usage') && code === 'NATIVE_INVENTORY_FAILURE';
  if (isReceipt && isKeyOf(inventoryFailureMessages, reason)) {
    return codedError('NATIVE_CONTEXT_INVENTORY', 'Native context receipt rejected.', { stage, reason, status });
  }
  if (name === 'TimeoutError')
    return codedError('NATIVE_CONTEXT_TIMEOUT', 'Native context request timed out.', { stage, cause: failure });
  if (hasNativeCode(failure)) return failure;
  if (isStatusBetween(status, 400, 599)) {
    return codedError('NATIVE_CONTEXT_HTTP', 'Native context HTTP request failed.', { stage, status, cause: failure });
  }
  if (hasKnownMessage(failure)) return failure;
  return codedError('NATIVE_CONTEXT_PREFLIGHT', 'Native context preparation failed.', { stage, cause: failure });
}

function hasNativeCode(failure: unknown): boolean {
  const { code } = failureFacts(failure);
  return typeof code === 'string' && code.startsWith('NATIVE_') && hasKnownMessage(failure);
}

function reasonOf(status: unknown, name: unknown): ResolverReason {
  if (status === 400 || status === 413 || status === 422) return 'REQUEST_REJECTED';
  if (status === 404 || status === 405 || status === 501) return 'RESOLVE_V2_UNAVAILABLE';
  if (status === 408 || status === 504 || name === 'TimeoutError') return 'DEADLINE_EXCEEDED';
  if (status === 409) return 'RESOLVE_ID_CONFLICT';
  if (status === 429) return 'RATE_LIMITED';
  return isStatusBetween(status, 500, 599) ? 'SERVER_UNAVAILABLE' : 'RESOLVE_FAILED';
}
