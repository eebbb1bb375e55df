/** A receipt is taken once, and only if it says nothing that the service can disprove. */
import { sameRecord } from '@tarrowind/core/agent/records/digests.ts';
import { checkStepResult } from '@tarrowind/core/workflows/results/check-step-result.ts';
import { evidenceDigest } from '@tarrowind/core/workflows/results/host-evidence.ts';
import { type DeliveredResult, ResultDelivery } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { AccountCall } from '../api/rules/access.ts';
import type { Row } from '../data/tables.ts';
import { SealedOutput } from '../data/workflow-tables.ts';
import { found, json, Refusal, type Reply } from '../http/route.ts';
import { personaOf } from './personas.ts';
import { need } from './rules.ts';
import { endRun, inputEnvelopeOf, needLease, type Stage, type StageCall, stagesWhere } from './stages.ts';

/**
 * Handles both a first delivery and its repeat. A first one must pass the lease, the persona's
 * checks, the seal and the evidence, in that order, before anything is written.
 */
export function takeResult(call: StageCall): DeliveredResult {
  const { store, stage } = call;
  const { handoff } = stage;
  const { lease_id, receipt } = ResultDelivery.parse(call.body);
  const output = SealedOutput.parse(receipt.output);
  if (handoff.output) {
    // A repeat is not put through `needLease`, because the first delivery completed the run and
    // the lease no longer counts. An executor that missed the reply can thus send the same output
    // under the same lease id and get the same answer.
    need(lease_id === handoff.lease_id && sameRecord(output, handoff.output), 'this handoff has another result');
  } else {
    needLease(call, lease_id);
    // The required checks come from the persona that the executor registered with, not from the
    // receipt.
    verifyChecks(output, personaOf(store, stage.executor).checks);
    verifySeal(output, stage);
    verifyEvidence(output, stage);
    // The output and the end of the run must be stored together. If only the output were kept, a
    // repeat would take the branch above and the run would stay `running`.
    store.transaction(() => {
      store.put('handoffs', { ...handoff, output });
      endRun(store, handoff.run_id, 'completed');
    });
  }
  return { id: handoff.id, status: 'completed' };
}

/** Names a result to whoever relays or consumes it. */
export function resultHashOf(output: SealedOutput): string {
  // A local result brings its own hash; otherwise the digest of the sealed envelope serves.
  return output.native_local_result?.result_hash ?? evidenceDigest(output.protected_result);
}

export function readRun(call: AccountCall): Reply {
  const { id, project_id, status } = ownRun(call);
  return json({ id, binding: { project_id }, state: { status } });
}

export function listAssignments(call: AccountCall): Reply {
  const { id: run_id, project_id, status } = ownRun(call);
  // An output decides first. Without one, a running handoff is `accepted` once it has been given a
  // lease, even if that has since run out, and `pending` before. A run that ended without an
  // output passes on its own status, such as `cancelled`.
  const assignments = stagesWhere(call.store, { run_id }).map(({ handoff: { id, lease_id, output }, device }) => ({
    handoff_id: id,
    node_id: device.id,
    status: output ? 'completed' : status === 'running' ? (lease_id ? 'accepted' : 'pending') : status,
    execution_status: output?.execution_status ?? null,
    protected_result: output?.protected_result ?? null,
    host_evidence: output?.host_evidence ?? null,
  }));
  return json({ run_id, project_id, status, assignments });
}

/**
 * The account is part of the search, so another account's run is simply not found.
 */
function ownRun({ store, account, id }: AccountCall): Row<'runs'> {
  return found(store.list('runs', { id, account_id: account.id })[0], 'run');
}

function verifyChecks(output: SealedOutput, required: string[]): void {
  try {
    checkStepResult(output, required);
  } catch (failure) {
    // `checkStepResult` reports by throwing, so its message is turned into the 409 that `need`
    // would give.
    throw new Refusal(409, 'conflict', errorMessage(failure));
  }
}

/** It goes back to whoever sealed the input. */
function verifySeal({ protected_result: sealed, native_local_result: local }: SealedOutput, stage: Stage): void {
  const { handoff, run, device } = stage;
  const claim = handoff.native_grant_child;
  // Under this transport nothing is sealed, so the request id is what ties the result to its
  // child, and the envelope rules below do not apply.
  if (claim?.policy.transport === 'protected_local') {
    need(!sealed && local?.request_id === claim.request_id, 'a child on its parent’s device names its local result');
    return;
  }
  need(sealed && !local, 'the result must be sealed');
  need(sealed.accountId === run.account_id && sealed.runId === run.id, 'the result is of another run');
  // The epoch must be the one now in the device's row, so a result sealed under a different epoch
  // is refused.
  need(sealed.senderDeviceId === device.id && sealed.senderEpoch === device.epoch, 'the result is from another device');
  need(sealed.recipientDeviceId === inputEnvelopeOf(handoff).senderDeviceId, 'the result is for another device');
}

/** All but the approval's digest, which only the device knows, is computed again. */
function verifyEvidence(output: SealedOutput, { handoff, run, executor, device }: Stage): void {
  const {
    host_evidence: evidence,
    protected_result,
    execution_status,
    required_checks_count,
    check_results,
    passed,
  } = output;
  const { step } = handoff;
  const isDue = Boolean(step.executor_binding) && !handoff.native_grant_child;
  // This refuses both ways: evidence that is due but absent, and evidence that is present but not
  // due.
  need(isDue === Boolean(evidence), 'host evidence comes with a bound step, unless it is a granted child');
  if (!evidence) return;
  // These values come from the stored rows and the delivered output, never from the evidence
  // itself. The step is the one in the handoff, so a result made for a step with another title has
  // another `assignment_digest`. `verifySeal` has run by now, so for a step that owes evidence the
  // envelope is present.
  const expected = {
    account_id: run.account_id,
    project_id: run.project_id,
    node_id: device.id,
    node_epoch: device.epoch,
    workflow_run_id: run.id,
    handoff_id: handoff.id,
    lease_id: handoff.lease_id,
    approval_id: executor.approval_id,
    assignment_digest: evidenceDigest({
      step,
      persona_id: executor.persona_id,
      persona_revision: executor.persona_revision,
    }),
    result_envelope_digest: evidenceDigest(protected_result),
    check_results_digest: evidenceDigest({ execution_status, required_checks_count, check_results, passed }),
    recorded_at: protected_result?.issuedAt,
  };
  // The first field that differs ends the check, and its name goes into the reason.
  for (const [name, value] of Object.entries(expected)) {
    need(evidence[name as keyof typeof expected] === value, `the host evidence has another ${name}`);
  }
}
