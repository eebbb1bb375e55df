/*
 * Checks which saved agents, run requests, drafts and model settings are accepted, and how a
 * workflow role's model is resolved from them. Valid base records are declared first, and each
 * case spreads its own members over one of them, so a refusal comes from what the case changes.
 * The parser tests go through passes, which also pins the message of a refusal; the route tests go
 * through routeOf, which puts canned answers in place of the services.
 */
import type { ListedEndpoint, ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test } from 'vitest';
import { endpointFingerprint } from '../connections/approval.ts';
import { parseLocalAgentDefinition, parseRunRequest, parseSavedView } from './local-agent.ts';
import { checkModelSettings } from './model-settings.ts';
import { resolveWorkflowModelRoute } from './workflow-model-route.ts';

/**
 * One version 4 UUID serves as agent, endpoint, request and run id alike, so these tests cannot
 * notice two ids being mixed up.
 */
const id = '6f0c1c52-7a3e-4d1b-9c55-0b1d6e2a4f10';
const defaultModel = { endpointId: id, model: 'small' };
const execution = { kind: 'cli', provider: 'codex' };
const agent = { id, name: 'Helper', paused: false, maxConcurrentRuns: 1 };
const endpoint: ListedEndpoint = {
  id,
  name: 'Box',
  baseUrl: 'https://box.example/v1',
  protocol: 'openai-chat',
  kind: 'vllm',
  auth: 'none',
  privateNetwork: false,
  localInference: false,
  approved: true,
  models: [{ id: 'small', tools: 'unknown', contextWindow: 8192 }],
};
/**
 * The first argument changes the inner model, the second the preference around it. A member given
 * as undefined still overrides the default, which is how a case takes the model's endpointId away.
 */
const preference = (model: object = {}, more: object = {}): ModelPreference => ({
  endpointId: id,
  model: {
    provider: 'endpoint',
    protocol: 'openai-chat',
    ...defaultModel,
    maxOutputTokens: 4096,
    inputUsdPerMillion: 0,
    outputUsdPerMillion: 0,
    ...model,
  },
  budget: { maxTurns: 8, maxTokens: 1000, maxCostUsd: 0 },
  localOnly: false,
  ...more,
});

function passes(parse: () => unknown, refusal: string): boolean {
  try {
    return Boolean(parse());
  } catch (error) {
    // An error with another message fails the test here, so a crash in a parser cannot pass for a
    // refusal.
    expect(error).toHaveProperty('message', refusal);
    return false;
  }
}

// An agent needs either a default model or an execution, not both and not neither. The time limit
// goes only with an execution and ends at 10,080 minutes, which is seven days.
test.each([
  [{ defaultModel }, true],
  [{ execution, cliTimeLimitMinutes: 10_080 }, true],
  [{}, false],
  [{ defaultModel, execution }, false],
  [{ execution, cliTimeLimitMinutes: 10_081 }, false],
  [{ defaultModel, cliTimeLimitMinutes: 1 }, false],
  [{ execution: { ...execution, effort: 'high' } }, false],
  [{ execution: { ...execution, model: '--yolo' } }, false],
  [{ defaultModel, maxConcurrentRuns: 4 }, false],
  [{ defaultModel, name: 'a\u007f' }, false],
  [{ defaultModel, color: 'red' }, false],
])('an agent with %j passes: %s', (members, passing) => {
  expect(passes(() => parseLocalAgentDefinition({ ...agent, ...members }), 'Invalid local agent definition')).toBe(
    passing,
  );
});

// A tab, line ends and U+0085 are allowed in a task, but an escape character is not. The 15,001
// emoji are 30,002 UTF-16 units.
test.each([
  [{ task: 'a\tb\r\nc\u0085', reasoningEffortOverride: null }, true],
  [{ task: 'a\u001b[0m' }, false],
  [{ task: ' \n' }, false],
  [{ task: '😀'.repeat(15_001) }, false],
  [{ reasoningEffortOverride: 'huge' }, false],
  [{ clientRequestId: '00000000-0000-0000-0000-000000000000' }, false],
])('request %# passes or not', (members, passing) => {
  const request = { cwd: '/shop', agentId: id, clientRequestId: id, task: 'a', ...members };
  expect(passes(() => parseRunRequest(request), 'Invalid local agent request')).toBe(passing);
});

