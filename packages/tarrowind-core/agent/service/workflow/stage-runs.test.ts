import { randomUUID } from 'node:crypto';
import { getEventListeners } from 'node:events';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import type { ModelTool } from '../../run-loop/tool.ts';
import { runKey, type SavedRun, type WorkflowBinding } from '../run/run.ts';
import { startAgent } from '../testing/start-agent.ts';

/**
 * Its controller is not kept, so nothing can abort it.
 */
const never = new AbortController().signal;
const childPolicy = {
  version: 1,
  mode: 'paired_browser_review',
  maxChildren: 8,
  maxDepth: 1,
  approvalId: randomUUID(),
};
const binding: WorkflowBinding = {
  version: 1,
  handoffId: randomUUID(),
  leaseId: randomUUID(),
  workflowRunId: randomUUID(),
  deviceId: randomUUID(),
  approvalId: randomUUID(),
};

/**
 * Accepts any input and answers 'read'. The given members are spread last, so a test can replace
 * any of these defaults.
 */
const toolNamed = (name: string, members: Partial<ModelTool> = {}): ModelTool => ({
  name,
  description: name,
  inputSchema: { type: 'object' },
  validate: (data) => ({ success: true, data }),
  execute: () => 'read',
  ...members,
});

/**
 * Prepares a saved model, an agent that has it as default, and a request whose clientRequestId is
 * runId. The slot has to be reserved under that same id, or the start is refused.
 */
async function modelStage(task: string) {
  const models = await startModels();
  const host = await startAgent();
  const { endpointId, model, budget } = await host.saveModel(models, 'follows-the-task');
  const agent = await host.saveAgent({ defaultModel: { endpointId, model: model.model } });
  const runId = randomUUID();
  const request = {
    cwd: host.cwd,
    task,
    clientRequestId: runId,
    models: [{ endpointId, model: { ...model, maxOutputTokens: 2000 } }],
    budget,
    localOnly: false,
    allowMemoryWrites: false,
  };
  return { ...host, models, agent, runId, request };
}

test('slots take capacity until they are released, or the user signs out', async () => {
  const { service, cwd, engine, standIn } = await startAgent({ settings: { maxConcurrentRuns: 2 } });
  const reserve = (id: string = randomUUID()) => service.slots.reserveWorkflowCapacity(cwd, undefined, id);
  const id = randomUUID();
  const first = await reserve(id);
  // Refused for the repeated id, not for lack of room: one of the two places is still free, as the
  // next reservation shows.
  expect(await reserve(id)).toBeUndefined();
  const second = await reserve();
  expect(await reserve()).toBeUndefined();
  first?.release();
  expect([first?.signal.aborted, second?.signal.aborted]).toEqual([true, false]);

  await standIn.clearRequests();
  // The slow answer keeps the reservation under way while the session is invalidated, so the
  // generation it read at the start no longer matches when it is about to add the slot.
  await standIn.fault({ path: '/me', delayMs: 200, times: 1 });
  const begun = reserve();
  service.lifecycle.invalidateLocalSession();
  await expect(begun).rejects.toThrow('Workflow session changed before capacity reservation');
  expect(second?.signal.aborted).toBe(true);
  await engine.stop();
  // A stopped engine makes the reservation reject; it does not resolve to undefined as a full
  // device does.
  await expect(reserve()).rejects.toThrow();
});

test('a slot takes only the workflows’ own tools, those for children only under a reviewed policy, and each thing once', async () => {
  const { service, cwd } = await startAgent();
  const id = randomUUID();
  const { token } = (await service.slots.reserveWorkflowCapacity(cwd, undefined, id))!;
  const bind = (names: string[], policy?: object) => () =>
    service.slots.bindWorkflowTools(
      token,
      id,
      names.map((name) => toolNamed(name)),
      policy,
    );
  // One case for each rule: a name that is not on the list, a name given twice, and a child tool
  // without a policy. None of them leaves tools on the slot, so the valid bind below still works.
  for (const names of [['write_memory'], ['ask_agent', 'ask_agent'], ['delegate_native_task']])
    expect(bind(names)).toThrow('admission changed');
  // The list is empty, so only the policy can be the cause: 7 children where exactly 8 is
  // required.
  expect(bind([], { ...childPolicy, maxChildren: 7 })).toThrow('child policy changed');
  bind(['delegate_native_task'], childPolicy)();
  expect(bind([])).toThrow('admission changed');
  // The binding itself is well formed. It is refused because the slot was reserved without an
  // agent, and so has no default model.
  expect(() => service.slots.bindWorkflowRecovery(token, id, binding, async () => {})).toThrow(
    'recovery binding unavailable',
  );
});

test('a model’s stage runs as reviewed, with the slot’s tools, and leaves evidence but no conversation', async () => {
  const { service, cwd, agent, runId, request, handlers, standIn } = await modelStage(
    'tool: read_channel {}\nsay: done',
  );
  const { token } = (await service.slots.reserveWorkflowCapacity(cwd, agent, runId))!;
  service.slots.bindWorkflowTools(token, runId, [toolNamed('read_channel')]);
  service.slots.bindWorkflowGuard(token, runId, async () => {});
  // Both refused variations below use the same token as the run that succeeds, so a refusal must
  // leave the slot usable.
  const run = (changes: object) => service.stageRuns.runModelAndWait({ ...request, ...changes }, agent, never, token);
  await expect(run({ allowMemoryWrites: true })).rejects.toThrow('The reviewed workflow model policy changed');
  // The token is valid, but the slot was reserved under another id.
  await expect(run({ clientRequestId: randomUUID() })).rejects.toThrow('Workflow capacity reservation changed');

  expect(await run({})).toMatchObject({ state: 'completed', localTask: { canContinue: false } });
  const { invocationIds, evidence, usage } = await service.readEvidence(runId, cwd);
  // The script takes two model calls, one that asks for the tool and one that says done, hence two
  // usage entries. The tool's output is kept as JSON text, which puts quotes inside the string.
  expect(invocationIds).toEqual((await standIn.read('usage')).map(({ id }) => id));
  expect([evidence, usage]).toMatchObject([
    [{ value: { output: '"read"' } }],
    [{ reporting: 'confirmed' }, { reporting: 'confirmed' }],
  ]);
  await expect(handlers['agent.resume']({ runId, cwd })).rejects.toThrow('generic Resume cannot restore it');
});

