/** Notes why a claimed handoff ended without a receipt. */
import { GRACEFUL_SHUTDOWN, NativeWorkflowError } from '../refusals.ts';
import type { HandoffRun } from './handoff-run.ts';
import { timeOn } from './options.ts';
import { permissionWaitValid } from './permission-waits.ts';
import type { AttentionReason } from './record.ts';

interface Ending {
  failure: unknown;
  leaseLost: boolean;
  /** The user stopped the role. That can come even while a quit is being noted. */
  isStoppedByUser(): boolean;
}

/** Gives the error to pass on. */
export async function recordFailure(run: HandoffRun, ending: Ending): Promise<NativeWorkflowError> {
  const { failure, leaseLost } = ending;
  const error = leaseLost
    ? new NativeWorkflowError('lease_lost', failure)
    : run.signal.aborted
      ? new NativeWorkflowError('cancelled')
      : failure instanceof NativeWorkflowError
        ? failure
        : new NativeWorkflowError('unavailable', failure);
  // After a sign-out nothing can be written. The record then reads as one that a crash left, which is as safe.
  await note(run, ending, error).catch(() => {});
  return error;
}

async function note(
  { options, record, activity, owner, signal }: HandoffRun,
  { leaseLost, isStoppedByUser }: Ending,
  { code }: NativeWorkflowError,
): Promise<void> {
  const isInterrupted = signal.aborted && !leaseLost;
  const isQuitting = () => isInterrupted && signal.reason === GRACEFUL_SHUTDOWN && !isStoppedByUser();
  let attentionReason: AttentionReason | undefined;
  if (isInterrupted) attentionReason = isQuitting() ? undefined : 'stopped';
  else if (code === 'lease_lost' || code === 'permission_wait_expired') attentionReason = code;
  activity.report({
    phase: isInterrupted ? 'interrupted' : 'needs_attention',
    attentionReason,
    ...(attentionReason === 'lease_lost' && { notices: activity.noticesWith('lease_lost') }),
  });

  const { permissionWait: wait, status } = record.current;
  const now = timeOn(options);
  const hasExpired =
    attentionReason === 'permission_wait_expired' && wait?.status === 'waiting' && wait.deadline <= now;
  const parks =
    isQuitting() && owner !== undefined && status === 'running' && permissionWaitValid(record.current, options);
  await record.set({
    status: parks ? 'permission_suspended' : 'needs_attention',
    attentionReason,
    interrupted: isInterrupted && !parks,
    ...(hasExpired && { permissionWait: { ...wait, expiredAt: now } }),
  });
  if (parks && !isQuitting()) await record.set({ status: 'needs_attention' });
}
