/** What a flow's fields cannot say: that its stages fit together, can be reached and come to an end. */
import { isPassing } from './stage-results.ts';
import { AssuranceProfile, type FlowStage, isFlowSentinel, type TransitionCondition } from './stages.ts';
import { type FlowValidationIssue, IssueList, quoted } from './validation-issues.ts';

/**
 * Asks for no more of a flow than the checks read, so a caller need not hold a complete
 * definition.
 */
interface FlowGraph {
  entry_stage: string;
  stages: readonly FlowStage[];
}

/** Where ids repeat, the last stage counts. */
type StagesById = ReadonlyMap<string, FlowStage>;

/** Every issue of a flow whose fields are valid, in the order in which the service reports them. */
export function validateFlowGraph(flow: FlowGraph): FlowValidationIssue[] {
  const issues = new IssueList();
  // `Map` keeps the last value for a repeated key. Repeats are reported on their own, and the
  // other checks still go on with this map.
  const byId: StagesById = new Map(flow.stages.map((stage) => [stage.id, stage]));
  const hasEntry = byId.has(flow.entry_stage);

  issues.reportDuplicates(
    flow.stages.map(({ id }) => id),
    'stages',
    'duplicate_stage_id',
  );
  if (!hasEntry)
    issues.add('entry_stage', 'missing_entry_stage', `entry stage ${quoted(flow.entry_stage)} does not exist`);
  // The order of these calls is the order of the reported issues within a stage, so moving one
  // changes the output. All issues of a stage come before those of the next, and the route issues
  // come last.
  for (const [index, stage] of flow.stages.entries()) {
    const at = `stages.${index}`;
    checkCapabilities(stage, at, issues);
    checkRepeats(stage, at, issues);
    checkMode(stage, at, issues);
    checkWaysOut(stage, at, issues);
    checkGate(stage, at, issues);
    checkTargets(stage, at, byId, issues);
    checkConditions(stage, at, issues);
  }
  // Without an entry stage the walk would reach nothing, and each stage would be reported as
  // unreachable on top of the real cause.
  if (hasEntry) checkRoutes(flow, byId, issues);
  return issues.found;
}

function checkCapabilities({ capabilities, capability_fallbacks }: FlowStage, at: string, issues: IssueList): void {
  // Joined so that a capability repeated across two lists is found as well. The reported index is
  // the place in the joined list: with one required and one recommended entry, the first optional
  // one is `capabilities.2`.
  const declared = [...capabilities.required, ...capabilities.recommended, ...capabilities.optional];
  issues.reportDuplicates(declared, `${at}.capabilities`, 'duplicate_capability');

  for (const [index, { capability, action, adapter }] of capability_fallbacks.entries()) {
    const fallback = `${at}.capability_fallbacks.${index}`;
    // At most one of these two issues is given for a fallback: `web.read`, declared nowhere, gets
    // the first, and `source.write`, which is merely recommended, gets the second.
    if (!declared.includes(capability)) {
      const message = `fallback references undeclared capability ${quoted(capability)}`;
      issues.add(`${fallback}.capability`, 'undeclared_capability_fallback', message);
    } else if (!capabilities.required.includes(capability)) {
      const message = `fallbacks may reference required capabilities only; ${quoted(capability)} is not required`;
      issues.add(`${fallback}.capability`, 'fallback_for_non_required_capability', message);
    }
    if (action !== 'adapter' && adapter !== null) {
      issues.add(`${fallback}.adapter`, 'unexpected_fallback_adapter', 'only adapter fallbacks may name an adapter');
    }
  }
  const covered = capability_fallbacks.map(({ capability }) => capability);
  issues.reportDuplicates(covered, `${at}.capability_fallbacks`, 'duplicate_capability_fallback');
}

function checkRepeats({ assurance_profiles, run_if, gate_policy }: FlowStage, at: string, issues: IssueList): void {
  // A flag that stands in both lists is a repeat too. The index counts through `context_flags_any`
  // first, so the path is `run_if.1` and names neither list.
  const flags = [...run_if.context_flags_any, ...run_if.context_flags_all];
  // A stage without a gate gives an empty list, in which nothing can repeat.
  const successes = gate_policy?.success_results ?? [];
  issues.reportDuplicates(assurance_profiles, `${at}.assurance_profiles`, 'duplicate_assurance_profile');
  issues.reportDuplicates(run_if.risk_tiers, `${at}.run_if.risk_tiers`, 'duplicate_risk_tier');
  issues.reportDuplicates(flags, `${at}.run_if`, 'duplicate_context_flag');
  issues.reportDuplicates(successes, `${at}.gate_policy.success_results`, 'duplicate_gate_success_result');
}

