import { DeviceFailure } from '@tarrowind/shared/agent/device-refusal.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';

export type WorkflowErrorCode = 'unavailable' | 'cancelled' | 'lease_lost' | 'permission_wait_expired';

/** The one refusal of the side that executes stages. */
export class NativeWorkflowError extends Error {
  override readonly name = 'NativeWorkflowError';
  readonly code: WorkflowErrorCode;

  /** The cause is for the log alone. */
  constructor(code: WorkflowErrorCode = 'unavailable', cause?: unknown) {
    super('Native workflow execution requires local review.', { cause });
    this.code = code;
  }
}

export const unavailable: Refusal = refusal(() => new NativeWorkflowError());

/** The one refusal of the side that sets roles up and keeps them. */
export class WorkflowSetupError extends DeviceFailure {
  override readonly name = 'WorkflowSetupError';

  constructor(code?: DeviceCode, cause?: unknown) {
    super('Workflow setup needs review. Check the project, paired computer and provider sign-in.', code, { cause });
  }
}

export const setupRefusal: Refusal<DeviceCode> = refusal((code) => new WorkflowSetupError(code));

/** The reason of an abort when the app quits: a stage that only waits for a permission is then parked, not failed. */
export const GRACEFUL_SHUTDOWN = Symbol('graceful shutdown');

export function assertNotCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new NativeWorkflowError('cancelled');
}

/** Waits for work, but not beyond the signal. */
export function unlessCancelled<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return unlessAborted(work, signal).catch((failure) => {
    assertNotCancelled(signal);
    throw failure;
  });
}
