/**
 * Carries a granted child's task to it and its result back, unread by the service: sealed between two devices, or
 * through the store when both run on this one, with only a digest for the service.
 */

import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import {
  GrantedChildClaim,
  type LocalChildInput,
  type LocalChildResult,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { HandoffPeer } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { isFilled, isRecord, jsonBytes } from '@tarrowind/shared/json.ts';
import { between, type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { DeviceCryptoContext } from '../../../devices/sealed/crypto-context.ts';
import { type DeviceEnvelope, sealEnvelope } from '../../../devices/sealed/envelope.ts';
import { areRegistered, type DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import {
  type OpenedStageResult,
  readWorkflowResult,
  sealWorkflowInput,
} from '../../../devices/sealed/workflow-records.ts';
import { sortedKeyDigest } from '../../digests.ts';

/**
 * Upper bound of one hour on a sealed result's life. `deliveryOf` uses it only when the claim
 * itself lasts longer.
 */
const RESULT_LIFE_MS = 3_600_000;

/**
 * Every failed check here raises this one message, so the caller never learns which condition
 * failed.
 */
const mailbox: Refusal = refusal(
  () => new Error('The original protected native child delivery is unavailable or changed.'),
);

/** The ids are those of the child's own run, handoff and step. */
export interface GrantedChildBinding {
  projectId: string;
  runId: string;
  handoffId: string;
  stepId: string;
  /**
   * Source of the policy, the task hash, the size limit and the expiry that the checks below hold
   * everything against.
   */
  claim: GrantedChildClaim;
}

/**
 * The local form holds only a digest, and its payload stays in the store. The protected form
 * carries the payload itself, sealed for the parent.
 */
export type GrantedDelivery = { native_local_result: LocalChildResult } | { protected_result: DeviceEnvelope };
type Side = 'parent' | 'recipient';

/**
 * The delivery is kept beside its payload because sealing again would give an envelope with other
 * times. A repeat must return the first one.
 */
interface StoredResult {
  binding: GrantedChildBinding;
  payload: OpenedStageResult;
  delivery: GrantedDelivery;
}

/**
 * A peer record names no account, so the caller supplies it. Both sides of a grant are therefore
 * looked up under the same account.
 */
export function peerIdentityOf(accountId: string, { node_id, node_epoch, public_key }: HandoffPeer): DeviceIdentity {
  return { accountId, deviceId: node_id, epoch: node_epoch, publicKey: public_key };
}

/** The claim is whole and in time, this device is that side of it, and both devices are still registered. */
export function checkGrantedClaim(
  context: DeviceCryptoContext,
  binding: GrantedChildBinding,
  side: Side,
): Promise<void> {
  return between(context.authorize)(async () => {
    const { policy, policy_digest, max_result_bytes, expires_at } = GrantedChildClaim.parse(binding.claim);
    const { parent, recipient } = policy;
    const endsAt = Date.parse(expires_at);
    // The digest is computed afresh, so a policy altered after it was digested fails. A claim may
    // lower the policy's result limit but never raise it.
    mailbox.need(policy_digest === sortedKeyDigest(policy) && max_result_bytes <= policy.task_scope.max_result_bytes);
    // A claim that ends exactly now is already over, and none may outlast its policy: with a
    // policy ending at 12:00, a claim until 12:30 is refused. An unreadable date becomes NaN,
    // fails the comparison and is refused too.
    mailbox.need(endsAt > context.now() && Date.parse(policy.expires_at) >= endsAt);

    // On one device the node ids are equal, so the two sides must differ in all three of these
    // ids; sharing a single one is enough to refuse. Between devices only the node ids have to
    // differ.
    const areOthers = (['agent_id', 'approval_id', 'executor_id'] as const).every((id) => parent[id] !== recipient[id]);
    mailbox.need(
      isLocal(binding) ? parent.node_id === recipient.node_id && areOthers : parent.node_id !== recipient.node_id,
    );
    // Ties the call to its role: a recipient cannot send the input, nor a parent the result, since
    // each caller names the side it must be.
    mailbox.need(sameDeviceIdentity(context.identity, sideOf(context, binding, side)));
    mailbox.need(
      await areRegistered(context.registry, sideOf(context, binding, 'parent'), sideOf(context, binding, 'recipient')),
    );
  });
}

export function sendGrantedChildInput(
  context: DeviceCryptoContext,
  binding: GrantedChildBinding,
  task: string,
): Promise<{ native_envelope: DeviceEnvelope } | { native_local_child: LocalChildInput }> {
  // `ids` is left with the project, handoff and step, the three that `isPayloadOf` compares later.
  // The run id goes into the sealing but not into the stored payload.
  const { claim, runId, ...ids } = binding;
  return atMailbox(context, binding, 'parent', 'input', async (key) => {
    // Comes before sealing or storing, so a task with another hash than the claim's leaves no
    // trace.
    checkTask(binding, task);
    const input = { task, native_grant_child: claim };
    if (!isLocal(binding))
      return sealWorkflowInput(context, { ...ids, runId, peer: sideOf(context, binding, 'recipient') }, input);

    const record = { binding, payload: { kind: 'native_workflow_input', ...ids, input }, marker: markerOf(binding) };
    const stored = await context.persistence.read(key);
    // The first record stands. A repeat passes only if binding, payload and marker are all the
    // same, and then gets the same marker back.
    if (stored) mailbox.need(sameRecord(stored, record));
    else await context.persistence.write(key, record);
    return { native_local_child: record.marker };
  });
}

/** The input payload of a child on its parent's own device. */
export function readGrantedChildInput(
  context: DeviceCryptoContext,
  binding: GrantedChildBinding,
  marker: unknown,
): Promise<unknown> {
  return atMailbox(context, binding, 'recipient', 'input', async (key) => {
    const stored = await context.persistence.read<{ binding: unknown; payload: unknown; marker: unknown }>(key);
    // Both the marker handed over and the stored one must equal the marker rebuilt from the claim.
    // A missing record, or a child on another device, is refused as well.
    mailbox.need(
      isLocal(binding) &&
        stored &&
        sameRecord([marker, stored.marker, stored.binding], [markerOf(binding), markerOf(binding), binding]),
    );
    checkGrantedInput(binding, stored.payload);
    return stored.payload;
  });
}

/** However it came, the task must be the one whose hash the service admitted. */
export function checkGrantedInput(binding: GrantedChildBinding, payload: unknown): void {
  // Kind and ids are settled first, which also narrows `payload` to a record so that its input can
  // be read. The claim inside must match the binding's whole claim, not just its request id.
  mailbox.need(
    isPayloadOf(binding, 'native_workflow_input', payload) &&
      isRecord(payload.input) &&
      sameRecord(payload.input.native_grant_child, binding.claim),
  );
  checkTask(binding, payload.input.task);
}

/** A repeat with the same payload gives the same delivery; the first one stands. */
export function sendGrantedChildResult(
  context: DeviceCryptoContext,
  binding: GrantedChildBinding,
  payload: object,
): Promise<GrantedDelivery> {
  return atMailbox(context, binding, 'recipient', 'result', async (key) => {
    // An oversized result is refused before anything is written, so the slot stays free for a
    // smaller one.
    checkSize(binding, payload);
    const stored = await context.persistence.read<StoredResult>(key);
    if (stored) {
      mailbox.need(sameRecord([stored.binding, stored.payload], [binding, payload]));
      return stored.delivery;
    }
    const delivery = deliveryOf(context, binding, payload);
    // Written before it is returned: if the answer is lost on its way, the next call finds the
    // same delivery.
    await context.persistence.write(key, { binding, payload, delivery });
    return delivery;
  });
}

/** Exactly one of the two must be given: the one of the policy's transport. */
export function readGrantedChildResult(
  context: DeviceCryptoContext,
  binding: GrantedChildBinding,
  {
    protected_result,
    local_result,
  }: { protected_result?: DeviceEnvelope | null | undefined; local_result?: LocalChildResult | null | undefined },
): Promise<OpenedStageResult> {
  return atMailbox(context, binding, 'parent', 'result', async (key) => {
    if (!isLocal(binding)) {
      mailbox.need(protected_result && !local_result);
      const opened = await readWorkflowResult(
        context,
        { ...binding, peer: sideOf(context, binding, 'recipient') },
        protected_result,
      );
      // Measured again on the opened contents, because the sender's own check ran on another
      // device.
      checkSize(binding, opened);
      return opened;
    }
    const stored = await context.persistence.read<StoredResult>(key);
    // The whole delivery is compared, so version, request id and hash must all agree with what the
    // recipient stored.
    mailbox.need(
      local_result &&
        !protected_result &&
        stored &&
        sameRecord([stored.binding, stored.delivery], [binding, { native_local_result: local_result }]),
    );
    const { execution, checks, evidence } = stored.payload;
    // The hash is taken from the stored payload again, which catches a change since it was sent.
    // Kind and ids are checked here because `sendGrantedChildResult` checks only the size.
    mailbox.need(
      sortedKeyDigest(stored.payload) === local_result.result_hash &&
        isPayloadOf(binding, 'native_workflow_result', stored.payload),
    );
    return { execution, checks, evidence };
  });
}

/** Work on one record of the mailbox, in its section and between two checks of the claim. */
function atMailbox<T>(
  context: DeviceCryptoContext,
  binding: GrantedChildBinding,
  side: Side,
  what: 'input' | 'result',
  work: (key: string) => Promise<T>,
): Promise<T> {
  const { accountId, deviceId, epoch } = context.identity;
  // On one device parent and recipient build the same key, which is how one finds what the other
  // stored. Input and result have separate records and separate locks.
  const key = [
    'native-granted-mailbox',
    accountId,
    deviceId,
    epoch,
    binding.projectId,
    binding.claim.request_id,
    what,
  ].join(':');
  // The claim is checked inside the section, so one that expires while waiting for the lock is
  // refused. If it lapses during the work, the call fails although a record may already be
  // written.
  const checked = between(() => checkGrantedClaim(context, binding, side));
  return withRequestMemo(() => context.persistence.exclusive(key, () => checked(() => work(key))));
}

function deliveryOf(context: DeviceCryptoContext, binding: GrantedChildBinding, payload: object): GrantedDelivery {
  const { claim, runId, handoffId } = binding;
  if (isLocal(binding))
    return { native_local_result: { version: 1, request_id: claim.request_id, result_hash: sortedKeyDigest(payload) } };
  const issuedAt = context.now();
  // With 20 minutes left on the claim the envelope lasts 20 minutes; with five hours left it lasts
  // one. Both times start from a single reading of the clock.
  const sending = {
    runId,
    messageId: handoffId,
    issuedAt,
    expiresAt: Math.min(Date.parse(claim.expires_at), issuedAt + RESULT_LIFE_MS),
  };
  return {
    protected_result: sealEnvelope(
      context.sodium,
      context.identity,
      sideOf(context, binding, 'parent'),
      sending,
      payload,
    ),
  };
}

/**
 * Narrows an unknown value to a record of this child. The run id is not compared, as the stored
 * input payload does not carry it.
 */
function isPayloadOf(binding: GrantedChildBinding, kind: string, payload: unknown): payload is Record<string, unknown> {
  return (
    isRecord(payload) &&
    payload.kind === kind &&
    (['projectId', 'handoffId', 'stepId'] as const).every((id) => payload[id] === binding[id])
  );
}

/**
 * The limit counts UTF-8 bytes, not characters: "é" counts as two. A task exactly at the limit
 * passes.
 */
function checkTask({ claim }: GrantedChildBinding, task: unknown): void {
  mailbox.need(
    isFilled(task) &&
      Buffer.byteLength(task) <= claim.policy.task_scope.max_task_bytes &&
      sha256Hex(task) === claim.task_hash,
  );
}

function checkSize({ claim }: GrantedChildBinding, result: object): void {
  mailbox.need(jsonBytes(result) <= claim.max_result_bytes);
}

function isLocal({ claim }: GrantedChildBinding): boolean {
  return claim.policy.transport === 'protected_local';
}

/**
 * Built from the claim alone, so either side can rebuild it and compare. It carries the task's
 * hash, never its text.
 */
function markerOf({ claim }: GrantedChildBinding): LocalChildInput {
  return { version: 1, request_id: claim.request_id, task_hash: claim.task_hash };
}

function sideOf({ identity }: DeviceCryptoContext, { claim }: GrantedChildBinding, side: Side): DeviceIdentity {
  return peerIdentityOf(identity.accountId, claim.policy[side]);
}
