/*
 * Checks, against a CLI whose log records process ids, that looking at several agents in one go
 * starts no more processes than looking at one, and that agents which cannot serve come back as
 * undefined.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { startCliAgent } from '../execution/cli/testing/cli-agent.ts';

test('a look at many agents asks their CLI once, and passes over those that cannot serve', async () => {
  const { service, cwd, cli, agent, saveCliAgent } = await startCliAgent('claude-code');
  const [second, paused] = [await saveCliAgent('claude-code'), await saveCliAgent('claude-code', { paused: true })];
  const processes = () => new Set(cli.log().map(({ pid }) => pid)).size;
  await service.workflowAgents.observeWorkflowAgent(cwd, agent.id);
  const forOne = processes();

  // The paused agent and the id that belongs to nobody keep their places in the result.
  const ids = [agent.id, second.id, paused.id, randomUUID()];
  const observed = await service.workflowAgents.observeWorkflowAgents(cwd, ids);
  expect([...observed.values()]).toEqual([{ agent }, { agent: second }, undefined, undefined]);
  expect(processes()).toBe(forOne);
  await expect(service.workflowAgents.observeWorkflowAgent(cwd, paused.id)).rejects.toThrow('Local agent unavailable');
});
