/*
 * Checks the graph rules through `FlowDefinition`, by changing one part of a valid flow and naming
 * the issues that must follow. The first group works on the fields of a single stage and its gate,
 * the second on the routes between stages. The last tests look at the form of issue paths and at a
 * flow of the largest size, where `validateFlowGraph` is also called directly.
 */
import { expect, test } from 'vitest';
import { type Case, changed, describeRecord } from '../../contracts/testing/cases.ts';
import { FlowDefinition } from './definition.ts';
import { validateFlowGraph } from './graph-checks.ts';
import { ReasonCode } from './stage-results.ts';
import type { FlowStage } from './stages.ts';
import { flowOf, route, stage } from './testing/flows.ts';

/** Cases whose paths all begin at one stage. */
function atStage(index: number, cases: Case[]): Case[] {
  // Serves changed paths and issue texts alike: at index 0, `skill: ...` becomes `stages.0.skill:
  // ...`. A text that starts with a colon is about the stage itself and is joined without a dot,
  // as `stages.0: ...`.
  const within = (path: string) => `stages.${index}${path.startsWith(':') ? '' : '.'}${path}`;
  return cases.map(([change, ...issues]) => [
    Object.fromEntries(Object.entries(change).map(([path, value]) => [within(path), value])),
    ...issues.map(within),
  ]);
}

const fallback = { capability: 'source.read', action: 'adapter', adapter: 'git' } as const;
/**
 * Holds one required and one recommended capability, so that rows can tell a fallback for an
 * undeclared capability from one for a declared capability that is not required.
 */
const build = stage('build', 'review', {
  capabilities: { required: ['source.read'], recommended: ['source.write'], optional: [] },
  capability_fallbacks: [fallback],
});
/**
 * A valid gate: it pauses by default, names a route for its one success result, and sends failures
 * back to `build`. That way back closes a cycle, which is allowed because the edge has a bound of
 * 1.
 */
const review = stage('review', '$pause', {
  gate_policy: { success_results: ['pass'], minimum_evidence_items: 1 },
  transitions: [route('$end', { gate_result: 'pass' }), route('build', { gate_result: 'fail' }, 1)],
});

const NO_BYPASS =
  'bypass_target: conditional_stage_without_fallback: conditional stages require a bypass target when they do not run';
const NO_HUMAN_GATE =
  'design_policy: design_selection_requires_human_gate: Design selection requires a human stage with an evidence gate.';
const NO_END = 'stages: missing_terminal: at least one $end transition must be reachable from entry_stage';
const IMPOSSIBLE =
  'impossible_transition_condition: waiting and blocked results always use gate_result=not_applicable, so this transition can never match';
/**
 * `ids` is the walked way with the first stage repeated at the end, as in `b -> c -> b`.
 */
const cycle = (ids: string) =>
  `stages: unbounded_flow_cycle: flow cycles require max_traversals on at least one cycle edge (${ids})`;

