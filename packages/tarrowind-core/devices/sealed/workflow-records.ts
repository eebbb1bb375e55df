/** The input and the result of a stage that another device runs: sealed once, and opened once. */

import { StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import { list, passing, unique } from '@tarrowind/shared/contracts/fields.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { z } from 'zod';
import { sameRecord } from '../../agent/records/digests.ts';
import type { DeviceCryptoContext } from './crypto-context.ts';
import type { DeviceEnvelope } from './envelope.ts';
import { type DeviceIdentity, publicDeviceIdentity } from './identity.ts';
import { MAX_TRANSFER_CIPHERTEXT, Transfer } from './transfers.ts';

/**
 * Counts characters of the JSON text before sealing. Transfer.seal holds the finished ciphertext
 * to its own limit as well.
 */
const MAX_INPUT_LENGTH = 30_000;

const transport: Refusal = refusal(
  () => new Error('Native workflow transport requires current paired-device authorization.'),
);

export interface StageBinding {
  projectId: string;
  runId: string;
  handoffId: string;
  stepId: string;
  peer: DeviceIdentity;
}

/**
 * The refinement on `value` is needed because z.unknown() accepts undefined, so an item without a
 * value would pass.
 */
const EvidenceItem = passing({
  id: StrictUuid,
  kind: z.enum(['tool', 'artifact', 'check']),
  value: z.unknown().refine((value) => value !== undefined),
});
/**
 * Ids must differ within one list. ResultPayload checks its two evidence lists separately, so one
 * id may stand in both.
 */
const Evidence = unique(list(EvidenceItem, 0, 128), ({ id }) => id, 'must have distinct ids');
/**
 * The project, handoff and step ids are not named here, yet readWorkflowResult compares them on
 * the parsed payload. That works only as long as `passing` keeps unnamed members.
 */
const ResultPayload = passing({
  kind: z.literal('native_workflow_result'),
  execution: passing({
    status: z.enum(['completed', 'unable', 'interrupted']),
    evidence: Evidence,
    invocationIds: list(StrictUuid, 0, 128),
  }),
  checks: list(z.unknown(), 0, 32),
  evidence: Evidence,
});
export type OpenedStageResult = Pick<z.output<typeof ResultPayload>, 'execution' | 'checks' | 'evidence'>;

/**
 * The binding is kept beside the envelope so that a repeat can be compared with what the first
 * call was for.
 */
interface Stored {
  version: 1;
  binding: StageBinding;
  envelope: DeviceEnvelope;
}

/** A repeat gives the same envelope. One that has expired is not sealed again: its stage may have run. */
export async function sealWorkflowInput(
  context: DeviceCryptoContext,
  given: StageBinding,
  input: unknown,
): Promise<{ native_envelope: DeviceEnvelope }> {
  const binding = checked(given);
  const { projectId, runId, handoffId, stepId, peer } = binding;
  // The text is taken before the first await, so later changes to the caller's object have no
  // effect. JSON.stringify gives undefined for undefined or a function, which the next check
  // refuses.
  const json = JSON.stringify(input);
  transport.need(json !== undefined && json.length <= MAX_INPUT_LENGTH);
  const transfer = new Transfer(context, peer, transport);
  const { envelope } = await transfer.withRecord<Stored & { input: unknown }>(
    keyOf('input', context, binding),
    async (stored) => {
      // Parsing the text back gives the input the form it has in JSON, so { a: undefined } and {}
      // count as the same input on a repeat.
      const record = { version: 1 as const, binding, input: JSON.parse(json) };
      if (!stored) {
        const payload = { kind: 'native_workflow_input', projectId, handoffId, stepId, input: record.input };
        return { ...record, envelope: transfer.seal({ runId, messageId: handoffId }, payload) };
      }
      // The stored envelope is compared with itself, so only version, binding or input can differ.
      // An envelope issued at 1,000 expires at 3,601,000: a repeat at 3,600,999 still gets it, one
      // at 3,601,000 is refused.
      transport.need(
        sameRecord(stored, { ...record, envelope: stored.envelope }) && !transfer.hasExpired(stored.envelope),
      );
      // Must be the same object: withRecord skips the write by comparing references.
      return stored;
    },
  );
  return { native_envelope: envelope };
}

/** A repeat with the same envelope gives the same result, however old; another envelope is refused. */
export async function readWorkflowResult(
  context: DeviceCryptoContext,
  given: StageBinding,
  sealed: DeviceEnvelope,
): Promise<OpenedStageResult> {
  const binding = checked(given);
  // The copy is made before any await, so the envelope that is checked, opened and stored is one
  // and the same.
  const envelope = structuredClone(sealed);
  transport.need(envelope.runId === binding.runId && envelope.ciphertext.length <= MAX_TRANSFER_CIPHERTEXT);
  const transfer = new Transfer(context, binding.peer, transport);
  const { payload } = await transfer.withRecord<Stored & { payload: OpenedStageResult }>(
    keyOf('result', context, binding),
    async (stored) => {
      if (stored) {
        transport.need(stored.version === 1 && sameRecord([stored.binding, stored.envelope], [binding, envelope]));
        return stored;
      }
      // A failure here or in the id check throws before withRecord writes, so the key stays free
      // for another envelope.
      const opened = transport.read(ResultPayload, await transfer.open(envelope, binding.runId));
      // The run id is missing from this list because it went to `open` as the expected run.
      transport.need((['projectId', 'handoffId', 'stepId'] as const).every((id) => opened[id] === binding[id]));
      return { version: 1, binding, envelope, payload: opened };
    },
  );
  return { execution: payload.execution, checks: payload.checks, evidence: payload.evidence };
}

/**
 * Rebuilds the binding from its named fields, so extra properties on the caller's object can't
 * upset the later comparison of records.
 */
function checked({ projectId, runId, handoffId, stepId, peer }: StageBinding): StageBinding {
  transport.need([projectId, runId, handoffId].every(isUuid) && /^[\w-]{1,100}$/.test(stepId));
  return { projectId, runId, handoffId, stepId, peer: publicDeviceIdentity(peer) };
}

/**
 * The step, project and peer are left out of the key on purpose of comparison: a second call for
 * the same handoff with another step finds the first record and is refused. A new epoch of this
 * device gives a new key.
 */
function keyOf(
  kind: 'input' | 'result',
  { identity }: DeviceCryptoContext,
  { runId, handoffId }: StageBinding,
): string {
  return `native-workflow:${kind}:${JSON.stringify([identity.accountId, identity.deviceId, identity.epoch, runId, handoffId])}`;
}
