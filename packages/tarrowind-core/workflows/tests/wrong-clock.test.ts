/*
 * Puts this process's clock wrong while the service, in a process of its own, keeps the right
 * time. Stages, coding commands and the syncing of plans then have to work as usual. One test has
 * the clock off from before the pairing on, the other lets it jump while a stage is running.
 */
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { git, runtimeIn } from '../../agent/coding/testing/repository.ts';
import { linkFolder } from '../../agent/service/testing/start-agent.ts';
import { editPlan, planText, seedPlan } from '../../context/plans/testing/plan-files.ts';
import { startWorkflows } from '../testing/start-workflows.ts';

/** The service runs in a process of its own, where it keeps the right time. */
async function rightService() {
  const { standIn, close } = await spawnStandIn(temporaryFolder());
  onTestFinished(close);
  return standIn;
}

function putClockOff(hours: number): void {
  // Only `Date` is faked, so timeouts and polls run at their real pace, and the wrong time moves
  // on with the real one. With -1, it starts 3,600,000 ms in the past.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * 3_600_000, shouldAdvanceTime: true });
}

test.each([
  [-1, 'slow'],
  [1, 'fast'],
])('with this clock %i h off, what the service has a part in goes on as ever', async (hours, name) => {
  const standIn = await rightService();
  putClockOff(hours);
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const runtime = runtimeIn(temporaryFolder());
  // It is paired here.
  const computer = await startWorkflows({
    beside: { standIn, ...(await linkFolder(standIn, 'shop')) },
    settings: { commandRuntime: async () => runtime },
  });
  const { cwd, engine, projectId } = computer;

  const stage = await computer.phone.startStage(await computer.approveRole(), { task: 'say: marzipan' });
  expect(await stage.result()).toMatchObject({ text: 'marzipan', output: { passed: true } });

  for (const words of [['init'], ['commit', '--allow-empty', '-m', 'Begin']]) git(cwd, ...words);
  const task = await computer.startTask(await computer.saveRoleModel(), 'run: node -e 0');
  // The task asks twice, first to prepare and then to run the command. The names only say which
  // request each round answers.
  for (const _ of ['prepare', 'command']) await computer.answer(task, 'allow');
  expect(await computer.ended(task)).toMatchObject({ state: 'completed', codingCommands: [{ exitCode: 0 }] });

  // By the service's word alone, a message that the relay has held back would pass for a new one.
  await computer.phone.send('catalog');
  // The difference is given without a sign, 60 minutes for -1 as for 1, so the word has to tell
  // the direction.
  await expect.poll(() => computer.log.lines.join()).toContain(`this computer's clock is 60 min ${name}`);

  const { sync } = engine.services.workspaces;
  const plan = await seedPlan(standIn, { project_id: projectId });
  // The order matters: the first sync brings the plan here, the second the colleague's step, and
  // only then is the file edited, so that the third has a local change to send. If times of the
  // two clocks decided which side is newer, one of the steps could be lost.
  await sync.syncNow('first');
  await standIn.update('documents', plan.id, { body: 'Step of a colleague' });
  await sync.syncNow('second');
  editPlan(plan);
  await sync.syncNow('third');
  expect(planText(plan)).toContain('Step of a colleague\nMy own step');
  expect(await standIn.read('documents', { id: plan.id })).toMatchObject([
    { body: 'Step of a colleague\nMy own step' },
  ]);
});

test('a clock that is hours ahead for seconds ends neither a stage nor its role', async () => {
  const standIn = await rightService();
  const beside = { standIn, ...(await linkFolder(standIn, 'shop')) };
  const { approveRole, phone, roleStatus, someTicks } = await startWorkflows({ beside });
  const role = await approveRole({ approvalLifetime: 'until_revoked' });
  const stage = await phone.startStage(role, { task: 'wait: 5\nsay: marzipan' });
  // The jump has to hit a stage that this computer has already taken on, and the wait in its task
  // keeps it running meanwhile.
  await stage.claimed();
  putClockOff(2);
  // Gives the computer time to act on the wrong hour before the right one returns. Without it, the
  // jump could pass unnoticed.
  await someTicks();
  vi.useRealTimers();
  expect(await stage.result()).toMatchObject({ text: 'marzipan', output: { passed: true } });
  expect(await roleStatus(role.approvalId)).toMatchObject({ state: 'ready' });
});
