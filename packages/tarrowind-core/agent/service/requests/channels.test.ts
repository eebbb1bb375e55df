import { randomUUID } from 'node:crypto';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { expect, test } from 'vitest';
import { creditEndpoint } from '../../credit/catalogue.ts';
import { creditUsageView } from '../../credit/notices.ts';
import { createAgentChannels } from './channels.ts';
import type { AgentChannelHooks } from './hooks.ts';

const cwd = '/work';
const id = randomUUID();
/**
 * A definition that the table accepts. The refused cases and the changed agents below are spread
 * from it, so that they differ from it in one respect.
 */
const codex = { id, name: 'Ann', execution: { kind: 'cli', provider: 'codex' }, paused: false, maxConcurrentRuns: 1 };
const start = { cwd, agentId: id, clientRequestId: id, task: 'Go' };
const endpoint = { id, name: 'Mine', baseUrl: 'https://EXAMPLE.test:443/v1/', privateNetwork: false };
const INVALID = 'Invalid local agent metadata';

/**
 * Adds the fields that a listed agent needs beside its definition; a caller's own `activeTasks`
 * replaces the empty one, because the spread comes last.
 */
const listOf = (...agents: object[]) => ({
  agents: agents.map((agent) => ({ availability: 'ready', activeTasks: [], recentTasks: [], ...agent })),
  deviceConcurrency: { active: 0, limit: 3 },
});

type Request = Record<string, unknown>;

/** `steps` tells all that reached the service or the user, in order. */
function channelsOn(service: (key: string, request: Request) => unknown, hooks: Partial<AgentChannelHooks> = {}) {
  // Filled while a channel runs and returned as the same array, so it must be read after the
  // channel has settled.
  const steps: string[] = [];
  // The step is noted when the hook is called, not when it is built here.
  const noting =
    <T>(step: string, answer: T) =>
    async () => {
      steps.push(step);
      return answer;
    };
  // The cast allows hooks to be absent. Without an override there is no `approveCredits`, which
  // stands for credit funding being switched off.
  const channels = createAgentChannels({
    async call(key: string, request: Request) {
      // Saving an agent names its intent `intentId`, and endpoints, keys and credits name it
      // `localIntentId`; both are noted alike. The step is noted before the service answers, so a
      // call that fails is listed too.
      steps.push(request.intentId || request.localIntentId ? `${key} with intent` : key);
      return service(key, request);
    },
    captureIntent: noting('intent', 'an intent'),
    approveCli: noting('dialog', true),
    approve: noting('dialog', true),
    promptKey: noting('prompt', 'sk-1'),
    platform: 'linux',
    ...hooks,
  } as AgentChannelHooks);
  return { channels, steps };
}

type Name = keyof ReturnType<typeof createAgentChannels>;

// Several of these are right but for one surplus member, such as an `intentId` or a `key`: the
// request schemas are closed, so a page cannot supply what the shell must obtain itself.
test.each<[Name, unknown]>([
  ['localAgents', { cwd, agentId: id }],
  ['localAgents', { cwd: 'relative' }],
  ['localAgents', undefined],
  ['localModels', { cwd, provider: 'antigravity' }],
  ['startLocalAgent', { ...start, task: 'x'.repeat(30_001) }],
  ['startLocalAgent', { ...start, task: 'a\0b' }],
  ['startLocalAgent', { ...start, task: ' \n' }],
  ['startLocalAgent', { ...start, cliOverride: { model: '--yolo' } }],
  ['startLocalAgent', { ...start, cliOverride: { effort: 'high' } }],
  ['saveLocalAgent', { cwd, agent: codex, intentId: id }],
  ['saveLocalAgent', { cwd, agent: { ...codex, defaultModel: { endpointId: id, model: 'm' } } }],
  ['saveLocalAgent', { cwd, agent: { ...codex, name: 'two\nlines' } }],
  ['localHistory', { cwd, agentId: id, limit: 51 }],
  ['answerApproval', { cwd, runId: id, approvalId: id, turnId: 't', decision: 'always' }],
  ['revealSavedFile', { runId: id, name: '../../etc/passwd' }],
  ['approve', { cwd, endpoint, localIntentId: id }],
  ['approve', { cwd, endpoint: { ...endpoint, name: 'Mine?\n\nNothing will be sent' } }],
  ['setupKey', { cwd, endpointId: id, key: 'sk-1' }],
])('a wrong request of %s is refused before any work (%#)', async (name, request) => {
  // The service would answer anything with an empty record, so the refusal below can only come
  // from the check of the request.
  const { channels, steps } = channelsOn(() => ({}));
  await expect(channels[name](request)).rejects.toThrow(INVALID);
  // No intent, no dialog and no call: the check comes before the answer is run.
  expect(steps).toEqual([]);
});

