/** One stage of a flow: who runs it, what it needs, when it runs at all and where its result leads. */
import { z } from 'zod';
import { closed, int, list, text } from '../../contracts/fields.ts';
import { CapabilityName, FlowIdentifier } from './identifiers.ts';
import { GateResult, PassingGateResult, ReasonCode, StageOutcome } from './stage-results.ts';

export const AssuranceProfile = z.enum(['direct', 'standard', 'assured']);
export type AssuranceProfile = z.output<typeof AssuranceProfile>;

export const RiskTier = z.enum(['low', 'medium', 'high', 'regulated']);
export type RiskTier = z.output<typeof RiskTier>;

export const StageMode = z.enum(['agent', 'human', 'automation']);
export type StageMode = z.output<typeof StageMode>;

/** A stage, or one of the two sentinels. No stage's id can begin with a dollar sign. */
export const TransitionTarget = z.union([z.enum(['$end', '$pause']), FlowIdentifier]);
export type TransitionTarget = z.output<typeof TransitionTarget>;

export function isFlowSentinel(target: TransitionTarget): boolean {
  return target === '$end' || target === '$pause';
}

export const StageCapabilities = closed({
  required: list(CapabilityName, 0, 64),
  recommended: list(CapabilityName, 0, 64),
  optional: list(CapabilityName, 0, 64),
});
export type StageCapabilities = z.output<typeof StageCapabilities>;

/** What to do when a required capability is unavailable. */
export const CapabilityFallback = closed({
  capability: CapabilityName,
  action: z.enum(['adapter', 'manual', 'human', 'skip_stage', 'pause', 'fail']),
  adapter: FlowIdentifier.nullable(),
});
export type CapabilityFallback = z.output<typeof CapabilityFallback>;

/** An empty list is no condition. */
export const StageRunCondition = closed({
  risk_tiers: list(RiskTier, 0, 4),
  context_flags_any: list(FlowIdentifier, 0, 64),
  context_flags_all: list(FlowIdentifier, 0, 64),
});
export type StageRunCondition = z.output<typeof StageRunCondition>;

export const StageBudget = closed({
  max_input_tokens: int(1, 10_000_000),
  max_output_tokens: int(1, 1_000_000),
  max_cost_usd: z.number().min(0).max(1_000_000),
  max_duration_ms: int(1, 604_800_000),
});
export type StageBudget = z.output<typeof StageBudget>;

export const StageRetry = closed({ max_attempts: int(1, 5), backoff_ms: z.literal(0) });
export type StageRetry = z.output<typeof StageRetry>;

export const StageApproval = closed({
  timing: z.literal('before'),
  type: z.enum(['start', 'stage', 'budget', 'override', 'external_action', 'release']),
});
export type StageApproval = z.output<typeof StageApproval>;

export const GatePolicy = closed({
  success_results: list(PassingGateResult, 1, 2),
  minimum_evidence_items: int(1, 100),
});
export type GatePolicy = z.output<typeof GatePolicy>;

/** A null member matches anything. */
export const TransitionCondition = closed({
  outcome: StageOutcome.nullable(),
  gate_result: GateResult.nullable(),
  reason_codes_any: list(ReasonCode, 0, 16),
});
export type TransitionCondition = z.output<typeof TransitionCondition>;

export const FlowTransition = closed({
  when: TransitionCondition,
  target: TransitionTarget,
  /** How often one run may take it. */
  max_traversals: int(1, 2).nullable(),
});
export type FlowTransition = z.output<typeof FlowTransition>;

export const FlowStage = closed({
  id: FlowIdentifier,
  name: text(1, 160),
  description: text(1, 1000),
  mode: StageMode,
  role: FlowIdentifier.nullable(),
  /** A recommendation. */
  skill: FlowIdentifier.nullable(),
  optional: z.boolean(),
  /** The profiles in which it runs. */
  assurance_profiles: list(AssuranceProfile, 1, 3),
  run_if: StageRunCondition,
  capabilities: StageCapabilities,
  capability_fallbacks: list(CapabilityFallback, 0, 64),
  model_role: FlowIdentifier.nullable(),
  budget: StageBudget.nullable(),
  retry: StageRetry,
  approval: StageApproval.nullable(),
  /** Makes it a gate. */
  gate_policy: GatePolicy.nullable(),
  design_policy: z.enum(['produce_alternatives', 'select_alternative']).optional(),
  transitions: list(FlowTransition, 0, 64),
  /** Taken when no transition matches. */
  default_transition: TransitionTarget.nullable(),
  /** Where the run goes when the stage does not run. */
  bypass_target: TransitionTarget.nullable(),
});
export type FlowStage = z.output<typeof FlowStage>;