function checkMode(stage: FlowStage, at: string, issues: IssueList): void {
  if (stage.mode !== 'agent' && stage.model_role !== null) {
    issues.add(`${at}.model_role`, 'model_role_without_agent', 'only agent stages may declare a model role');
  }
  // Needs both parts: a human stage without a gate is refused, and so is a gate stage in another
  // mode.
  if (stage.design_policy === 'select_alternative' && !(stage.mode === 'human' && stage.gate_policy)) {
    const message = 'Design selection requires a human stage with an evidence gate.';
    issues.add(`${at}.design_policy`, 'design_selection_requires_human_gate', message);
  }
  if (stage.mode !== 'agent' && stage.skill !== null) {
    issues.add(`${at}.skill`, 'skill_without_agent', 'only agent stages may recommend a skill');
  }
}

function checkWaysOut(stage: FlowStage, at: string, issues: IssueList): void {
  // A bypass target does not count as a way out here, since it serves a stage that does not run.
  // The issue is put on the stage itself, as no single field is at fault.
  if (stage.transitions.length === 0 && stage.default_transition === null) {
    issues.add(at, 'dead_end_stage', 'every stage must declare a transition or default_transition');
  }
  // A stage is conditional if it leaves out an assurance profile or if one of its `run_if` lists
  // has an entry; empty lists set no condition. `['direct', 'standard']` is shorter than the full
  // set of profiles, so such a stage needs a bypass target.
  const isConditional =
    stage.assurance_profiles.length < AssuranceProfile.options.length ||
    Object.values(stage.run_if).some((condition) => condition.length > 0);
  if (isConditional && stage.bypass_target === null) {
    const message = 'conditional stages require a bypass target when they do not run';
    issues.add(`${at}.bypass_target`, 'conditional_stage_without_fallback', message);
  }
}

/** A gate lets nothing through by default: it routes each result by name, and pauses on all others. */
function checkGate({ gate_policy, transitions, default_transition }: FlowStage, at: string, issues: IssueList): void {
  if (!gate_policy) return;
  if (default_transition !== '$pause') {
    const message = 'gate stages must pause when no explicit result transition matches';
    issues.add(`${at}.default_transition`, 'gate_default_must_pause', message);
  }
  for (const result of gate_policy.success_results) {
    // Both parts must be named. A route whose outcome is null would match a completed result as
    // well, but it does not count as explicit.
    if (transitions.some(({ when }) => when.outcome === 'completed' && when.gate_result === result)) continue;
    const message = `gate success result ${quoted(result)} requires an explicit completed transition`;
    issues.add(`${at}.transitions`, 'gate_success_transition_missing', message);
  }

  for (const [index, transition] of transitions.entries()) {
    const { outcome, gate_result: result } = transition.when;
    const when = `${at}.transitions.${index}.when`;
    // A null outcome matches `completed` too, so it is refused along with the plain one. A route
    // for `waiting` may leave the gate result open, because it cannot match a completed
    // submission.
    if (result === null && (outcome === null || outcome === 'completed')) {
      const message = 'gate routes that can match completed submissions require an explicit gate result';
      issues.add(`${when}.gate_result`, 'gate_completed_result_wildcard', message);
    }
    if (result === 'skipped' || result === 'not_applicable') {
      const message = `gate result ${quoted(result)} must pause and cannot have a routing transition`;
      issues.add(`${when}.gate_result`, 'gate_bypass_result_transition', message);
    }
    if (isPassing(result) && !gate_policy.success_results.includes(result)) {
      const message = `gate success result ${quoted(result)} is not declared by gate_policy`;
      issues.add(`${when}.gate_result`, 'undeclared_gate_success_transition', message);
    }
    // Separate from the check before it, so one route can break both: `pass_with_advisories` with
    // a null outcome, at a gate that declares `pass` alone, gives an undeclared result and an
    // outcome that is not explicit.
    if (isPassing(result) && outcome !== 'completed') {
      const message = `gate success result ${quoted(result)} requires outcome=completed`;
      issues.add(`${when}.outcome`, 'gate_success_outcome_not_explicit', message);
    }
  }
}

function checkTargets(stage: FlowStage, at: string, byId: StagesById, issues: IssueList): void {
  const check = (field: string, target: string | null) => {
    // Null means that no target is set, and sentinels such as `$end` and `$pause` are not stages,
    // so neither is looked up.
    if (target === null || isFlowSentinel(target) || byId.has(target)) return;
    issues.add(`${at}.${field}`, 'missing_transition_target', `transition target ${quoted(target)} does not exist`);
  };
  for (const [index, { target }] of stage.transitions.entries()) check(`transitions.${index}.target`, target);
  check('default_transition', stage.default_transition);
  check('bypass_target', stage.bypass_target);
}

