/*
 * Runs a stage whose result the service answers with 409, then kills its process in the middle of
 * a status read. The two statuses that follow show that one answer does not mix what was true
 * before the kill with what became true after it.
 */
import { signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { expect, test, vi } from 'vitest';
import { AgentStore } from '../../../agent/store/agent-store.ts';
import { startWorkflows, WAIT } from '../../testing/start-workflows.ts';

test('a status during which a stage fails shows its role at work, not held beside a stage at work', async () => {
  const { approveRole, phone, standIn, taskPids, roleStatus, roleStatusWhen, log } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  await standIn.fault({ path: '/workflow-handoffs/*/result', status: 409 });
  await phone.startStage(role, { task: 'wait: 600' });
  await vi.waitUntil(() => taskPids('codex').length, WAIT);
  await roleStatusWhen(role.approvalId, ({ activity }) => activity[0]?.phase === 'executing');

  const { read } = AgentStore.prototype;
  const reads = vi.spyOn(AgentStore.prototype, 'read').mockImplementation(async function (this: AgentStore, key) {
    const value = await read.call(this, key);
    if (key.includes(':activity:')) {
      // Restored before the kill, so that only the first activity read is caught and later reads
      // go straight through.
      reads.mockRestore();
      signalGroup(taskPids('codex')[0]!, 'SIGKILL');
      await vi.waitUntil(() => log.lines.some((line) => line.includes('waits for the user')), WAIT);
    }
    return value;
  });
  // This answer was made from the value read before the kill; the next one reads anew.
  expect(await roleStatus(role.approvalId)).toMatchObject({ state: 'working', activity: [{ phase: 'executing' }] });
  expect(await roleStatus(role.approvalId)).toMatchObject({
    state: 'needs_attention',
    activity: [{ phase: 'delivery_pending' }],
  });
});
