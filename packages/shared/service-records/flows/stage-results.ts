/** What an agent hands in for a stage, and the envelope in which the flow runtime keeps each attempt. */
import { z } from 'zod';
import { toCanonicalJson } from '../../canonical-json.ts';
import { areDistinct, closed, int, list, OffsetTimestamp, refuse, text, Uuid } from '../../contracts/fields.ts';
import { ArtifactRef, savedVersionKey } from '../../contracts/flow-artifacts.ts';
import { DesignAlternatives, HumanDesignReview } from './design-reviews.ts';
import { FlowIdentifier, PROJECT_FLOWS_SCHEMA_VERSION } from './identifiers.ts';

/**
 * What an agent may claim for its stage. The runtime adds its own states in StageRuntimeStatus.
 */
export const StageOutcome = z.enum(['completed', 'waiting', 'blocked']);
export type StageOutcome = z.output<typeof StageOutcome>;

/**
 * The checks below treat these in groups: the two passing results, the two blocking ones
 * (changes_required and fail), and skipped, which needs a reason. An outcome other than completed
 * must use not_applicable.
 */
export const GateResult = z.enum([
  'pass',
  'pass_with_advisories',
  'changes_required',
  'fail',
  'skipped',
  'not_applicable',
]);
export type GateResult = z.output<typeof GateResult>;

/**
 * Taken out of GateResult, so a name that is not a gate result cannot stand here. Gate policies in
 * stages.ts choose their success results from this same pair.
 */
export const PassingGateResult = GateResult.extract(['pass', 'pass_with_advisories']);
export type PassingGateResult = z.output<typeof PassingGateResult>;

/**
 * Null, the lack of a result, equals no option and so gives false.
 */
export function isPassing(result: GateResult | null): result is PassingGateResult {
  return PassingGateResult.options.some((passing) => passing === result);
}

/**
 * Some codes do more than inform: checkGateResult accepts certain ones in place of evidence or as
 * the excuse for a skipped gate. The code not_applicable is separate from the gate result of that
 * name.
 */
export const ReasonCode = z.enum([
  'requirements_gap',
  'implementation_defect',
  'test_gap',
  'security_finding',
  'ux_mismatch',
  'missing_artifact',
  'capability_unavailable',
  'infrastructure_error',
  'budget_exhausted',
  'policy_requires_approval',
  'needs_human_input',
  'user_requested',
  'not_applicable',
]);
export type ReasonCode = z.output<typeof ReasonCode>;

/**
 * Built from the outcomes so that checkSubmitted can compare the two directly. An outcome added
 * there becomes a status here, and will need a validated submission.
 */
export const StageRuntimeStatus = z.enum([...StageOutcome.options, 'errored', 'cancelled']);
export type StageRuntimeStatus = z.output<typeof StageRuntimeStatus>;

/**
 * Evidence may be empty as far as the fields go; checkSevereFindings asks for it when the severity
 * is high or critical.
 */
export const StageFinding = closed({
  severity: z.enum(['info', 'low', 'medium', 'high', 'critical']),
  dimension: FlowIdentifier,
  claim: text(1, 4000),
  responsible_area: z.enum(['author', 'implementation', 'test', 'security', 'ux', 'platform', 'human']).nullable(),
  evidence: list(ArtifactRef, 0, 32),
});
export type StageFinding = z.output<typeof StageFinding>;

/**
 * Kept apart from the refined schema so that the checks can take their parameter type from it,
 * without a type that depends on the very schema they help to build.
 */
const SubmissionFields = closed({
  schema_version: z.literal(PROJECT_FLOWS_SCHEMA_VERSION),
  outcome: StageOutcome,
  gate_result: GateResult,
  reason_codes: list(ReasonCode, 0, 16),
  summary: text(1, 4000),
  findings: list(StageFinding, 0, 100),
  /** The saved outputs. */
  artifacts: list(ArtifactRef, 0, 100),
  evidence: list(ArtifactRef, 0, 100),
  confidence: z.number().min(0).max(1),
  human_design_review: HumanDesignReview.optional(),
  design_alternatives: DesignAlternatives.optional(),
});
export type AgentStageSubmission = z.output<typeof SubmissionFields>;
/**
 * The chain sets the order in which the checks report. The checks are function declarations, which
 * are hoisted, so they can be named before they appear.
 */
export const AgentStageSubmission = SubmissionFields.superRefine(checkDesigns)
  .superRefine(checkGateResult)
  .superRefine(checkSevereFindings);