function checkConditions({ transitions }: FlowStage, at: string, issues: IssueList): void {
  // The list of names makes `JSON.stringify` write these three keys in this order, so equal
  // conditions give equal texts however their keys were ordered. The target is left out: two
  // routes with one condition and different targets are a duplicate.
  const conditions = transitions.map(({ when }) =>
    JSON.stringify(when, ['outcome', 'gate_result', 'reason_codes_any']),
  );
  issues.reportDuplicates(conditions, `${at}.transitions`, 'duplicate_transition_condition');

  for (const [index, { when }] of transitions.entries()) {
    if (canMatch(when)) continue;
    const message =
      'waiting and blocked results always use gate_result=not_applicable, so this transition can never match';
    issues.add(`${at}.transitions.${index}.when`, 'impossible_transition_condition', message);
  }
}

function canMatch({ outcome, gate_result }: TransitionCondition): boolean {
  // False only for a `waiting` or `blocked` outcome together with a gate result other than
  // `not_applicable`, such as `waiting` with `fail`. Null on either side leaves room for a match.
  // The walk uses the same test, so a route refused here does not make its target reachable.
  return outcome === null || outcome === 'completed' || gate_result === null || gate_result === 'not_applicable';
}

function checkRoutes({ entry_stage, stages }: FlowGraph, byId: StagesById, issues: IssueList): void {
  const { reached, unboundedCycles } = walkFrom(entry_stage, byId);
  for (const cycle of unboundedCycles) {
    const message = `flow cycles require max_traversals on at least one cycle edge (${cycle})`;
    issues.add('stages', 'unbounded_flow_cycle', message);
  }
  for (const [index, { id }] of stages.entries()) {
    if (reached.has(id)) continue;
    issues.add(`stages.${index}.id`, 'unreachable_stage', `stage ${quoted(id)} is unreachable from entry_stage`);
  }
  // Works because the walk records sentinels in `reached` like stages. A default or bypass target
  // of `$end` counts as well as a transition.
  if (!reached.has('$end')) {
    issues.add('stages', 'missing_terminal', 'at least one $end transition must be reachable from entry_stage');
  }
}

/**
 * Depth first, and so never deeper than a flow has stages. Like the service, it enters each stage once, and judges a
 * cycle by the way on which it first came.
 */
function walkFrom(entry: string, byId: StagesById): { reached: Set<string>; unboundedCycles: string[] } {
  const reached = new Set<string>();
  const unboundedCycles: string[] = [];
  // Holds just the stages between the entry and the current one, each with the place where its id
  // starts in the route and the number of bounded edges taken to get there.
  const onPath = new Map<string, { offsetInRoute: number; boundedEdges: number }>();

  // The route is one text that each cycle slices: a large flow can close thousands of long ones.
  const visit = (id: string, route: string, boundedEdges: number) => {
    // Must come before the test of `reached`: a stage on the path has been reached already, so the
    // other order would find no cycle at all.
    const earlier = onPath.get(id);
    // An equal count means that no bounded edge was taken since the stage was entered. In a
    // bounded `a` to `b`, then `b -> c -> b`, the count is 1 both times at `b`, so the cycle is
    // reported. The route `a -> b -> c -> ` is cut at offset 5, which leaves `b -> c -> `, and the
    // id closes it. Off the path, `earlier` is undefined and equals no count.
    if (earlier?.boundedEdges === boundedEdges) unboundedCycles.push(route.slice(earlier.offsetInRoute) + id);
    if (reached.has(id)) return;
    // Recorded before the lookup, so that `$end` gets into the set although it has no stage.
    reached.add(id);
    const stage = byId.get(id);
    // Sentinels and missing targets end the way here; `checkTargets` reports the missing ones.
    if (!stage) return;

    // Set before any target is visited, so that a stage leading straight back to itself is found
    // as `a -> a`.
    onPath.set(id, { offsetInRoute: route.length, boundedEdges });
    const onward = `${route}${id} -> `;
    for (const { when, target, max_traversals } of stage.transitions) {
      // Transitions come before the default and the bypass. Since a stage is entered once, this
      // order decides by which way it is first reached and which cycles are reported.
      if (canMatch(when)) visit(target, onward, max_traversals === null ? boundedEdges : boundedEdges + 1);
    }
    for (const target of [stage.default_transition, stage.bypass_target]) {
      // These two edges have no `max_traversals`, so they leave the count unchanged.
      if (target !== null) visit(target, onward, boundedEdges);
    }
    // Taken off once its ways are walked. If `c` stayed on after `a -> b -> c`, the bypass from
    // `a` to `c` would look like a cycle, though it is just a second way there.
    onPath.delete(id);
  };
  visit(entry, '', 0);
  return { reached, unboundedCycles };
}