test('a draft names the task that it continues exactly when it continues one', () => {
  const view = (draftMode: string, more = {}) =>
    passes(() => parseSavedView({ draft: '', draftMode, ...more }), 'Saved view unavailable');
  const follows = { continueFromRunId: id };
  expect([view('new'), view('continue', follows), view('continue'), view('new', follows)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('a draft is refused for an id that no record of ours can have', () => {
  // The first "-4" in the id is where its version digit stands, so the result keeps the form of a
  // UUID but has version 0.
  const view = { draft: '', draftMode: 'new', featureId: id.replace('-4', '-0') };
  expect(passes(() => parseSavedView(view), 'Saved view unavailable')).toBe(false);
});

// A wrong shape and a wrong fit to the endpoint give the same message, so a row does not show
// which of the two checks refused it.
test.each([
  [preference({ provider: 'xai' }), true],
  [preference({ provider: 'openai' }), false],
  [preference({ reasoningEffort: 'low' }), false],
  [preference({ endpointId: undefined }), false],
  [preference({}, { localOnly: true }), false],
  [preference({}, { budget: { maxTurns: 101, maxTokens: 1, maxCostUsd: 0 } }), false],
])('settings %# fit their endpoint or not', (settings, passing) => {
  expect(passes(() => checkModelSettings(settings, endpoint), 'Invalid model settings')).toBe(passing);
});

/**
 * The changes are laid over the endpoint that the service lists, not over the saved preference.
 */
const routeOf = (preferences: ModelPreference[], changes: object = {}) =>
  resolveWorkflowModelRoute({ ...agent, defaultModel }, '/shop', {
    'agent.preferences.get': async () => ({ preferences }),
    'agent.endpoints': async () => ({ endpoints: [{ ...endpoint, ...changes }] }),
  });

test('a role gets the smaller of the two context windows, and keeps all that older versions compare', async () => {
  const saved = preference({ contextWindow: 32_000 });
  // The saved 32,000 and the listed 8192 give 8192, while the saved model itself keeps its 32,000.
  // Tools listed as "unknown" come out as "supported".
  const capabilities = { tools: 'supported', contextWindow: 8192 };
  expect(await routeOf([saved])).toEqual({
    agent: { ...agent, defaultModel },
    preference: saved,
    route: { endpointId: id, model: saved.model, capabilities },
    policy: {
      kind: 'api',
      endpointId: id,
      destination: endpoint.baseUrl,
      funding: 'personal',
      ...capabilities,
      inputUsdPerMillion: 0,
      outputUsdPerMillion: 0,
      maxOutputTokens: 4096,
      budget: saved.budget,
    },
    destinationFingerprint: endpointFingerprint(endpoint),
    advertisedModelHash: sha256Hex(JSON.stringify(endpoint.models[0])),
  });
});

// Two preferences for the same endpoint and model are refused like a missing connection, not
// settled by taking the first. In the last row neither side gives a context window, so there is
// nothing to take the smaller of.
test.each([
  ['CONNECTION_REQUIRED', [preference(), preference()], {}],
  ['CONNECTION_REQUIRED', [preference()], { funding: 'credits' }],
  ['TOOLS_UNSUPPORTED', [preference()], { models: [{ id: 'small', tools: 'unsupported' }] }],
  ['OUTPUT_LIMIT', [preference({ maxOutputTokens: 127 })], {}],
  ['CONTEXT_REQUIRED', [preference({ contextWindow: 4095 })], {}],
  ['CONTEXT_REQUIRED', [preference()], { models: [{ id: 'small', contextWindow: null }] }],
])('a role is refused with %s (%#)', async (code, preferences, changes) => {
  await expect(routeOf(preferences, changes)).rejects.toHaveProperty('code', `NATIVE_WORKFLOW_MODEL_${code}`);
});