function checkDesigns(submission: AgentStageSubmission, context: z.RefinementCtx): void {
  const { design_alternatives: alternatives, artifacts, outcome, gate_result } = submission;
  if (alternatives) {
    // Objects in a Set are compared by identity, so the references are turned into canonical text
    // to compare them by content. An alternative that differs from its saved output in the label
    // alone is therefore not found.
    const outputs = new Set(artifacts.map(toCanonicalJson));
    const areOutputs = alternatives.every((alternative) => outputs.has(toCanonicalJson(alternative)));
    // Being an output is not enough: the same output listed twice passes the first test and fails
    // the second, which compares saved versions.
    if (!areOutputs || !areDistinct(alternatives.map(savedVersionKey))) {
      refuse(context, ['design_alternatives'], 'Design alternatives must be distinct exact saved output artifacts.');
    }
  }
  // A completed submission with pass or pass_with_advisories may carry a selection; one with
  // not_applicable may not, even though it is completed.
  if (submission.human_design_review && !(outcome === 'completed' && isPassing(gate_result))) {
    refuse(context, ['human_design_review'], 'A design selection requires a completed, accepted human stage.');
  }
}

function checkGateResult(submission: AgentStageSubmission, context: z.RefinementCtx): void {
  const { outcome, gate_result, reason_codes, findings } = submission;
  // True if at least one of the codes was given; other codes beside it do no harm.
  const givesReason = (...codes: ReasonCode[]) => codes.some((code) => reason_codes.includes(code));

  // This works one way only: a completed submission may use not_applicable as well. It is tested
  // apart from the reason codes, so that a submission which breaks both rules gets both issues.
  if (outcome !== 'completed' && gate_result !== 'not_applicable') {
    refuse(context, ['gate_result'], 'waiting and blocked submissions must use gate_result=not_applicable');
  }
  if (outcome !== 'completed' && reason_codes.length === 0) {
    refuse(context, ['reason_codes'], 'waiting and blocked submissions require at least one reason code');
  }
  if (gate_result === 'changes_required' || gate_result === 'fail') {
    if (findings.length === 0) refuse(context, ['findings'], 'a blocking gate result requires at least one finding');
    // The submission and its findings both have an `evidence` list, so they are searched together.
    // One item anywhere is enough: with an empty list on the submission and one reference on the
    // first finding, the rule is met.
    const hasEvidence = [submission, ...findings].some(({ evidence }) => evidence.length > 0);
    // A gate that blocks because a person must decide may have nothing to show, so either of these
    // codes stands in for evidence. A finding is still required.
    if (!hasEvidence && !givesReason('needs_human_input', 'policy_requires_approval')) {
      refuse(context, ['evidence'], 'a blocking gate result requires evidence or an explicit human-review reason');
    }
  }
  // The presence of some reason is not enough here: test_gap alone is refused, user_requested is
  // accepted.
  if (gate_result === 'skipped' && !givesReason('capability_unavailable', 'not_applicable', 'user_requested')) {
    refuse(
      context,
      ['reason_codes'],
      'a skipped gate must explain whether it was unavailable, not applicable, or requested',
    );
  }
}

/**
 * Both rules apply to the same finding, so a critical one without evidence under a passing gate
 * gives two issues. The index goes into the path to point at the finding concerned.
 */
function checkSevereFindings({ findings, gate_result }: AgentStageSubmission, context: z.RefinementCtx): void {
  for (const [index, { severity, evidence }] of findings.entries()) {
    if (severity !== 'high' && severity !== 'critical') continue;
    if (evidence.length === 0) {
      refuse(context, ['findings', index, 'evidence'], 'high and critical findings require immutable evidence');
    }
    // Tests for a passing result, so a waiting submission with not_applicable can still report a
    // severe finding.
    if (isPassing(gate_result)) {
      refuse(context, ['findings', index, 'severity'], 'high and critical findings require changes_required or fail');
    }
  }
}

/** The runtime's check of a submission. */
export const SubmissionValidation = closed({
  status: z.enum(['valid', 'invalid', 'not_run']),
  errors: list(closed({ path: text(1, 512), code: text(1, 128), message: text(1, 1000) })),
});
export type SubmissionValidation = z.output<typeof SubmissionValidation>;

/**
 * Whether the target may be null depends on the action, which these fields cannot express;
 * checkTransition ties the two together.
 */
export const StageTransitionDecision = closed({
  action: z.enum(['advance', 'retry', 'pause', 'complete', 'cancel']),
  target_stage_id: FlowIdentifier.nullable(),
  reason: text(1, 1000),
});
export type StageTransitionDecision = z.output<typeof StageTransitionDecision>;

