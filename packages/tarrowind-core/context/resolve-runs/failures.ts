/** How a run fails, and how a hook is told. */
import { randomUUID } from 'node:crypto';
import type {
  ResolveError,
  ResolvePhaseResult,
  ResolveRunRef,
  ResolveRunSnapshot,
} from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { isFinalRefusal } from '../../engine/api/errors.ts';
import { textOf } from './requests/fields.ts';

/**
 * Applied after whitespace is collapsed, so runs of spaces and line breaks do not use up the
 * limit.
 */
const MAX_MESSAGE_LENGTH = 240;
/**
 * Supplies the defaults for both converters below, member by member.
 */
const UNEXPLAINED: ResolveError = { code: 'RESOLVE_FAILED', message: 'Vextal resolve failed', retryable: true };

type Turn = Pick<ResolveRunRef, 'resolve_id' | 'turn_id'>;

/**
 * The code is a literal type, which lets workspaceError pass it on unchanged. Of the two folder
 * errors, this is the one reported as not retryable.
 */
export class InactiveWorkspaceError extends Error {
  override readonly name = 'InactiveWorkspaceError';
  readonly code = 'WORKSPACE_INACTIVE';

  constructor() {
    super('This directory is not a linked or server-matched Vextal workspace');
  }
}

/**
 * Unlike an inactive workspace, this is reported as retryable: the project could not be checked,
 * which says nothing about whether it is linked.
 */
export class ProjectResolutionUnavailableError extends Error {
  override readonly name = 'ProjectResolutionUnavailableError';
  readonly code = 'PROJECT_RESOLUTION_UNAVAILABLE';

  constructor() {
    super('Vextal could not verify this workspace project');
  }
}

export const REQUEST_HASH_MISMATCH: ResolveError = {
  code: 'REQUEST_HASH_MISMATCH',
  message: 'This turn id was already claimed by a different resolve request',
  retryable: false,
};

/**
 * Shares its code with RUN_NOT_FOUND, so only the message tells the two apart.
 */
export const TURN_NOT_CLAIMED: ResolveError = {
  code: 'RESOLVE_NOT_FOUND',
  message: 'The foreground hook has not claimed this turn yet',
  retryable: true,
};

export const RUN_NOT_FOUND: ResolveError = {
  code: 'RESOLVE_NOT_FOUND',
  message: 'Resolve operation not found',
  retryable: true,
};

/** The two failures about the folder reach the hook under their own codes. */
export function workspaceError(failure: unknown): ResolveError | undefined {
  // Serves both as the type test and as the retryable value, since only the unavailable project is
  // worth another try.
  const unavailable = failure instanceof ProjectResolutionUnavailableError;
  if (!unavailable && !(failure instanceof InactiveWorkspaceError)) return undefined;
  return { code: failure.code, message: failure.message, retryable: unavailable };
}

/**
 * Takes any thrown value. The code stays RESOLVE_FAILED whatever the cause; only the message and
 * whether a retry makes sense depend on the failure.
 */
export function toResolveError(failure: unknown): ResolveError {
  const message = firstUnits(errorMessage(failure).replace(/\s+/g, ' '), MAX_MESSAGE_LENGTH);
  return { ...UNEXPLAINED, message: message || UNEXPLAINED.message, retryable: !isFinalRefusal(failure) };
}

/** The error of a failed event as the service gave it, but for a member that a hook could not read. */
export function serviceError(given: unknown): ResolveError {
  // Extra members are kept. An error with code "X", no message and retryable "no" keeps "X", but
  // gets the default message and retryable true, because "no" is not a boolean.
  const error = fieldsOf(given);
  return {
    ...error,
    code: textOf(error.code) || UNEXPLAINED.code,
    message: textOf(error.message) || UNEXPLAINED.message,
    retryable: typeof error.retryable === 'boolean' ? error.retryable : UNEXPLAINED.retryable,
  };
}

/**
 * Leaves out the completeness and capping flags, so isDegraded is false for the result. addFailure
 * replaces the null audit_id with that of the hot phase, if there is one.
 */
export function failurePhase({ resolve_id, turn_id }: Turn, traceId: string, error: ResolveError): ResolvePhaseResult {
  return {
    type: 'failed',
    resolve_id,
    turn_id,
    trace_id: traceId,
    audit_id: null,
    rendered: null,
    completed_at: new Date().toISOString(),
    timing_ms: null,
    stages: null,
    metrics: null,
    error,
  };
}

/** The answer to a request that names a run it cannot have. */
export function refusedSnapshot(turn: Turn, error: ResolveError, traceId: string = randomUUID()): ResolveRunSnapshot {
  // The snapshot and its phase carry the same trace id, also when it is freshly generated.
  return {
    resolve_id: turn.resolve_id,
    turn_id: turn.turn_id,
    trace_id: traceId,
    state: 'failed',
    joined: true,
    hot_ready: false,
    full_ready: false,
    phase: failurePhase(turn, traceId, error),
  };
}

/** The answer to a start that did not get as far as a run. */
export function detachedFailure(turnId: string, error: ResolveError): ResolveRunSnapshot {
  // No run exists to refer to, so the resolve id is a random one that leads nowhere, and joined is
  // turned back to false.
  return { ...refusedSnapshot({ resolve_id: randomUUID(), turn_id: turnId }, error), joined: false };
}
