/**
 * Posts a stored receipt. It waits out an outage, for as long as any lease can last: the service refuses one that has ended.
 * What did not get through stays for the next run.
 */
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { areRegistered } from '../../devices/sealed/identity.ts';
import { NativeWorkflowError, unavailable, unlessCancelled } from '../refusals.ts';
import type { StepOutput } from '../results/check-step-result.ts';
import { assertEntitled, type HandoffOutcome, type HandoffRun } from './handoff-run.ts';
import { timeOn } from './options.ts';

export async function deliver(run: HandoffRun): Promise<HandoffOutcome> {
  const { options, record, activity, handoffId, signal } = run;
  // A record without a lease end counts as one whose lease is over.
  const { receipt, leaseId, leaseUntil = 0, nativeGrant } = record.current;
  unavailable.need(receipt && leaseId);
  const { output } = receipt;
  activity.reportReceipt(record.current, 'reporting');
  const assertInTime = async () => {
    const isLeaseOver = leaseUntil <= timeOn(options);
    // The sealed result's own expiry goes before the grant's. A date that cannot be parsed gives
    // NaN, which sets no second limit: the negated test below is true for NaN, where a plain
    // "greater than" would be false.
    const expiresAt = output.protected_result?.expiresAt ?? Date.parse(nativeGrant?.claim.expires_at ?? '');
    if (!isLeaseOver && !(expiresAt <= timeOn(options))) return;
    const attentionReason = isLeaseOver ? 'lease_lost' : undefined;
    await record.set({ status: 'needs_attention', attentionReason });
    activity.report({
      phase: 'needs_attention',
      attentionReason,
      ...(isLeaseOver && { notices: activity.noticesWith('lease_lost') }),
    });
    throw new NativeWorkflowError('lease_lost');
  };
  /** Whatever fails here may work at the next attempt, unless it was the last one. */
  const orLater = <T>(work: () => Promise<T>) =>
    unlessCancelled(withRequestMemo(work), signal).catch(async (failure) => {
      // Time goes first, since it decides what the record says. With a lease until 10000, a
      // failure at 9999 leaves "result_ready" for another attempt, while one at 10000 leaves
      // "needs_attention" and throws "lease_lost".
      await assertInTime();
      await record.set({ status: 'result_ready' });
      activity.report({ phase: 'delivery_pending' });
      throw new NativeWorkflowError('unavailable', failure);
    });

  await orLater(() => assertEntitled(run));
  // The entitlement check may itself have used up the rest of the lease.
  await assertInTime();
  const canBeOpened = await orLater(async () => {
    if (nativeGrant) await options.revalidateGranted(nativeGrant);
    return areBothDevicesAsSealed(run, output);
  });
  // This is a definite answer, not an outage, so the result is not marked as ready. While the
  // lease lasts, wayInto still lets a record with a receipt in again.
  if (!canBeOpened) {
    await record.set({ status: 'needs_attention' });
    activity.report({ phase: 'needs_attention' });
    throw unavailable.error();
  }

  // Taken before the request, so that the reported time is that of the checks and not of the
  // service's answer.
  const guardCheckedAt = activity.now();
  // An answer that names another handoff counts as a failure, so "completed" is written only once
  // the service has named this one.
  await orLater(async () =>
    unavailable.need((await options.client.complete(handoffId, leaseId, receipt)).id === handoffId),
  );
  await record.set({ status: 'completed' });
  activity.report({ phase: 'completed', guardCheckedAt });
  return { handoffId, status: 'completed', passed: output.passed };
}

async function areBothDevicesAsSealed(
  { options }: HandoffRun,
  { protected_result: envelope }: StepOutput,
): Promise<boolean> {
  if (!envelope) return true;
  const { identity, registry } = options.crypto;
  const recipient = await registry.resolve(envelope.accountId, envelope.recipientDeviceId);
  // An envelope sealed in epoch 3 no longer counts as this device's own once its identity is in
  // epoch 4.
  const isOwn =
    envelope.senderDeviceId === identity.deviceId &&
    envelope.senderEpoch === identity.epoch &&
    (await areRegistered(registry, identity));
  // A recipient that the registry does not find has no epoch to match, so the answer is false.
  return isOwn && recipient?.epoch === envelope.recipientEpoch && !recipient.revoked;
}