export const StageRuntimeError = closed({ code: text(1, 128), message: text(1, 2000), retryable: z.boolean() });
export type StageRuntimeError = z.output<typeof StageRuntimeError>;

/**
 * A submission that is present runs through its own checks as well, and their issues carry
 * `submission` at the head of their path. Null is allowed here because an errored or cancelled
 * attempt may have none.
 */
const EnvelopeFields = closed({
  schema_version: z.literal(PROJECT_FLOWS_SCHEMA_VERSION),
  run_id: Uuid,
  stage_run_id: Uuid,
  attempt: int(1, 100),
  runtime_status: StageRuntimeStatus,
  submission: AgentStageSubmission.nullable(),
  validation: SubmissionValidation,
  model_resolution_ref: text(1, 256).nullable(),
  usage_ref: text(1, 256).nullable(),
  started_at: OffsetTimestamp,
  completed_at: OffsetTimestamp.nullable(),
  transition: StageTransitionDecision,
  runtime_error: StageRuntimeError.nullable(),
});
export type StageResultEnvelope = z.output<typeof EnvelopeFields>;
export const StageResultEnvelope = EnvelopeFields.superRefine(checkSubmitted)
  .superRefine(checkValidationErrors)
  .superRefine(checkTransition)
  .superRefine(checkRuntimeError);

function checkSubmitted(envelope: StageResultEnvelope, context: z.RefinementCtx): void {
  const { runtime_status: status, submission, validation } = envelope;
  // These two states come from the runtime, not from an agent, so the attempt may have a
  // submission or not, and its validation may have any status.
  if (status === 'errored' || status === 'cancelled') return;
  // Null is ruled out first, since the next branch reads the outcome. The validation status below
  // is tested in either case, so an envelope can be refused for both.
  if (!submission) refuse(context, ['submission'], `${status} requires a validated agent submission`);
  else if (submission.outcome !== status) {
    refuse(context, ['runtime_status'], 'runtime status must match the validated submission outcome');
  }
  if (validation.status !== 'valid') {
    refuse(context, ['validation', 'status'], `${status} requires validation.status=valid`);
  }
}

/**
 * Keyed by validation status, because the one comparison in checkValidationErrors finds three
 * different mistakes.
 */
const WRONG_ERROR_COUNT = {
  valid: 'valid results cannot contain validation errors',
  invalid: 'invalid results require at least one validation error',
  not_run: 'not_run validation cannot contain errors',
};

function checkValidationErrors({ validation }: StageResultEnvelope, context: z.RefinementCtx): void {
  const hasErrors = validation.errors.length > 0;
  // Errors must be there exactly when the status is invalid. With valid and one error, true
  // differs from false and is refused; with not_run and none, both sides are false and it passes.
  if (hasErrors !== (validation.status === 'invalid')) {
    refuse(context, ['validation', 'errors'], WRONG_ERROR_COUNT[validation.status]);
  }
}

/**
 * The first two rules tie the target to the action, the last two tie the action to the runtime
 * status. One envelope can break a rule of each pair.
 */
function checkTransition({ runtime_status: status, transition }: StageResultEnvelope, context: z.RefinementCtx): void {
  const { action, target_stage_id: target } = transition;
  const leadsToStage = action === 'advance' || action === 'retry';
  if (leadsToStage && target === null) {
    refuse(context, ['transition', 'target_stage_id'], 'advance and retry transitions require a target stage');
  }
  if (!leadsToStage && target !== null) {
    refuse(context, ['transition', 'target_stage_id'], 'only advance and retry transitions may name a target stage');
  }
  // Together with the rule above, a waiting or blocked stage must have a null target. Completed
  // and errored stages are not held to a particular action here.
  if ((status === 'waiting' || status === 'blocked') && action !== 'pause') {
    refuse(context, ['transition', 'action'], 'waiting and blocked stages must pause the run');
  }
  // The reverse is not required: the cancel action may also follow another status, such as
  // completed.
  if (status === 'cancelled' && action !== 'cancel') {
    refuse(context, ['transition', 'action'], 'cancelled stages must use a cancel transition');
  }
}

/**
 * Details and the errored status must come together. A cancelled stage therefore cannot carry an
 * error either.
 */
function checkRuntimeError({ runtime_status, runtime_error }: StageResultEnvelope, context: z.RefinementCtx): void {
  if (runtime_status === 'errored' && !runtime_error) {
    refuse(context, ['runtime_error'], 'errored stages require runtime_error details');
  }
  if (runtime_status !== 'errored' && runtime_error) {
    refuse(context, ['runtime_error'], 'runtime_error is only valid for errored stages');
  }
}
