/*
 * Starts a child under a grant, lets its only step list the agents, and checks that the listing
 * has the scope of a grant.
 */
import { expect, test } from 'vitest';
import { allow, parentOn, startComputer, startGranted, WAIT } from '../children/testing/family.ts';

test('a granted child may talk to its parent, under the grant that it was claimed under', async () => {
  const computer = await startComputer();
  const parent = await parentOn(computer);
  const persona = { id: 'developer', revision: 9, capabilities: ['reasoning', 'agent_chat'] };
  await allow(parent, { computer, role: await computer.approveRole({ persona }) });
  const { stage, grant } = await startGranted(parent, ['delegate: developer = tool: list_agents {}']);
  const { text } = await stage.result(WAIT.timeout);
  expect(text).toContain('current_native_grant');
  // Matched as JSON text, so the listed relation must carry this very grant, and the parent's own
  // handoff below.
  expect(text).toContain(`"grantId":"${grant.id}"`);
  expect(text).toContain(`"parentHandoffId":"${stage.handoffId}"`);
});
