/*
 * Takes a role of each agent kind from its approval to the result of a stage started by the phone.
 */
import { expect, test } from 'vitest';
import { startWorkflows } from '../testing/start-workflows.ts';

test.each(['model', 'codex', 'claude-code', 'cursor'] as const)('a %s role works a stage', async (agent) => {
  const { approveRole, phone, roleStatusWhen } = await startWorkflows();
  const role = await approveRole({ agent });
  const stage = await phone.startStage(role.approvalId, { task: 'say: marzipan' });
  // A role that has not begun is not working either, so the wait also asks for a first activity.
  const status = await roleStatusWhen(role.approvalId, ({ state, activity }) => activity[0] && state !== 'working');
  expect(status.state).toBe('ready');
  expect((await stage.result()).text).toContain('marzipan');
});
