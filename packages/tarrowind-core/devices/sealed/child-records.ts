/** The request and the result of a delegated child task, on their way through the device that reviews them. */
import { closed, open, Sha256Hex, text, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { NativeChildTarget } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import type { z } from 'zod';
import { sameRecord } from '../../agent/records/digests.ts';
import type { DeviceCryptoContext } from './crypto-context.ts';
import type { DeviceEnvelope } from './envelope.ts';
import { type DeviceIdentity, publicDeviceIdentity } from './identity.ts';
import { MAX_TRANSFER_CIPHERTEXT, Transfer } from './transfers.ts';

/**
 * Checks made through `child` share this one message, so a caller learns that the exchange failed
 * but not which check failed.
 */
const child: Refusal = refusal(() => new Error('The encrypted native child message is no longer available.'));

const ChildIds = open({
  projectId: Uuid,
  parentRunId: Uuid,
  parentHandoffId: Uuid,
  requestId: Uuid,
  target: NativeChildTarget,
});
export type ChildBinding = z.output<typeof ChildIds> & { peer: DeviceIdentity };

/**
 * Length alone would let blanks through: three spaces have a permitted length but fail `\S`.
 */
const filled = (most: number) => text(1, most).regex(/\S/);
/**
 * The same schemas check the data when it is sealed and when it is opened, so both devices hold to
 * the same limits.
 */
const DATA = {
  request: filled(8000),
  result: closed({
    agentId: Uuid,
    approvalId: Uuid,
    childHandoffId: Uuid,
    childRunId: Uuid,
    sourceResultHash: Sha256Hex,
    text: filled(16_000),
  }),
};
type Kind = keyof typeof DATA;
/**
 * As seen from this device: sealed here, or opened here. It is part of the storage key, so both
 * sides of an exchange can be kept under one request id.
 */
type Direction = 'out' | 'in';
export type ChildResultData = z.output<typeof DATA.result>;

/** A repeat gives the same envelope, or a new one with the same text once that has expired. */
export function sealNativeChildRequest(
  context: DeviceCryptoContext,
  binding: ChildBinding,
  task: string,
): Promise<DeviceEnvelope> {
  return sealNativeChildMessage(context, 'request', binding, task);
}

export function sealNativeChildResult(
  context: DeviceCryptoContext,
  binding: ChildBinding,
  result: ChildResultData,
): Promise<DeviceEnvelope> {
  return sealNativeChildMessage(context, 'result', binding, result);
}

export async function readNativeChildRequest(
  context: DeviceCryptoContext,
  binding: ChildBinding,
  envelope: DeviceEnvelope,
): Promise<string> {
  // A repeated envelope is answered from the store without a new parse, so the data is checked
  // here once more, which also gives it its type.
  return child.read(DATA.request, await openNativeChildMessage(context, 'request', binding, envelope));
}

export async function readNativeChildResult(
  context: DeviceCryptoContext,
  binding: ChildBinding,
  envelope: DeviceEnvelope,
): Promise<ChildResultData> {
  return child.read(DATA.result, await openNativeChildMessage(context, 'result', binding, envelope));
}

/** Who is to do what was asked for under this id, if it was sealed here. */
export async function targetOfNativeChildRequest(
  { identity, persistence }: DeviceCryptoContext,
  requestId: string,
): Promise<NativeChildTarget | undefined> {
  // The key holds this device's epoch, so a request that was sealed under an earlier epoch is not
  // found.
  const stored = await persistence.read<{ binding: ChildBinding }>(keyOf(identity, 'request', 'out', requestId));
  return stored?.binding.target;
}

export async function resendNativeChildRequest(
  context: DeviceCryptoContext,
  given: ChildBinding,
): Promise<DeviceEnvelope> {
  const { transfer, key } = begin(context, 'request', 'out', given);
  // The read below is outside `withRecord`, so authorization is asked for here first.
  await transfer.authorize();
  const stored = await context.persistence.read<{ data: unknown }>(key);
  // With nothing stored the data is undefined, which the request schema refuses. The stored
  // binding is compared with the given one in `sealNativeChildMessage`.
  return sealNativeChildMessage(context, 'request', given, stored?.data);
}

async function sealNativeChildMessage(
  context: DeviceCryptoContext,
  kind: Kind,
  given: ChildBinding,
  value: unknown,
): Promise<DeviceEnvelope> {
  const { ids, binding, transfer, key } = begin(context, kind, 'out', given);
  const data = child.read(DATA[kind], value);
  const { envelope } = await transfer.withRecord<{ binding: ChildBinding; data: unknown; envelope: DeviceEnvelope }>(
    key,
    async (stored) => {
      // An id stays tied to its first binding and data. While the envelope is in date, the stored
      // one is returned as it is; after that only a request goes on to be sealed anew, and a
      // result is refused.
      if (stored) {
        child.need(sameRecord([stored.binding, stored.data], [binding, data]));
        if (!transfer.hasExpired(stored.envelope)) return stored;
        child.need(kind === 'request');
      }
      // The ids are repeated inside the encrypted payload, since the header names only the run and
      // the request. The opening side compares all of them with its own.
      const payload = { kind: `native_child_${kind}`, ...ids, data };
      return { binding, data, envelope: transfer.seal({ runId: ids.parentRunId, messageId: ids.requestId }, payload) };
    },
  );
  return envelope;
}

async function openNativeChildMessage(
  context: DeviceCryptoContext,
  kind: Kind,
  given: ChildBinding,
  sealed: DeviceEnvelope,
): Promise<unknown> {
  const { ids, binding, transfer, key } = begin(context, kind, 'in', given);
  // The caller still holds the envelope and could change it during the awaits below. The copy
  // makes sure that what is checked, opened and stored is the same.
  const packet = structuredClone(sealed);
  child.need(
    packet.runId === ids.parentRunId &&
      packet.messageId === ids.requestId &&
      packet.ciphertext.length <= MAX_TRANSFER_CIPHERTEXT,
  );
  const record = await transfer.withRecord<{ binding: ChildBinding; packet: DeviceEnvelope; data: unknown }>(
    key,
    async (stored) => {
      // The same packet gives the stored data again, even after it has expired. Another one is let
      // through only for a request, and only if issued once the stored one had run out: with an
      // expiry of 4,600,000, a packet issued at 4,599,999 is refused and one issued at 4,600,000
      // goes on.
      if (stored) {
        child.need(sameRecord(stored.binding, binding));
        if (sameRecord(stored.packet, packet)) return stored;
        child.need(
          kind === 'request' && transfer.hasExpired(stored.packet) && packet.issuedAt >= stored.packet.expiresAt,
        );
      }
      const payload = await transfer.open(packet, ids.parentRunId);
      // The kind keeps a result from being read as a request, and the ids keep a message for one
      // child from being taken for another's.
      child.need(
        isRecord(payload) && payload.kind === `native_child_${kind}` && sameRecord(child.read(ChildIds, payload), ids),
      );
      const data = child.read(DATA[kind], payload.data);
      // A renewed request must carry the first text. Strict equality is enough, as only requests,
      // whose data is a string, get here with a stored record.
      child.need(!stored || stored.data === data);
      return { binding, packet, data };
    },
  );
  return record.data;
}

function begin(context: DeviceCryptoContext, kind: Kind, direction: Direction, given: ChildBinding) {
  const { identity, registry } = context;
  const ids = child.read(ChildIds, given);
  const peer = publicDeviceIdentity(given.peer);
  const { target } = ids;
  // The parent is who sends the request and gets the result.
  const parent = (kind === 'request') === (direction === 'out') ? identity : peer;
  // A paired child runs on a third device, neither this one nor the peer. Any other child runs on
  // the parent's own device, and needs an agent and an approval that differ from the parent's.
  child.need(
    target.kind === 'paired_native'
      ? target.node_id !== identity.deviceId && target.node_id !== peer.deviceId
      : target.node_id === parent.deviceId &&
          target.agent_id !== target.parent_agent_id &&
          target.approval_id !== target.parent_approval_id,
  );
  // Given to `Transfer` rather than run here, since the registry can change. A target bound at
  // epoch 1 is refused once the registry has it at epoch 2.
  const checkTarget = async () => {
    const node = await registry.resolve(identity.accountId, target.node_id);
    child.need(node && !node.revoked && node.epoch === target.node_epoch);
  };
  const key = keyOf(identity, kind, direction, ids.requestId);
  // The binding that is stored includes the peer's public key and epoch, so a peer with a new key
  // no longer matches an old record.
  return { ids, binding: { ...ids, peer }, key, transfer: new Transfer(context, peer, child, checkTarget) };
}

function keyOf({ accountId, deviceId, epoch }: DeviceIdentity, kind: Kind, direction: Direction, id: string): string {
  return ['native-child', kind, direction, accountId, deviceId, epoch, id].join(':');
}
