/*
 * Builds flow definitions for tests with few words. `route` makes a transition, `stage` takes such
 * transitions through `more`, and `flowOf` joins the stages into a flow. The values are plain
 * objects that no schema has checked.
 */
import { RESULT_CONTRACT_SCHEMA_ID } from '../identifiers.ts';
import type { FlowStage, FlowTransition, TransitionCondition } from '../stages.ts';

/** A stage that always runs and goes on to `next`. */
export function stage(id: string, next: string | null, more: Partial<FlowStage> = {}): FlowStage {
  // `more` is spread last, so it wins over the defaults, `next` included. A nested object such as
  // `retry` is replaced whole, not merged.
  return {
    id,
    name: 'A stage',
    description: 'Does its part.',
    mode: 'agent',
    role: null,
    skill: null,
    optional: false,
    assurance_profiles: ['direct', 'standard', 'assured'],
    run_if: { risk_tiers: [], context_flags_any: [], context_flags_all: [] },
    capabilities: { required: [], recommended: [], optional: [] },
    capability_fallbacks: [],
    model_role: null,
    budget: null,
    retry: { max_attempts: 1, backoff_ms: 0 },
    approval: null,
    gate_policy: null,
    transitions: [],
    default_transition: next,
    bypass_target: null,
    ...more,
  };
}

export function route(
  target: string,
  when: Partial<TransitionCondition> = {},
  max_traversals: number | null = null,
): FlowTransition {
  // Matches a completed outcome unless `when` says otherwise; pass a null outcome to match any.
  return { when: { outcome: 'completed', gate_result: null, reason_codes_any: [], ...when }, target, max_traversals };
}

/** A flow that begins at the first of its stages. */
export function flowOf(...stages: FlowStage[]) {
  // Needs at least one stage: with none, reading the id of the entry stage throws.
  return {
    schema_version: 'v1',
    id: 'delivery',
    name: 'Delivery',
    description: 'From a change to its release.',
    result_contract: RESULT_CONTRACT_SCHEMA_ID,
    entry_stage: stages[0]!.id,
    recommended_profile: 'standard',
    allow_no_flow: true,
    stages,
  };
}
