/*
 * Starts from an approval, a step and an endpoint that fit together, and checks the route that
 * comes out of them. Each further case then spoils one part and expects a refusal, so the starting
 * set must stay valid or those cases would prove nothing.
 */
import type { ListedEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { expect, test } from 'vitest';
import type { RoleApproval } from '../role-approval.ts';
import { stepModelRoutes } from './model-routes.ts';

/**
 * Makes new objects at each call, so a case can change them freely. The step asks for 1000 output
 * tokens where 2000 are approved, and the endpoint lists a window of 32,000 against the approved
 * 64,000, which lets the first test see which figure wins.
 */
function approved() {
  const model = {
    provider: 'endpoint',
    protocol: 'openai-chat',
    model: 'small',
    maxOutputTokens: 2000,
    contextWindow: 64_000,
  };
  const binding = {
    provider: 'endpoint',
    protocol: 'openai-chat',
    provider_model_id: 'small',
    funding: 'personal',
    max_output_tokens: 1000,
    execution_target: { kind: 'endpoint', endpoint_id: 'home', node_id: 'laptop' },
  };
  const listed = { id: 'small', tools: 'supported', contextWindow: 32_000 };
  const endpoint = { id: 'home', approved: true, protocol: 'openai-chat', localInference: true, models: [listed] };
  const modelAgent = { memoryMode: 'read', defaultModel: { endpointId: 'home', model: 'small' } };
  const approval = {
    nodeId: 'laptop',
    localOnly: true,
    allowMemoryWrites: false,
    modelAgent,
    routes: [{ endpointId: 'home', model }],
  };
  const step = { kind: 'task', execution: 'external', model_binding: binding };
  // The parts are also nested in one another by reference, so a change to the binding shows in the
  // step, and one to the listed model shows in the endpoint.
  return { binding, listed, endpoint, modelAgent, approval, step };
}
type Approved = ReturnType<typeof approved>;
const routesOf = ({ approval, step, endpoint }: Approved) =>
  stepModelRoutes(approval as unknown as RoleApproval, step as WorkflowStep, [endpoint as ListedEndpoint]);

test('a stage gets the approved model with the step’s output limit and the smallest known window', () => {
  expect(routesOf(approved())).toMatchObject([
    { endpointId: 'home', model: { model: 'small', maxOutputTokens: 1000, contextWindow: 32_000 } },
  ]);
});

// An output limit of 2001 is one over the approved 2000. A fallback to a model that is not
// approved refuses the whole stage, even though the first choice is fine.
test.for<[keyof Approved, object]>([
  ['binding', { provider_model_id: 'large' }],
  ['binding', { max_output_tokens: 2001 }],
  ['binding', { funding: 'workspace' }],
  ['binding', { reasoning_effort: 'high' }],
  ['binding', { execution_target: { kind: 'endpoint', endpoint_id: 'other', node_id: 'laptop' } }],
  ['binding', { execution_target: { kind: 'endpoint', endpoint_id: 'home', node_id: 'other' } }],
  ['binding', { fallbacks: [{ ...approved().binding, provider_model_id: 'large' }] }],
  ['step', { result_email: {} }],
  ['endpoint', { approved: false }],
  ['endpoint', { localInference: false }],
  ['listed', { tools: 'unsupported' }],
  ['modelAgent', { memoryMode: 'read-write' }],
])('and none when the %s has %j', ([part, changes]) => {
  const changed = approved();
  // Changes the part in place; a copy would not reach the approval, step or endpoint that holds
  // it.
  Object.assign(changed[part], changes);
  expect(() => routesOf(changed)).toThrow('requires local review');
});