test('a CLI’s stage that goes round in circles is stopped as limited, with its usage', async () => {
  standInAgents();
  const { service, cwd, saveCliAgent, statusWhen } = await startAgent();
  const [agent, runId] = [await saveCliAgent('codex'), randomUUID()];
  // True while nothing holds the id; once the slot is reserved the same question gives false, even
  // though no run has started.
  expect(await service.savedStages.observeUnadmittedWorkflowRun(cwd, runId, agent.id)).toBe(true);
  const { token, signal } = (await service.slots.reserveWorkflowCapacity(cwd, agent, runId))!;
  expect(await service.savedStages.observeUnadmittedWorkflowRun(cwd, runId, agent.id)).toBe(false);
  // The wait of 60 keeps the CLI busy, so that the stage ends through the guard and not by
  // finishing its script.
  const stage = service.stageRuns.runLocalAndWait(
    { cwd, agentId: agent.id, task: 'say: hello\nwait: 60', clientRequestId: runId },
    agent,
    never,
    token,
  );
  // Text from the CLI shows that the run is executing; before that, noteWorkflowGuard would return
  // false.
  await statusWhen(runId, ({ text }) => text);

  // The limit is fixed, so delegation_refused comes with a limit that does not fit it and is not
  // taken. That is why the final status holds one notice, not two.
  const note = (kind: string) =>
    service.slots.noteWorkflowGuard(token, runId, { kind, limit: 'repeated_steps', count: 7 });
  // The slot stays, so that the stage can still report why it ended.
  expect([note('delegation_refused'), note('repeated_steps'), signal.aborted]).toEqual([false, true, false]);
  expect(await stage).toMatchObject({
    state: 'limited',
    stopCause: { limit: 'repeated_steps' },
    guardNotices: [{ count: 7 }],
  });
  expect((await service.readEvidence(runId, cwd)).usage).toMatchObject([{ kind: 'cli', reporting: 'confirmed' }]);
});

test('a stage that was parked on a child when the app died is restored, under its own binding only', async () => {
  const observe = JSON.stringify({ action: 'observe', requestId: randomUUID() });
  const before = await modelStage(`tool: delegate_native_task ${observe}\nsay: done`);
  const { cwd, agent, runId, request, models } = before;
  // Builds the same slot before and after the restart; only the tool's answer differs. With
  // 'pending' the tool reports an observation still open and the run parks, with 'delivered' it
  // goes on.
  const slotOn = async ({ slots }: typeof before.service, result: string) => {
    const { token } = (await slots.reserveWorkflowCapacity(cwd, agent, runId))!;
    const tool = toolNamed('delegate_native_task', {
      execute: () => result,
      isPendingObservation: (_, seen) => seen === 'pending',
    });
    slots.bindWorkflowTools(token, runId, [tool], childPolicy);
    slots.bindWorkflowRecovery(token, runId, binding, async () => {});
    return token;
  };
  const store = await before.store();
  const saved = () => store.read<SavedRun>(runKey(runId));
  // Not awaited, since this stage is still parked when its service is restarted; a rejection from
  // it is of no interest here.
  void before.service.stageRuns
    .runModelAndWait(request, agent, never, await slotOn(before.service, 'pending'))
    .catch(() => {});
  await expect.poll(async () => (await saved())?.workflowWait).toBeDefined();
  const parked = await saved();
  // Writes the parked record back as part of the restart, so that the new service finds the run as
  // it was while waiting, whatever the shutdown saved.
  const { service } = await before.restart(() => store.write(runKey(runId), parked));

  const { savedStages, stageRuns } = service;
  expect(await savedStages.recoverWorkflowAssignments(cwd, { leaseId: randomUUID() })).toEqual([]);
  expect(await savedStages.recoverWorkflowAssignments(cwd, { leaseId: binding.leaseId })).toMatchObject([
    { id: binding.handoffId },
  ]);
  const lease = await savedStages.acquireWorkflowOwnership(cwd, binding.handoffId);
  await expect(savedStages.acquireWorkflowOwnership(cwd, binding.handoffId)).rejects.toThrow(
    'still owned by another process',
  );

  const host = new AbortController();
  const restored = await stageRuns.restoreModelAndWait(request, agent, host.signal, await slotOn(service, 'delivered'));
  // The empty list shows that the host's signal was unlinked at the end; a long-lived signal would
  // otherwise gather a listener for each stage.
  expect([restored.state, getEventListeners(host.signal, 'abort')]).toEqual(['completed', []]);
  // Two requests across both services: the first asked for the tool, the second followed its
  // delivered result. A third would mean that the restored run had started over.
  expect([models.requests.length, await savedStages.canRestoreWorkflowWait(cwd, runId, {})]).toEqual([2, false]);
  await lease.release();
});