const summaries = (count: number) => Array.from({ length: count }, () => ({ runId: id, state: 'completed' }));
const runtime = { provider: 'codex', state: 'ready', message: 'Ready.' };

// These replies are wrong in relation to something else: more tasks than the page size (51 without
// a limit, 11 for a limit of 10), one provider listed twice, another run than the one to resume, 4
// active where 3 is the limit. The reply schema never sees the request, so the count for a limit
// of 10 and the run's id have to be compared in the answer itself.
test.each<[Name, object, object]>([
  ['localHistory', { cwd, agentId: id }, { tasks: summaries(51), nextCursor: null }],
  ['localHistory', { cwd, agentId: id, limit: 10 }, { tasks: summaries(11), nextCursor: null }],
  ['localRuntimes', { cwd }, { runtimes: [runtime, runtime] }],
  ['resumeLocalAgent', { cwd, agentId: id, runId: id }, { runId: randomUUID() }],
  ['localAgents', { cwd }, { ...listOf(), deviceConcurrency: { active: 4, limit: 3 } }],
])('a wrong reply to %s is a failure (%#)', async (name, request, reply) => {
  await expect(channelsOn(() => reply).channels[name](request)).rejects.toThrow(INVALID);
});

test('a reply is rebuilt from what the page may see', async () => {
  // One reply serves both calls: the channels take the members they declare and leave the others
  // out.
  const { channels } = channelsOn(() => ({ runId: id, runtimes: [{ ...runtime, executable: '/bin/codex' }] }));
  // `executable`, a path on this device, does not reach the page, and `support` is added on the
  // way.
  expect(await channels.localRuntimes({ cwd })).toEqual({ runtimes: [{ ...runtime, support: 'limited' }] });
  // The longest task that passes: a tab, a line feed and 29,998 letters make 30,000 characters,
  // and one more is refused above. Space around the text counts towards the length.
  expect(await channels.startLocalAgent({ ...start, task: `\t\n${'x'.repeat(29_998)}` })).toEqual({ runId: id });
});

const SAVE = 'agent.local.save';
/**
 * The intent is captured before the dialog opens, so that the save is bound to whoever was there
 * when the question was put.
 */
const ASKED = ['intent', 'dialog', `${SAVE} with intent`];
/**
 * Beginning to remember opens no dialog, yet the save still carries an intent.
 */
const BEGINS = ['intent', `${SAVE} with intent`];
const remembering = { ...codex, memoryMode: 'read-write' };

// The columns are the agent as stored, the agent to save, whether the service still holds a valid
// consent, and the steps after the list was read.
test.each([
  ['is new', undefined, codex, true, ASKED],
  ['is unchanged', codex, codex, true, [SAVE]],
  ['changes its CLI', codex, { ...codex, execution: { kind: 'cli', provider: 'cursor' } }, true, ASKED],
  ['begins to remember', codex, remembering, true, BEGINS],
  ['has a stale consent', codex, codex, false, [SAVE, ...ASKED]],
  ['remembers and has a stale consent', remembering, remembering, false, [SAVE, ...ASKED]],
  ['begins to remember and has a stale consent', codex, remembering, false, [...BEGINS, ...ASKED]],
])('who is asked when an agent %s', async (_, before, agent, consented, expected) => {
  const { channels, steps } = channelsOn((key, { intentId, onlyMemory }) => {
    // Any other key is the list, from which the channel learns what was stored before.
    if (key !== SAVE) return before ? listOf(before) : listOf();
    // A stale consent is renewed only by a save with an intent that is not limited to memory. In
    // the last case the save with the memory intent is therefore refused, and the dialog and a
    // second intent follow.
    if (!consented && (!intentId || onlyMemory)) throw codedError('NATIVE_CLI_APPROVAL', 'Approve it.');
    return { saved: true, agent };
  });
  expect(await channels.saveLocalAgent({ cwd, agent })).toEqual({ saved: true, agent });
  expect(steps).toEqual(['agent.local.list', ...expected]);
});