// Indexes in the duplicate issues count through joined lists. The optional `source.read` is entry
// 2, after one required and one recommended capability, and `ui` in `context_flags_all` is entry
// 1, after the one in `context_flags_any`. In the row with two equal routes the targets differ,
// `gone` and `$end`, and it is still a duplicate, because conditions alone are compared.
describeRecord('the stages of a flow', FlowDefinition, flowOf(build, review), [
  ...atStage(0, [
    [
      { 'capabilities.optional': ['source.read'] },
      'capabilities.2: duplicate_capability: "source.read" duplicates entry 0',
    ],
    [
      { 'capability_fallbacks.0': { ...fallback, capability: 'web.read', action: 'pause' } },
      'capability_fallbacks.0.capability: undeclared_capability_fallback: fallback references undeclared capability "web.read"',
      'capability_fallbacks.0.adapter: unexpected_fallback_adapter: only adapter fallbacks may name an adapter',
    ],
    [
      { 'capability_fallbacks.0.capability': 'source.write' },
      'capability_fallbacks.0.capability: fallback_for_non_required_capability: fallbacks may reference required capabilities only; "source.write" is not required',
    ],
    [
      { 'capability_fallbacks.1': fallback },
      'capability_fallbacks.1: duplicate_capability_fallback: "source.read" duplicates entry 0',
    ],
    [
      { 'assurance_profiles.2': 'standard' },
      'assurance_profiles.2: duplicate_assurance_profile: "standard" duplicates entry 1',
    ],
    [{ assurance_profiles: ['direct', 'standard'] }, NO_BYPASS],
    [{ 'run_if.context_flags_all': ['ui'] }, NO_BYPASS],
    [
      {
        run_if: { risk_tiers: ['low', 'low', 'low'], context_flags_any: ['ui'], context_flags_all: ['ui'] },
        bypass_target: '$end',
      },
      'run_if.risk_tiers.1: duplicate_risk_tier: "low" duplicates entry 0',
      'run_if.risk_tiers.2: duplicate_risk_tier: "low" duplicates entry 0',
      'run_if.1: duplicate_context_flag: "ui" duplicates entry 0',
    ],
    [{ model_role: 'author', skill: 'write', design_policy: 'produce_alternatives' }],
    [
      { mode: 'human', model_role: 'author', skill: 'write', design_policy: 'select_alternative' },
      'model_role: model_role_without_agent: only agent stages may declare a model role',
      NO_HUMAN_GATE,
      'skill: skill_without_agent: only agent stages may recommend a skill',
    ],
    [
      { transitions: [route('gone'), route('$end')], bypass_target: 'lost' },
      'transitions.0.target: missing_transition_target: transition target "gone" does not exist',
      'bypass_target: missing_transition_target: transition target "lost" does not exist',
      String.raw`transitions.1: duplicate_transition_condition: "{\"outcome\":\"completed\",\"gate_result\":null,\"reason_codes_any\":[]}" duplicates entry 0`,
    ],
  ]),
  ...atStage(1, [
    [{ mode: 'human', design_policy: 'select_alternative' }],
    [{ design_policy: 'select_alternative' }, NO_HUMAN_GATE],
    [
      { 'gate_policy.success_results.1': 'pass' },
      'gate_policy.success_results.1: duplicate_gate_success_result: "pass" duplicates entry 0',
    ],
    [
      { default_transition: '$end' },
      'default_transition: gate_default_must_pause: gate stages must pause when no explicit result transition matches',
    ],
    [
      { 'transitions.0': route('$end') },
      'transitions: gate_success_transition_missing: gate success result "pass" requires an explicit completed transition',
      'transitions.0.when.gate_result: gate_completed_result_wildcard: gate routes that can match completed submissions require an explicit gate result',
    ],
    [{ 'transitions.2': route('$pause', { outcome: 'waiting' }) }],
    [
      { 'transitions.2': route('$end', { gate_result: 'skipped' }) },
      'transitions.2.when.gate_result: gate_bypass_result_transition: gate result "skipped" must pause and cannot have a routing transition',
    ],
    [
      { 'transitions.2': route('$end', { outcome: null, gate_result: 'pass_with_advisories' }) },
      'transitions.2.when.gate_result: undeclared_gate_success_transition: gate success result "pass_with_advisories" is not declared by gate_policy',
      'transitions.2.when.outcome: gate_success_outcome_not_explicit: gate success result "pass_with_advisories" requires outcome=completed',
    ],
  ]),
]);

