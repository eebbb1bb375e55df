import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { Play } from '@tarrowind/stand-ins/models/reply.ts';
import type { PhoneStage } from '@tarrowind/stand-ins/phone/stages.ts';
import { expect, test } from 'vitest';
import { git } from '../../agent/coding/testing/repository.ts';
import type { FolderStatus } from '../../devices/device-service/workflow-roles.ts';
import { SHORTENED_NOTICE } from '../results/fit-result.ts';
import { type RoleOrder, type StartedWorkflows, startWorkflows } from '../testing/start-workflows.ts';

/**
 * The name of this test is looked for in the evidence below, so the two have to change together.
 */
const PASSING = "import test from 'node:test';\ntest('the sum is right', () => {});\n";
/**
 * Ties the check that the persona asks for to the file that carries it out. The file itself is
 * written by each test that uses this order, with the content that the case needs.
 */
const WITH_CHECK: RoleOrder = {
  persona: { checks: ['Sums'] },
  commandFiles: [{ check: 'Sums', file: 'sum.test.mjs' }],
};

// Runs once for a model and once for each coding CLI, as they reach the same result by different
// ways.
test.each(['model', ...codingCliIds] as const)(
  'the phone reads what a %s role answers, and the workflow carries it sealed',
  async (agent) => {
    const { approveRole, phone, phoneClock, roleStatusWhen, standIn } = await startWorkflows();
    const role = await approveRole({ agent });
    // The stage is started from what the phone can read about the role, not from what the approval
    // returned on the computer.
    const known = await phone.role(role.approvalId);
    // A phone's clock is its own.
    phoneClock.aheadMs = 40_000;
    // Two rare words make leaks easy to find: "gingerbread" occurs in the task alone, "marzipan"
    // in the task and in the answer.
    const stage = await phone.startStage(known, { task: 'Think of gingerbread.\nsay: marzipan' });

    expect(await stage.result()).toMatchObject({
      text: 'marzipan',
      output: { passed: true, execution_status: 'completed' },
    });
    const { activity } = await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
    expect(activity).toMatchObject([{ handoffId: stage.handoffId, runId: stage.runId, phase: 'completed' }]);
    // Exactly one delivery: a result that was sent twice would fail here, though the phone might
    // read it just as well.
    expect(await standIn.requests({ path: '/workflow-handoffs/*/result' })).toHaveLength(1);
    // The whole request is searched as text, so a word counts wherever in the recorded request it
    // stands.
    const told = (await standIn.requests()).filter((request) => /gingerbread|marzipan/.test(JSON.stringify(request)));
    // The context of any CLI's task is chosen by the service, which has to be told the task for that.
    expect(told.map(({ path }) => path)).toEqual(agent === 'model' ? [] : [expect.stringContaining('resolve')]);
  },
);

type Role = Awaited<ReturnType<StartedWorkflows['approveRole']>>;

/** What a stage delivers if the user allows all that it asks for. */
async function resultOf({ phone, roleStatusWhen, answer }: StartedWorkflows, role: Role, task: string) {
  const stage = await phone.startStage(role, { task });
  // Only the first activity counts, and only if it belongs to this stage. Otherwise the completed
  // entry of an earlier stage on the same role would end the wait at once.
  const needsUs = ({ activity: [now] }: FolderStatus) =>
    now?.handoffId === stage.handoffId && (now.needsLocalApproval || now.phase === 'completed');
  // One stage may ask several times, so each round allows one request and waits for the next,
  // until the stage is completed.
  for (;;) {
    const { task: run, phase } = (await roleStatusWhen(role.approvalId, needsUs)).activity[0]!;
    if (phase === 'completed') return stage.result();
    await answer(run!.runId, 'allow');
  }
}

