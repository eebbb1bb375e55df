import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { startEngine } from '../../control-room/testing/start-engine.ts';
import { callSocket } from '../../engine/testing/call-socket.ts';
import { editPlan, planPath, planText, seedPlan, sentEdits } from '../plans/testing/plan-files.ts';
import { buildWorkspaceServices } from '../services.ts';
import { SyncEngine } from './sync-engine.ts';
import type { SyncPassResult } from './sync-pass.ts';

let standIn: StandIn;

beforeEach(async () => {
  standIn = await startStandIn();
  await standIn.signIn();
});

const rootOf = (project: { name: string }) => join(homedir(), 'work', project.name);
const syncStatus = async () => (await callSocket<DaemonStatus>('status.get')).sync;
const plansAtService = () => standIn.read('documents', { kind: 'plan' });

/** The engine, once the pass that its live feed starts is over: from then on only the test starts passes. */
async function startAndSettle() {
  const passes = vi.spyOn(SyncEngine.prototype, 'syncNow').mockClear();
  const started = await startEngine({ workspaces: buildWorkspaceServices });
  await expect.poll(syncStatus).toMatchObject({ mode: 'realtime' });
  await expect.poll(() => passes.mock.calls.flat()).toContain('realtime-event');
  await syncNow();
  return started;
}

function syncNow(): Promise<SyncPassResult> {
  return callSocket('sync.now', { reason: 'test' });
}

async function link(project: { id: string; name: string }, account_id: string = demo.accountId) {
  mkdirSync(rootOf(project), { recursive: true });
  await writeWorkspaceBinding(rootOf(project), { account_id, project_id: project.id });
  await callSocket('workspace.resolve', { cwd: rootOf(project) });
}

/** Resolves when all plans have come but for the one that cannot be read. */
async function startWithTwoProjects({ unreadable }: { unreadable?: string } = {}) {
  const started = await startAndSettle();
  for (const project of demo.projects) await link(project);
  const plans = await plansAtService();
  const pulled = () => syncNow().then(() => plans.filter((plan) => existsSync(planPath(plan))));
  await expect.poll(pulled).toEqual(plans.filter(({ id }) => id !== unreadable));
  return { ...started, plans };
}

test('a restart without cursors makes no version of any plan, and one edit makes exactly one', async () => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const { engine, plans } = await startWithTwoProjects();
  await engine.stop();
  rmSync(userConfigPath('daemon-state.json'));
  const restarted = await startAndSettle();
  expect(await plansAtService()).toEqual(plans);

  const [plan] = plans;
  editPlan(plan!);
  await expect
    .poll(() => restarted.log.lines)
    .toContainEqual(expect.stringMatching(/^info sync \(.*pushed 1, failed 0/));
  expect(restarted.log.lines).toContain(`info plans pushed: ${basename(planPath(plan!))} (v2)`);
  expect(await syncNow()).toMatchObject({ pushed: [], failed: [] });
  await restarted.engine.stop();
  expect(await sentEdits(standIn)).toEqual([{ account: demo.accountId, plan: plan!.id }]);
  expect((await plansAtService()).find(({ id }) => id === plan!.id)).toMatchObject({
    version_number: 2,
    body: `${plan!.body}\nMy own step`,
  });
});

test('a file follows its plan through the feed, also after a channel was dropped', async () => {
  const { plans, log } = await startWithTwoProjects();
  const plan = plans[0]!;
  await standIn.update('documents', plan.id, { body: 'Changed on the web' });
  await expect.poll(() => planText(plan)).toContain('Changed on the web');
  await expect.poll(() => log.lines).toContainEqual(expect.stringContaining('sync (realtime-event): pulled 1'));
  expect(log.lines.at(-1)).toBe(`info plans written in ~/.claude: plans/${basename(planPath(plan))}`);

  await standIn.dropChannels({ table: 'plans' });
  await expect.poll(syncStatus).toMatchObject({ mode: 'polling' });
  await expect.poll(syncStatus).toMatchObject({ mode: 'realtime' });
  await standIn.update('documents', plan.id, { body: 'Changed again' });
  await expect.poll(() => planText(plan)).toContain('Changed again');
});

test('a key in the heading or the text of a contract never reaches the service', async () => {
  await startWithTwoProjects();
  const [inHeading, inText] = [`ghp_${'a1B'.repeat(12)}`, `AKIA${'Q7'.repeat(8)}`];
  writeFiles(rootOf(demo.projects[0]), { 'CONTRACT.md': `# Use ${inHeading}\n\nDeploy with ${inText}.\n` });
  await expect.poll(async () => (await syncNow()).pushed).toEqual(['CONTRACT.md']);

  const title = 'Use [REDACTED-github-pat-classic]';
  expect(await standIn.read('documents', { kind: 'contract' })).toMatchObject([
    { title, body: `# ${title}\n\nDeploy with [REDACTED-aws-access-key-id].\n` },
  ]);
  expect(JSON.stringify(await standIn.requests())).not.toMatch(new RegExp(`${inHeading}|${inText}`));
});

test('in private mode no plan and no contract leaves this computer; both follow after it', async () => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const { engine, plans } = await startWithTwoProjects();
  await engine.privateMode.setPrivateMode('forever');
  await standIn.clearRequests();
  editPlan(plans[0]!);
  writeFiles(rootOf(demo.projects[0]), { 'CONTRACT.md': 'Rules of the harbor' });
  expect(await syncNow()).toMatchObject({ pushed: [], failed: [] });
  expect(JSON.stringify(await standIn.requests())).not.toMatch(/My own step|Rules of the harbor/);

  await engine.privateMode.setPrivateMode('off');
  const arrived = async () => {
    await syncNow();
    return (await standIn.read('documents')).filter(({ body }) => /My own step|Rules of the harbor/.test(body)).length;
  };
  await expect.poll(arrived).toBe(2);
});

test.each([
  ['holds back', true, 0],
  ['does not hold back', false, 2],
])('private mode %s what is of a team where it is allowed: %j', async (_, private_allowed, expected) => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const team = await standIn.seed('accounts', { name: 'Team', private_allowed });
  const project = await standIn.seed('projects', { name: 'Tides', account_id: team.id });
  const plan = await seedPlan(standIn, { account_id: team.id, project_id: project.id });
  const { engine } = await startAndSettle();
  await link(project, team.id);
  await expect.poll(() => syncNow().then(() => existsSync(planPath(plan)))).toBe(true);

  await engine.privateMode.setPrivateMode('1h');
  editPlan(plan);
  writeFiles(rootOf(project), { 'CONTRACT.md': 'Rules of the harbor' });
  // The first pass hears whether the team allows it.
  for (let pass = 0; pass < 2; pass++) await syncNow();
  const sent = (await standIn.read('documents')).filter(({ body }) => /My own step|Rules of the harbor/.test(body));
  expect(sent).toHaveLength(expected);
});

test('a plan that cannot be read in the first pull comes with a later one, though nobody has changed it since', async () => {
  const { id } = (await plansAtService())[0]!;
  await standIn.update('documents', id, { updated_at: '2025-01-01T00:00:00.000Z' });
  await standIn.fault({ path: `/plans/${id}`, status: 429 });
  const { plans } = await startWithTwoProjects({ unreadable: id });
  await standIn.clearFaults();
  await syncNow();
  expect(existsSync(planPath(plans[0]!))).toBe(true);
});
