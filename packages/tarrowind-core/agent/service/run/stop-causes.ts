import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import type { RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isStopped, type NativeRun } from './run.ts';

const PROJECT_CODES = new Set<unknown>([
  'NATIVE_PROJECT_REQUIRED',
  'NATIVE_PROJECT_UNAVAILABLE',
  'NATIVE_PROJECT_CONFLICT',
]);

/** The loss of access that a failure shows, if any. A model provider's 401 says nothing about the user's access. */
export function accessChange(failure: unknown): RunStopCause | undefined {
  const detail = accessDetail(failure);
  return detail && { reason: 'access_changed', detail };
}

function accessDetail(failure: unknown): RunStopCause['detail'] {
  const { code, status } = failureFacts(failure);
  if (code === 'provider_error') return undefined;
  const mark = isRecord(failure) && failure.nativeAccessChange;
  if (mark === 'project_boundary' || mark === 'signed_out') return mark;
  if (code === 'NATIVE_SIGN_IN_REQUIRED' || status === 401) return 'signed_out';
  if (code === 'NATIVE_ACCOUNT_MISMATCH' || status === 403) return 'access_revoked';
  return PROJECT_CODES.has(code) ? 'project_boundary' : undefined;
}

/** At the end of an execution: if it was this app that stopped the run, the snapshot comes to say why. */
export function settleHostStop(run: NativeRun): void {
  const { snapshot, attempt } = run;
  if (snapshot.state === 'completed') return;
  if (attempt.guardStop && isStopped(run)) {
    snapshot.state = 'limited';
    snapshot.error = taskFailures.repeatedExchange;
    snapshot.stopCause = attempt.guardStop;
  } else if (attempt.accessCause && !attempt.captureSuspended) {
    snapshot.stopCause ??= attempt.accessCause;
  }
}
