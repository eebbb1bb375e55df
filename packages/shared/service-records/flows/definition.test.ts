/*
 * Tests a flow's own fields and then a project's customization of a flow. Both records are closed,
 * and each row changes a valid sample and names the paths where issues should appear.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { FlowCustomization, FlowDefinition } from './definition.ts';
import { projectFlowSchemaIds } from './identifiers.ts';
import { flowOf, route, stage } from './testing/flows.ts';

/**
 * A stage that uses the optional parts, so that the rows below can push them past their limits.
 * Two traversals are accepted and three are not.
 */
const build = stage('build', '$pause', {
  transitions: [route('$end', { gate_result: 'pass' }, 2)],
  gate_policy: { success_results: ['pass'], minimum_evidence_items: 1 },
  budget: { max_input_tokens: 10_000_000, max_output_tokens: 1, max_cost_usd: 0.5, max_duration_ms: 604_800_000 },
  approval: { timing: 'before', type: 'release' },
});

// Both retry faults are reported together, since fields are checked independently. The 257 stages
// raise only the length issue, as the graph check waits until the fields pass.
describeRecord('FlowDefinition', FlowDefinition, flowOf(build), [
  [{ result_contract: projectFlowSchemaIds.stageResultEnvelope }, 'result_contract: *'],
  [{ 'stages.0.transitions.0.max_traversals': 3 }, 'stages.0.transitions.0.max_traversals: *'],
  [
    { 'stages.0.retry': { max_attempts: 6, backoff_ms: 1 } },
    'stages.0.retry.max_attempts: *',
    'stages.0.retry.backoff_ms: *',
  ],
  [
    { 'stages.0.bypass_target': '$stop' },
    'stages.0.bypass_target: must be a lowercase dot, underscore, or hyphen identifier',
  ],
  [{ 'stages.0.gate_policy.success_results': [] }, 'stages.0.gate_policy.success_results: *'],
  [{ 'stages.0.gate_policy.success_results': ['fail'] }, 'stages.0.gate_policy.success_results.0: *'],
  [{ 'stages.0.role': undefined }, 'stages.0.role: *'],
  // The graph is not looked at while a field is wrong.
  [{ name: '', entry_stage: 'none' }, 'name: *'],
  [{ stages: Array(257).fill(build) }, 'stages: *'],
]);

const document = { document_id: crypto.randomUUID(), version_id: crypto.randomUUID() };
/**
 * Every part of a customization may be left out, down to the empty override for "ship". A null
 * role is accepted as well.
 */
const customization = {
  stage_overrides: { build: { mode: 'human', role: null, adapterBindings: { 'source.read': 'git' } }, ship: {} },
  custom_skills: { lint: { ...document, capabilities: ['source.read'] } },
  role_documents: { author: { ...document, skill_slug: 'write' } },
};

// Map keys are checked as identifiers, so "Build" is refused for its capital. Capabilities belong
// to a custom skill and not to a role document.
describeRecord('FlowCustomization', FlowCustomization, customization, [
  [{ 'stage_overrides.build.mode': 'agent' }, 'stage_overrides.build.mode: *'],
  [{ 'stage_overrides.build.adapter_bindings': {} }, 'stage_overrides.build: *'],
  [{ 'stage_overrides.Build': {} }, 'stage_overrides.Build: must be a lowercase dot, underscore, or hyphen identifier'],
  [{ 'role_documents.author.capabilities': [] }, 'role_documents.author: *'],
  [{ 'custom_skills.lint.more': 1 }, 'custom_skills.lint: *'],
]);