// Without the hook nothing is added. A refusal stops after the intent, and an agreement is sent to
// the service before the start is repeated. The dialog itself is not among the steps, since these
// hooks are not made with `noting`.
test.each([
  [undefined, []],
  [async () => false, ['intent']],
  [async () => true, ['intent', 'agent.credits.consent with intent', 'agent.local.start']],
])(
  'a start that lacks the agreement to credits is repeated once, and only after it (%#)',
  async (approveCredits, more) => {
    const refusal = codedError('NATIVE_CREDIT_CONSENT', 'Agree first.');
    // The start fails each time, so a second repetition would show up as a further step.
    const service = (key: string) => (key === 'agent.local.start' ? Promise.reject(refusal) : {});
    const { channels, steps } = channelsOn(service, approveCredits && { approveCredits });
    // The page gets the service's own error, the same object, whether the user was not asked,
    // declined, or agreed in vain.
    await expect(channels.startLocalAgent(start)).rejects.toBe(refusal);
    expect(steps).toEqual(['agent.local.start', ...more]);
  },
);

test('a key goes from its prompt to the service alone, for the user who was there before it opened', async () => {
  const status = { provider: 'openai-chat', updated_at: null };
  // The service reports `configured` only if the typed key reached it, and echoes the key to show
  // that the reply to the page is stripped of it.
  const { channels, steps } = channelsOn((_, { key }) => ({ ...status, configured: key === 'sk-1', key }));
  expect(await channels.setupKey({ cwd, endpointId: id })).toEqual({ ...status, configured: true });
  expect(steps).toEqual(['intent', 'prompt', 'agent.key.set with intent']);
});

test('unsound credit records are dropped, and the rest stays', async () => {
  const credit = { ...creditEndpoint({ baseUrl: 'https://a.test' }, { consented: true }), approved: true };
  // The second is a credit endpoint under a foreign id. It is dropped, while the plain endpoint
  // and the genuine credit endpoint stay.
  const endpoints = [endpoint, { ...credit, id }, credit];
  const creditFunding = creditUsageView([]);
  // The status answer echoes its request, which lets the test choose the record that comes back.
  const { channels } = channelsOn((key, request) => (key === 'agent.status' ? request : { endpoints }));
  expect(await channels.endpoints({ cwd })).toEqual({ endpoints: [endpoint, credit] });
  expect(await channels.status({ id, creditFunding })).toEqual({ id, creditFunding });
  // A label of 201 characters costs the reply its `creditFunding` and nothing else.
  expect(await channels.status({ id, creditFunding: { ...creditFunding, label: 'x'.repeat(201) } })).toEqual({ id });
});

test('of many running tasks, those that wait for the user come first; a folder that fails is left out', async () => {
  // `/0` exists but fails when it is listed, and `/1` is gone from the disk, so it is not asked at
  // all.
  const folders = Array.from({ length: 30 }, (_, at) => ({
    root: `/${at}`,
    project_id: 'p',
    project_name: ' ',
    root_exists: at !== 1,
  }));
  const { channels, steps } = channelsOn(
    (_, { cwd }) => {
      if (cwd === '/0') throw new Error('Not linked');
      const task = { runId: id, state: 'running' };
      // Two tasks per folder, of which the second waits for the user in `/24` and `/25` alone.
      return listOf({ ...codex, activeTasks: [task, { ...task, awaitingApproval: cwd === '/24' || cwd === '/25' }] });
    },
    { workspaces: async () => folders },
  );
  const { tasks } = await channels.activeTasks();
  // 24 folders are asked: `/0` and `/2` to `/24`. The 23 that answer give 46 tasks, of which 32
  // are kept. `/25` is beyond the 24, so its waiting task does not appear.
  expect([steps.length, tasks.length]).toEqual([24, 32]);
  // `/24` was asked last. Its waiting task is first because the sorting comes before the cut to
  // 32.
  expect(tasks[0]).toEqual({ cwd: '/24', agentId: id, agentName: 'Ann', runId: id, awaitingApproval: true, cli: true });
  // Behind it the tasks keep the order of the folders.
  expect(tasks.slice(1, 4).map((task) => task.cwd)).toEqual(['/2', '/2', '/3']);
});
