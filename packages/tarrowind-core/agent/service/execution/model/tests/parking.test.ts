/*
 * Follows one parked look through its whole life: a model asks to observe a child request, the
 * tool reports it as pending, one service request fails, and the agent restarts from the record of
 * a crash. A counter in the fake tool shows when looks happen, which lets the test wait for the
 * right moment before each step. In the end the child's result must reach the model without any
 * extra model request.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { DELEGATION_TOOL } from '../../../../run-loop/delegated-checkpoint.ts';
import type { ModelTool } from '../../../../run-loop/tool.ts';
import { runKey, type SavedRun } from '../../../run/run.ts';
import type { StartedAgent } from '../../../testing/start-agent.ts';
import { AMPLE_BUDGET, startModelAgent } from '../../../testing/start-model-agent.ts';

test('a model that waits for a child pays no turn for it, through an outage and a restart', {
  timeout: 90_000,
}, async () => {
  const agent = await startModelAgent();
  const { cwd, standIn, models } = agent;
  const helper = await agent.agentPlaying();
  const [runId, requestId, id] = [randomUUID(), randomUUID(), randomUUID()];
  const binding = { version: 1, handoffId: id, leaseId: id, workflowRunId: id, deviceId: id, approvalId: id } as const;
  // The task text itself names the tool call that the model is to make.
  const request = {
    cwd,
    clientRequestId: runId,
    task: `tool: ${DELEGATION_TOOL} ${JSON.stringify({ action: 'observe', requestId })}`,
    models: [await agent.selection('follows-the-task')],
    budget: AMPLE_BUDGET,
    localOnly: false,
    allowMemoryWrites: false,
  };
  const child = { looks: 0, state: 'pending' };
  const tool: ModelTool = {
    name: DELEGATION_TOOL,
    description: 'Delegates.',
    inputSchema: { type: 'object' },
    validate: (data) => ({ success: true, data }),
    // The counter is at least 1 after the increment, so the expression yields the state while
    // counting the look.
    execute: () => ++child.looks && child.state,
    isPendingObservation: (_, result) => result === 'pending',
  };
  // Used before and after the restart, so that both agents get the same binding, tool and approval
  // for the run.
  async function slotOf({ service: { slots } }: StartedAgent) {
    const { token } = (await slots.reserveWorkflowCapacity(cwd, helper, runId))!;
    const policy = { version: 1, mode: 'paired_browser_review', maxChildren: 8, maxDepth: 1, approvalId: id };
    slots.bindWorkflowTools(token, runId, [tool], policy);
    slots.bindWorkflowRecovery(token, runId, binding, async () => {});
    return token;
  }
  const { signal } = new AbortController();

  // Not awaited, as the run stays parked while the test goes on. Its rejection is ignored, since
  // the restart cuts it off.
  agent.service.stageRuns.runModelAndWait(request, helper, signal, await slotOf(agent)).catch(() => {});
  // A second look comes only after the first round has passed the step that keeps the checkpoint.
  await expect.poll(() => child.looks).toBeGreaterThan(1);
  await standIn.fault({ path: '/agent/native/sessions/*', status: 503, times: 1 });
  await expect.poll(() => child.looks).toBeGreaterThan(3);

  // Quitting ends the run in good order; a crash leaves its record as it is now.
  const store = await agent.store();
  const parked = await store.read<SavedRun>(runKey(runId));
  // Puts the parked record back in place of the one that quitting left.
  const again = await agent.restart(() => store.write(runKey(runId), parked));
  // Changed only now, so that it must be the restored look that finds the result.
  child.state = 'the child’s result';
  const status = await again.service.stageRuns.restoreModelAndWait(request, helper, signal, await slotOf(again));
  expect(status).toMatchObject({ state: 'completed', text: expect.stringContaining(child.state) });
  // One request asked for the look and one received its result; neither the waiting nor the
  // restart added another.
  expect(models.requests).toHaveLength(2);
  expect(await store.read(runKey(runId))).not.toHaveProperty('workflowWait');
});
