import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { git, runtimeIn } from '../../agent/coding/testing/repository.ts';
import { linkFolder } from '../../agent/service/testing/start-agent.ts';
import { editPlan, planText, seedPlan } from '../../context/plans/testing/plan-files.ts';
import { startWorkflows } from '../testing/start-workflows.ts';

const HOUR_MS = 3_600_000;

test.each([-1, 1])('with this clock %i h off, what the service has a part in goes on as ever', async (hours) => {
  // In a process of its own, it keeps the right time.
  const { standIn, close } = await spawnStandIn(temporaryFolder());
  onTestFinished(close);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * HOUR_MS, shouldAdvanceTime: true });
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
  for (const _ of ['prepare', 'command']) await computer.answer(task, 'allow');
  expect(await computer.ended(task)).toMatchObject({ state: 'completed', codingCommands: [{ exitCode: 0 }] });

  const { sync } = engine.services.workspaces;
  const plan = await seedPlan(standIn, { project_id: projectId });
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
