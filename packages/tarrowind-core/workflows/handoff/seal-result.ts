/** Seals what a stage did for the one who asked, and makes the receipt for the service. */
import { randomUUID } from 'node:crypto';
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { LONGEST_LIFE_MS, sealEnvelope } from '../../devices/sealed/envelope.ts';
import { areRegistered } from '../../devices/sealed/identity.ts';
import { sendGrantedChildResult } from '../children/granted/mailbox.ts';
import { unavailable } from '../refusals.ts';
import {
  checkStepResult,
  hasPassedWithEvidence,
  PROTECTED_RESULT_TEXT,
  type StepOutput,
  type Verdicts,
} from '../results/check-step-result.ts';
import { redactExecution, stripToolOutputs } from '../results/evidence.ts';
import type { StepResultPayload } from '../results/execution.ts';
import { fitResult, MAX_SEALED_RESULT_BYTES } from '../results/fit-result.ts';
import { buildHostEvidence } from '../results/host-evidence.ts';
import { grantedContext } from './authorize.ts';
import { assertEntitled, type HandoffRun } from './handoff-run.ts';
import { type HandoffAuthority, timeOn } from './options.ts';

/**
 * The part of the sealed payload that the work itself yields; the ids around it are added while
 * sealing.
 */
export type StageWork = Pick<StepResultPayload, 'execution' | 'checks' | 'evidence'>;

/**
 * Checks first that the run is still entitled and the recipient still registered, then trims the
 * work, and seals it. The output holds verdicts in the clear and the work only in sealed form. On
 * the way through a grant the result is also sent from here; otherwise the caller has to deliver
 * it.
 */
export async function sealResult(
  run: HandoffRun,
  claim: ClaimedHandoff,
  authority: HandoffAuthority,
  { execution, checks, evidence }: StageWork,
): Promise<StepOutput> {
  const { options, handoffId } = run;
  const { projectId } = options;
  const { sodium, identity, registry } = options.crypto;
  const { persona, resultRecipient, nativeGrant } = authority;
  await assertEntitled(run);
  unavailable.need(await areRegistered(registry, resultRecipient, identity));

  // Tool outputs are stripped before the fitting, so they take no room from the answer. A grant
  // sets its own size limit.
  const payload = fitResult(
    {
      kind: 'native_workflow_result',
      projectId,
      handoffId,
      stepId: claim.step.id,
      execution: redactExecution(execution),
      checks,
      evidence: stripToolOutputs(evidence),
    },
    nativeGrant?.claim.max_result_bytes ?? MAX_SEALED_RESULT_BYTES,
  );
  // This part stays readable to the service, hence the fixed text in place of the answer. A check
  // is known by its position, so the order of checks must be kept.
  const verdicts: Verdicts = {
    text: PROTECTED_RESULT_TEXT,
    checks: [],
    execution_status: execution.status,
    passed: execution.status === 'completed' && checks.every(hasPassedWithEvidence),
    required_checks_count: persona.checks.length,
    check_results: checks.map(({ status, evidence_ids }, check_index) => ({ check_index, status, evidence_ids })),
  };
  const checked = <Output extends StepOutput>(output: Output) => {
    checkStepResult(output, persona.checks);
    return output;
  };
  // A granted child's result ends here, with no envelope or host evidence made below. Fields that
  // come back from the sending win over verdicts of the same name.
  if (nativeGrant)
    return checked({
      ...verdicts,
      ...(await sendGrantedChildResult(grantedContext(run, nativeGrant), nativeGrant, payload)),
    });

  // Read once, so that the envelope lives exactly LONGEST_LIFE_MS.
  const issuedAt = timeOn(options);
  // Who asked may only look at it the next morning.
  const sending = { runId: claim.run_id, messageId: randomUUID(), issuedAt, expiresAt: issuedAt + LONGEST_LIFE_MS };
  const output = checked({
    ...verdicts,
    protected_result: sealEnvelope(sodium, identity, resultRecipient, sending, payload),
  });
  // Only a step bound to an executor carries host evidence.
  if (!claim.step.executor_binding) return output;
  const { approvalId: id, approvalDigest: digest } = options.hostEvidence;
  const context = {
    accountId: identity.accountId,
    projectId,
    nodeId: identity.deviceId,
    nodeEpoch: identity.epoch,
    workflowRunId: claim.run_id,
    handoffId,
    leaseId: claim.lease_id,
    step: claim.step,
    personaId: claim.persona_id,
    personaRevision: claim.persona_revision,
  };
  // Built last, because it takes in the finished output with its sealed result.
  return { ...output, host_evidence: buildHostEvidence({ id, digest }, context, output) };
}