// The base is a plain chain from `a` through `b` and `c` to `$end`. With an unknown entry stage,
// no stage is reported as unreachable, because the walk does not start. With a second `c` that
// pauses, the later `c` replaces the first in the walk, and so `$end` is lost. A route for
// `waiting` with `fail` cannot match, so it does not make `c` reachable. One bounded edge anywhere
// in a cycle is enough, as the row with a bound of 2 from `b` to `c` shows.
describeRecord('the routes of a flow', FlowDefinition, flowOf(stage('a', 'b'), stage('b', 'c'), stage('c', '$end')), [
  [
    { entry_stage: 'z', 'stages.2.default_transition': null },
    'entry_stage: missing_entry_stage: entry stage "z" does not exist',
    'stages.2: dead_end_stage: every stage must declare a transition or default_transition',
  ],
  [{ 'stages.3': stage('c', '$pause') }, 'stages.3: duplicate_stage_id: "c" duplicates entry 2', NO_END],
  [
    { 'stages.1': stage('b', '$pause', { transitions: [route('c', { outcome: 'waiting', gate_result: 'fail' })] }) },
    `stages.1.transitions.0.when: ${IMPOSSIBLE}`,
    'stages.2.id: unreachable_stage: stage "c" is unreachable from entry_stage',
    NO_END,
  ],
  [{ 'stages.2.transitions': [route('b')] }, cycle('b -> c -> b')],
  [{ 'stages.2.transitions': [route('b', {}, 1)] }],
  [{ 'stages.2.transitions': [route('b')], 'stages.1': stage('b', null, { transitions: [route('c', {}, 2)] }) }],
  // A bound on the way to a cycle does not bound it.
  [{ 'stages.2.bypass_target': 'b', 'stages.0.transitions': [route('b', {}, 1)] }, cycle('b -> c -> b')],
  [{ 'stages.0.bypass_target': 'a' }, cycle('a -> a')],
  // Two ways to one stage are no cycle.
  [{ 'stages.0.bypass_target': 'c' }],
]);

test('an issue is refused at its path, with list indexes as numbers', () => {
  // Entry 1 is the route for failures, so its new target breaks no gate rule and the missing
  // target comes first among the issues.
  const flow = changed(flowOf(build, review), { 'stages.1.transitions.1.target': 'gone' });
  expect(FlowDefinition.safeParse(flow).error?.issues[0]?.path).toEqual(['stages', 1, 'transitions', 1, 'target']);
});

/** The most stages with the longest ids in one chain, each with the most transitions, all back to the first stage. */
function largestFlow(maxTraversals: number | null) {
  // Padded to 128 characters, the longest id that `FlowIdentifier` takes; the number in front
  // keeps the ids distinct.
  const id = (index: number) => `s${index}`.padEnd(128, 'x');
  // Reads the numbers 0 to 63 as bit masks over the reason codes: 5 is binary 101 and picks codes
  // 0 and 2. This gives 64 different conditions as long as there are at least six codes; with
  // fewer, some would repeat and be reported as duplicates.
  const transitions = Array.from({ length: 64 }, (_, bits) =>
    route(id(0), { reason_codes_any: ReasonCode.options.filter((_, bit) => (bits >> bit) % 2 === 1) }, maxTraversals),
  );
  // The default leads to the next stage and the last one, 255, leads to `$end`, so the walk must
  // go 256 stages deep.
  const link = (index: number): FlowStage => stage(id(index), index < 255 ? id(index + 1) : '$end', { transitions });
  return flowOf(...Array.from({ length: 256 }, (_, index) => link(index)));
}

test('a flow of the largest size is answered', () => {
  // Each way back adds a bounded edge, so no cycle is left without a bound.
  expect(FlowDefinition.safeParse(largestFlow(1)).success).toBe(true);
  // Without bounds each of the 64 routes of each of the 256 stages closes a cycle of its own,
  // which makes 16,384 issues and no others.
  expect(FlowDefinition.safeParse(largestFlow(null)).error?.issues.length).toBe(256 * 64);
  // The last cycle found starts at stage 255, the deepest. Its text names all 256 stages and then
  // the first one again, hence 257 pieces.
  expect(validateFlowGraph(largestFlow(null)).at(-1)?.message.split(' -> ')).toHaveLength(257);
});
