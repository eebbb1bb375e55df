/** Ties a sealed result to the approval, the assignment and the checks behind it. */
import { toCanonicalJson } from '@tarrowind/shared/canonical-json.ts';
import { HostEvidence } from '@tarrowind/shared/contracts/workflows/executor/step-results.ts';
import type { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { ProtectedStepResult, Verdicts } from './check-step-result.ts';

/**
 * Mostly the ids that are copied into the evidence. The step and the persona's id and revision go
 * in only as a digest.
 */
export interface EvidenceContext {
  accountId: string;
  projectId: string;
  nodeId: string;
  nodeEpoch: number;
  workflowRunId: string;
  handoffId: string;
  leaseId: string;
  step: WorkflowStep;
  personaId: string;
  personaRevision: number;
}

type CheckVerdicts = Pick<Verdicts, 'execution_status' | 'required_checks_count' | 'check_results' | 'passed'>;

/** The service computes the same. */
export function evidenceDigest(value: unknown): string {
  // The canonical form comes first, so that the order of keys does not matter: { a: 1, b: 2 } and
  // { b: 2, a: 1 } get the same digest.
  return sha256Hex(toCanonicalJson(value));
}

/**
 * Picks its four fields by name, so a whole output can be passed and its text or envelope does not
 * count. A field added here changes the digest, which must stay equal to the service's.
 */
export function checkResultsDigest({
  execution_status,
  required_checks_count,
  check_results,
  passed,
}: CheckVerdicts): string {
  return evidenceDigest({ execution_status, required_checks_count, check_results, passed });
}

/**
 * The output must already hold its sealed envelope. Neither digest of it covers host_evidence, so
 * the evidence can be attached to the same output afterwards.
 */
export function buildHostEvidence(
  approval: { id: string; digest: string },
  context: EvidenceContext,
  output: CheckVerdicts & Pick<ProtectedStepResult, 'protected_result'>,
): HostEvidence {
  const { step } = context;
  if (!step.executor_binding) throw new Error('Exact original host approval is required.');
  if (step.executor_binding.approval_id !== approval.id) throw new Error('Host approval changed.');
  // No clock is read: the time is the envelope's own issuedAt, so the same arguments give the same
  // evidence. Parsing throws if a field does not fit the contract.
  return HostEvidence.parse({
    version: 1,
    source: 'protected_tarrowind',
    account_id: context.accountId,
    project_id: context.projectId,
    node_id: context.nodeId,
    node_epoch: context.nodeEpoch,
    workflow_run_id: context.workflowRunId,
    handoff_id: context.handoffId,
    lease_id: context.leaseId,
    approval_id: approval.id,
    approval_digest: approval.digest,
    assignment_digest: evidenceDigest({
      step,
      persona_id: context.personaId,
      persona_revision: context.personaRevision,
    }),
    result_envelope_digest: evidenceDigest(output.protected_result),
    check_results_digest: checkResultsDigest(output),
    recorded_at: output.protected_result.issuedAt,
    can_execute: false,
    financial_settlement: false,
  });
}
