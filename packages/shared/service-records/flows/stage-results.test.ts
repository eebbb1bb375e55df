/*
 * Pins which stage submissions and envelopes are accepted, and the path, wording and order of the
 * issues for the others. Both tables start from a valid record and change a few fields per row;
 * the envelope holds the same submission that the first table tests. Rows without a message must
 * pass, and they mark the near side of a rule that a neighbouring row breaks.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { AgentStageSubmission, StageResultEnvelope } from './stage-results.ts';

const first = {
  artifact_id: 'a',
  version_id: '1',
  kind: 'file',
  label: null,
  uri: null,
  media_type: null,
  digest: null,
};
/**
 * The same artifact in another saved version, which is enough to make the two distinct as design
 * alternatives.
 */
const second = { ...first, version_id: '2' };
const review = {
  alternatives: [first, second].map((artifact) => ({ artifact, notes: '' })),
  selected: first,
  rationale: 'clearer',
};
/**
 * Confidence sits on its upper bound. The one finding is of low severity and has no evidence, so
 * that rows can raise the severity or the gate result and meet the evidence rules.
 */
const submission = {
  schema_version: 'v1',
  outcome: 'completed',
  gate_result: 'pass',
  reason_codes: [],
  summary: 'Done.',
  findings: [{ severity: 'low', dimension: 'style', claim: 'Long lines.', responsible_area: null, evidence: [] }],
  artifacts: [first, second],
  evidence: [],
  confidence: 1,
};
/**
 * Changes three fields together, because an outcome other than completed also needs the gate
 * result not_applicable and at least one reason code.
 */
const waiting = {
  ...submission,
  outcome: 'waiting',
  gate_result: 'not_applicable',
  reason_codes: ['needs_human_input'],
};

const NOT_OUTPUTS = 'design_alternatives: Design alternatives must be distinct exact saved output artifacts.';
/**
 * Used for the envelope too, where the same issue appears with `submission.` before its path.
 */
const NO_EVIDENCE = 'evidence: a blocking gate result requires evidence or an explicit human-review reason';
const NO_FINDING = 'findings: a blocking gate result requires at least one finding';

// A relabelled `second` is refused although its version was saved, since the whole reference must
// match an output. A repeated `first` gives two issues, one about versions and one from
// checkDesigns. The row with an empty summary expects the gate issues beside the field's own,
// while the rows with NaN and null expect the field issue alone.
describeRecord('AgentStageSubmission', AgentStageSubmission, submission, [
  [{ design_alternatives: [second, first], human_design_review: review }],
  [{ design_alternatives: [first, { ...second, label: 'other' }] }, NOT_OUTPUTS],
  [
    { design_alternatives: [first, first] },
    'design_alternatives: Design alternatives must have distinct saved versions.',
    NOT_OUTPUTS,
  ],
  [{ design_alternatives: [first, { ...second, label: Number.NaN }] }, 'design_alternatives.1.label: *'],
  [
    { human_design_review: review, gate_result: 'not_applicable' },
    'human_design_review: A design selection requires a completed, accepted human stage.',
  ],
  [waiting],
  [{ ...waiting, reason_codes: [] }, 'reason_codes: waiting and blocked submissions require at least one reason code'],
  [
    { ...waiting, outcome: 'blocked', gate_result: 'pass' },
    'gate_result: waiting and blocked submissions must use gate_result=not_applicable',
  ],
  [{ gate_result: 'fail' }, NO_EVIDENCE],
  [{ gate_result: 'fail', reason_codes: ['policy_requires_approval'] }],
  [{ gate_result: 'fail', 'findings.0.evidence': [first], 'findings.0.severity': 'high' }],
  [{ gate_result: 'changes_required', findings: [], evidence: [first] }, NO_FINDING],
  [{ gate_result: 'fail', findings: [], summary: '' }, 'summary: *', NO_FINDING, NO_EVIDENCE],
  [{ gate_result: 'skipped', reason_codes: ['user_requested'] }],
  [
    { gate_result: 'skipped', reason_codes: ['test_gap'] },
    'reason_codes: a skipped gate must explain whether it was unavailable, not applicable, or requested',
  ],
  [
    { 'findings.0.severity': 'critical' },
    'findings.0.evidence: high and critical findings require immutable evidence',
    'findings.0.severity: high and critical findings require changes_required or fail',
  ],
  [{ findings: null }, 'findings: *'],
]);

/**
 * One id can serve as both run and stage run, because no rule compares the two.
 */
const id = crypto.randomUUID();
/**
 * The attempt is the highest allowed. Completing the run goes with a null target, as only advance
 * and retry name a stage.
 */
const envelope = {
  schema_version: 'v1',
  run_id: id,
  stage_run_id: id,
  attempt: 100,
  runtime_status: 'completed',
  submission,
  validation: { status: 'valid', errors: [] },
  model_resolution_ref: null,
  usage_ref: null,
  started_at: '2030-01-01T00:00:00+01:00',
  completed_at: null,
  transition: { action: 'complete', target_stage_id: null, reason: 'It was the last stage.' },
  runtime_error: null,
};
const failure = { code: 'timeout', message: 'No answer.', retryable: true };
/**
 * An errored attempt may lack a submission, but must have the error details.
 */
const errored = { runtime_status: 'errored', submission: null, runtime_error: failure };
const errors = [{ path: 'summary', code: 'too_small', message: 'Empty.' }];

// The blocked row collects issues from two checks: the missing submission and the validation that
// was not run come from checkSubmitted, the action from checkTransition, since the envelope's
// `complete` is not a pause. The errored rows pair each validation status with a right or wrong
// error count, without a submission in the way.
describeRecord('StageResultEnvelope', StageResultEnvelope, envelope, [
  [{ runtime_status: 'waiting', submission: waiting, 'transition.action': 'pause' }],
  [{ submission: waiting }, 'runtime_status: runtime status must match the validated submission outcome'],
  [
    { 'submission.gate_result': 'fail', 'validation.errors': errors },
    `submission.${NO_EVIDENCE}`,
    'validation.errors: valid results cannot contain validation errors',
  ],
  [
    { runtime_status: 'blocked', submission: null, 'validation.status': 'not_run' },
    'submission: blocked requires a validated agent submission',
    'validation.status: blocked requires validation.status=valid',
    'transition.action: waiting and blocked stages must pause the run',
  ],
  [{ ...errored, validation: { status: 'invalid', errors } }],
  [
    { ...errored, 'validation.status': 'invalid' },
    'validation.errors: invalid results require at least one validation error',
  ],
  [
    { ...errored, validation: { status: 'not_run', errors } },
    'validation.errors: not_run validation cannot contain errors',
  ],
  [{ 'transition.action': 'advance', 'transition.target_stage_id': 'review' }],
  [
    { 'transition.action': 'retry' },
    'transition.target_stage_id: advance and retry transitions require a target stage',
  ],
  [
    { 'transition.target_stage_id': 'review' },
    'transition.target_stage_id: only advance and retry transitions may name a target stage',
  ],
  [{ runtime_status: 'cancelled' }, 'transition.action: cancelled stages must use a cancel transition'],
  [{ runtime_status: 'errored' }, 'runtime_error: errored stages require runtime_error details'],
  [{ runtime_error: failure }, 'runtime_error: runtime_error is only valid for errored stages'],
]);
