/** A flow's own test cases: conditions and events, and what the flow runtime should make of them. */
import { z } from 'zod';
import { closed, int, list, mapOf, refuse, text } from '../../contracts/fields.ts';
import { AdapterBindings } from './definition.ts';
import { CapabilityName, FLOW_EVAL_SCHEMA_VERSION, FlowIdentifier } from './identifiers.ts';
import { GateResult, ReasonCode, StageOutcome } from './stage-results.ts';
import { AssuranceProfile, RiskTier, StageMode } from './stages.ts';
import { ONCE_FIELDS_PASS } from './validation-issues.ts';

/**
 * May be empty. The ids are checked for their form here; nothing in this schema compares them with
 * the stages of a real flow.
 */
const StageIds = list(FlowIdentifier, 0, 256);

/**
 * Plain fields rather than a schema of their own, so that the input and the expected selection can
 * both spread them in. A change here changes both sides of a case.
 */
const conditions = {
  profile: AssuranceProfile,
  risk_tier: RiskTier,
  context_flags: list(FlowIdentifier, 0, 64),
  available_capabilities: list(CapabilityName, 0, 256),
};

/**
 * A key may be left out altogether, which is not the same as null: `role: null` states a value, a
 * missing `role` states none. Unknown keys are still refused, so `adapterBindings` in place of
 * `adapter_bindings` is an issue rather than an override without effect.
 */
export const EvalStageOverride = closed({
  disabled: z.boolean(),
  mode: StageMode,
  role: FlowIdentifier.nullable(),
  skill: FlowIdentifier.nullable(),
  adapter_bindings: AdapterBindings,
}).partial();
export type EvalStageOverride = z.output<typeof EvalStageOverride>;

/**
 * Attempts count from 1, while `evidence_items` may be 0 and `reason_codes` may be empty.
 */
export const EvalStageResultEvent = closed({
  kind: z.literal('stage_result'),
  stage: FlowIdentifier,
  outcome: StageOutcome,
  gate_result: GateResult,
  reason_codes: list(ReasonCode, 0, 16),
  attempt: int(1, 100),
  evidence_items: int(0, 100),
});
export type EvalStageResultEvent = z.output<typeof EvalStageResultEvent>;

export const EvalApprovalEvent = closed({
  kind: z.literal('approval'),
  stage: FlowIdentifier,
  decision: z.enum(['approved', 'rejected']),
});
export type EvalApprovalEvent = z.output<typeof EvalApprovalEvent>;

/** What the runtime should do after one event. */
export const ExpectedTransition = closed({
  stage: FlowIdentifier,
  action: z.enum(['advance', 'complete', 'pause', 'execute']),
  target_stage: FlowIdentifier.nullable(),
  bypassed_stages: StageIds,
});
export type ExpectedTransition = z.output<typeof ExpectedTransition>;

export const StageExpectation = closed({
  stage: FlowIdentifier,
  availability: z.enum(['enabled', 'skipped', 'paused']),
  effective_mode: StageMode,
  adapter_bindings: AdapterBindings,
});
export type StageExpectation = z.output<typeof StageExpectation>;

/** An edge of a cycle that the runtime should take only so often. */
export const BoundedEdge = closed({
  from_stage: FlowIdentifier,
  to_stage: FlowIdentifier,
  gate_result: GateResult,
  reason_code: ReasonCode.nullable(),
  max_traversals: int(1, 2),
});
export type BoundedEdge = z.output<typeof BoundedEdge>;

/**
 * `selection` is the literal by which the union in `FlowEvalCase` picks this shape over
 * `ExpectedNoFlow`, so it must stay distinct from the literal there.
 */
export const ExpectedFlowSelection = closed({
  selection: z.literal('flow'),
  ...conditions,
  entry_stage: FlowIdentifier,
  enabled_stages: StageIds,
  bypassed_stages: StageIds,
  paused_stages: StageIds,
  required_approvals: StageIds,
  protected_execution_stages: StageIds,
  stage_expectations: list(StageExpectation, 0, 256),
  transitions: list(ExpectedTransition, 0, 256),
  replay: z.enum(['none', 'deterministic']),
  bounded_edges: list(BoundedEdge, 0, 256),
});
export type ExpectedFlowSelection = z.output<typeof ExpectedFlowSelection>;

/**
 * Has no `transitions` field, which is why a case without a flow needs its own rule about events
 * below.
 */
export const ExpectedNoFlow = closed({ selection: z.literal('no-flow'), reason: z.literal('user_declined') });
export type ExpectedNoFlow = z.output<typeof ExpectedNoFlow>;

/**
 * Fields are checked first and the three rules across them afterwards: `ONCE_FIELDS_PASS` holds
 * the rules back while a field is wrong. A case with an empty title and a wrong selection
 * therefore reports the title alone.
 */
export const FlowEvalCase = closed({
  schema_version: z.literal(FLOW_EVAL_SCHEMA_VERSION),
  id: FlowIdentifier,
  title: text(1, 280),
  input: closed({
    use_flow: z.boolean(),
    ...conditions,
    available_adapters: list(FlowIdentifier, 0, 256),
    capability_adapters: AdapterBindings,
    stage_overrides: mapOf(FlowIdentifier, EvalStageOverride),
    events: list(z.discriminatedUnion('kind', [EvalStageResultEvent, EvalApprovalEvent]), 0, 256),
  }),
  expected: z.discriminatedUnion('selection', [ExpectedFlowSelection, ExpectedNoFlow]),
}).superRefine(({ input, expected }, context) => {
  // Both sides are booleans, so this catches a mismatch either way: a flow expected after
  // `use_flow: false`, or no flow expected after `use_flow: true`.
  if (input.use_flow !== (expected.selection === 'flow')) {
    refuse(context, ['expected', 'selection'], 'expected selection must match input.use_flow');
  }
  // Compares the counts and nothing else: two events need two transitions, and a flow without
  // events needs an empty list. Whether a transition names the stage of its event is not looked
  // at.
  if (expected.selection === 'flow' && expected.transitions.length !== input.events.length) {
    refuse(context, ['expected', 'transitions'], 'every executable eval event requires one expected transition');
  }
  // Independent of the selection rule, so a no-flow expectation with `use_flow: true` and events
  // reports both issues.
  if (expected.selection === 'no-flow' && input.events.length > 0) {
    refuse(context, ['input', 'events'], 'no-flow evals cannot contain execution events');
  }
}, ONCE_FIELDS_PASS);
export type FlowEvalCase = z.output<typeof FlowEvalCase>;