test('a check is really run, but not after the agent has edited it', async () => {
  const computer = await startWorkflows();
  const { approveRole, phone, cwd } = computer;
  writeFiles(cwd, { 'sum.test.mjs': PASSING });
  // The check file is committed before the role is approved, so the agent's later write changes a
  // file that git already knows.
  for (const words of [['init'], ['add', '--all'], ['commit', '-m', 'Begin']]) git(cwd, ...words);
  const role = await approveRole(WITH_CHECK);

  const untouched = await (await phone.startStage(role, { task: 'say: Nothing to do.' })).result();
  expect(untouched).toMatchObject({ checks: [{ check: 'Sums', status: 'passed' }], output: { passed: true } });
  // The status alone could be claimed. The name of the test appears only if the file's own output
  // was kept.
  expect(JSON.stringify(untouched.evidence)).toContain('the sum is right');

  // The new content is a mere comment, in which nothing can fail. Running it would tell nothing,
  // so the check has to count as not run, and the stage as not passed.
  const edited = await resultOf(computer, role, 'write: sum.test.mjs = // Nothing can fail now.');
  expect(edited).toMatchObject({ checks: [{ status: 'not_run' }], output: { passed: false } });
});

test('after an edit, a check finds the installed packages, and judges what was edited', async () => {
  const computer = await startWorkflows();
  const { approveRole, cwd } = computer;
  writeFiles(cwd, {
    'package.json': '{ "workspaces": ["tax"] }',
    'tax/package.json': '{ "name": "@kiosk/tax" }',
    'tax/index.js': 'module.exports = 20;',
    'price.test.cjs': "require('node:assert').equal(require('money') + require('@kiosk/tax'), 120);",
  });
  for (const words of [['init'], ['add', '--all'], ['commit', '-m', 'Begin']]) git(cwd, ...words);
  // Written after the commit, so git does not have it: a check that saw only committed files could
  // not load `money`.
  writeFiles(cwd, { 'node_modules/money/index.js': 'module.exports = 100;' });
  // Works without `recursive` because the line before has already created `node_modules`.
  mkdirSync(join(cwd, 'node_modules/@kiosk'));
  // A relative target is resolved from the link's own folder, so this leads to `tax` at the top of
  // `cwd`, as a package manager links a workspace.
  symlinkSync('../../tax', join(cwd, 'node_modules/@kiosk/tax'));
  const commandFiles = [{ check: 'Prices', file: 'price.test.cjs' }];
  const role = await approveRole({ persona: { checks: ['Prices'] }, commandFiles });

  // Before the edit the sum is 100 + 20 = 120 and the check would pass. With the edit it is 100 +
  // 7 = 107, so a failure with just these numbers proves that `money` was found and that the link
  // led to the edited `tax`.
  const { checks, evidence } = await resultOf(computer, role, 'write: tax/index.js = module.exports = 7;');
  expect(checks).toMatchObject([{ status: 'failed' }]);
  expect(JSON.stringify(evidence)).toContain('107 == 120');
});

test('a check that fails is delivered as failed', async () => {
  const { approveRole, phone, cwd, roleStatusWhen } = await startWorkflows();
  writeFiles(cwd, { 'sum.test.mjs': 'process.exit(1);' });
  const role = await approveRole({ ...WITH_CHECK, agent: 'codex' });
  // The agent claims success, while the check's process exits with 1. The check decides.
  const stage = await phone.startStage(role, { task: 'say: All is well.' });

  expect(await stage.result()).toMatchObject({ checks: [{ status: 'failed' }], output: { passed: false } });
  const { activity } = await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  // The status on the computer gives counts by outcome, which add up to the total: 0 + 1 + 0 = 1.
  expect(activity[0]?.checks).toEqual({ total: 1, passed: 0, failed: 1, notRun: 0 });
});

test('a CLI that edits its check in the folder itself delivers nothing, and its role waits for the user', async () => {
  const { approveRole, phone, cwd, roleStatusWhen, devices } = await startWorkflows();
  writeFiles(cwd, { 'sum.test.mjs': PASSING });
  const role = await approveRole({ ...WITH_CHECK, agent: 'codex' });
  const stage = await phone.startStage(role, { task: 'write: sum.test.mjs = // Nothing can fail now.' });

  await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  // Trying again does not get past the changed check either: the retry is refused with a code of
  // its own.
  await expect(devices.workflowRetry({ cwd })).rejects.toHaveProperty('code', 'NATIVE_WORKFLOW_CHECK_CHANGED');
  expect((await stage.state()).handoff.output).toBeNull();
});

