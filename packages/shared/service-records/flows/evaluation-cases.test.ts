/*
 * Starts from one valid case, applies small changes given as dotted paths, and names the issues
 * that each change must cause. A row without issue texts must stay valid. A `*` leaves the wording
 * of a message open.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { FlowEvalCase } from './evaluation-cases.ts';

/**
 * Spread into both `input` and `expected`, because the schema keeps these fields flat in both
 * places.
 */
const conditions = {
  profile: 'standard',
  risk_tier: 'low',
  context_flags: ['ui'],
  available_capabilities: ['source.read'],
};
const bindings = { 'source.read': 'git' };
/**
 * Valid as it stands: the two events, an approval and a stage result, are matched by two expected
 * transitions, `execute` and `complete`.
 */
const evalCase = {
  schema_version: 'vextal.flow-eval/v1',
  id: 'happy',
  title: 'All passes',
  input: {
    use_flow: true,
    ...conditions,
    available_adapters: ['git'],
    capability_adapters: bindings,
    stage_overrides: { build: { mode: 'agent', adapter_bindings: bindings } },
    events: [
      { kind: 'approval', stage: 'build', decision: 'approved' },
      {
        kind: 'stage_result',
        stage: 'build',
        outcome: 'completed',
        gate_result: 'pass',
        reason_codes: [],
        attempt: 1,
        evidence_items: 0,
      },
    ],
  },
  expected: {
    selection: 'flow',
    ...conditions,
    entry_stage: 'build',
    enabled_stages: ['build'],
    bypassed_stages: [],
    paused_stages: [],
    required_approvals: ['build'],
    protected_execution_stages: [],
    stage_expectations: [{ stage: 'build', availability: 'enabled', effective_mode: 'agent', adapter_bindings: {} }],
    transitions: ['execute', 'complete'].map((action) => ({
      stage: 'build',
      action,
      target_stage: null,
      bypassed_stages: [],
    })),
    replay: 'deterministic',
    bounded_edges: [
      { from_stage: 'build', to_stage: 'build', gate_result: 'fail', reason_code: null, max_traversals: 2 },
    ],
  },
};
const expected = { selection: 'no-flow', reason: 'user_declined' };
const MISMATCH = 'expected.selection: expected selection must match input.use_flow';

// The empty title hides the selection mismatch in its row, because checks across fields wait until
// the fields pass. A no-flow expectation against `use_flow: true` and two events breaks two rules
// at once. `attempt` on event 0 fails because that event is an approval, which has no such field.
describeRecord('FlowEvalCase', FlowEvalCase, evalCase, [
  [{ 'input.use_flow': false, 'input.events': [], expected }],
  [{ 'input.use_flow': false }, MISMATCH],
  [{ 'input.use_flow': false, title: '' }, 'title: *'],
  [{ expected }, MISMATCH, 'input.events: no-flow evals cannot contain execution events'],
  [{ 'input.events': [] }, 'expected.transitions: every executable eval event requires one expected transition'],
  [{ 'input.events.0.attempt': 1 }, 'input.events.0: *'],
  [{ 'input.stage_overrides.build.adapterBindings': {} }, 'input.stage_overrides.build: *'],
  [
    { 'input.capability_adapters.source': 'git' },
    'input.capability_adapters.source: must be a namespaced lowercase capability such as source.read',
  ],
]);