test('a long answer is delivered shortened, and says so', async () => {
  const { approveRole, phone } = await startWorkflows();
  const stage = await phone.startStage(await approveRole({ agent: 'codex' }), { task: 'ramble: 60000' });

  const { text, output } = await stage.result();
  expect(output.passed).toBe(true);
  // Guards against cutting too much: over 20,000 characters must remain, and the notice has to be
  // the very end of the text. Shortening does not make the stage fail.
  expect(text.length).toBeGreaterThan(20_000);
  expect(text.endsWith(SHORTENED_NOTICE)).toBe(true);
});

test('a stage of 150 tool calls is delivered, with the newest as its evidence', async () => {
  // The number of results so far serves as the position. At 0 it asks for 0.md to 14.md, at 15 for
  // 15.md to 29.md, and at 135 for the last, 149.md. With 150 results it answers instead.
  const reads: Play = ({ results: { length } }) => {
    const calls = Array.from({ length: 15 }, (_, at) => ({
      name: 'read_project_file',
      input: { path: `${length + at}.md` },
    }));
    return length < 150 ? { calls } : { text: `I read ${length}.` };
  };
  const { approveRole, saveRoleModel, phone, cwd } = await startWorkflows({ server: { plays: { reads } } });
  writeFiles(cwd, Object.fromEntries(Array.from({ length: 150 }, (_, at) => [`${at}.md`, `Note ${at}`])));
  const stage = await phone.startStage(await approveRole({ agent: await saveRoleModel('reads') }), { task: 'Read.' });

  const { text, output, evidence } = await stage.result(150_000);
  // All 150 results reached the model, as its answer shows, but only 96 entries are delivered as
  // evidence.
  expect([text, output.passed, evidence.length]).toEqual(['I read 150.', true, 96]);
});

test('a stage for another agent is never begun, and the log names what refused it', async () => {
  const { approveRole, phone, roleStatusWhen, taskPids, log } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  // The role was approved for Codex, while this stage names another CLI.
  await phone.startStage({ ...role, execution: { kind: 'cli', provider: 'claude-code' } }, { task: 'say: Hello.' });

  const { roles } = await roleStatusWhen(role.approvalId, ({ state }) => state === 'needs_attention');
  expect(roles).toMatchObject([{ attentionReason: 'task_needs_review' }]);
  // No process of either CLI was started: neither the one that was asked for nor the approved one
  // in its place.
  expect([taskPids('codex'), taskPids('claude')]).toEqual([[], []]);
  // The names `need` and `stepCliSelection` are matched word for word, so renaming them means
  // changing this pattern too.
  expect(log.lines.join('\n')).toMatch(/ended as needs_attention \(unavailable in need < stepCliSelection < /);
});

test('a stage that was never begun stops troubling a delegating model once it is cancelled, or completed elsewhere', async () => {
  let computer = await startWorkflows();
  // Taken once and used through every restart below, while `computer` is replaced each time.
  const { phone, standIn } = computer;
  const role = await computer.approveRole({ persona: { capabilities: ['reasoning', 'agent_delegation'] } });
  // A genuine output is needed for the last of the ends, which writes it into another handoff.
  const { output } = await (await phone.startStage(role, { task: 'say: Yes.' })).result();
  const ends: ((stage: PhoneStage) => Promise<unknown>)[] = [
    (stage) => stage.cancel(),
    ({ runId }) => standIn.update('runs', runId, { status: 'completed' }),
    // Its run goes on with the next stage.
    ({ handoffId }) => standIn.update('handoffs', handoffId, { output }),
  ];
  // Each round leaves the role waiting for attention, ends the stage in one of the three ways
  // during a restart, and expects the role to be ready again. A round therefore starts from the
  // ready role that the one before left.
  for (const end of ends) {
    const stage = await phone.startStage(
      { ...role, execution: { kind: 'cli', provider: 'codex' } },
      { task: 'say: No.' },
    );
    await computer.roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
    computer = await computer.restart(() => end(stage));
    // The source of the function labels a failure, which tells the three ends apart.
    expect(await computer.roleStatus(), String(end)).toMatchObject({ state: 'ready' });
  }
});
