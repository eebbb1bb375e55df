/** What changes about a role's setup: some of it for a moment, some on purpose. */
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startWorkflows, WAIT } from '../testing/start-workflows.ts';

/**
 * Bound before a test puts a spy on performance.now, so it goes on telling the real time while the
 * spied clock runs ahead.
 */
const elapsed = performance.now.bind(performance);

test('a stage outlasts an update of its coding agent, and a role held for its setup or Private mode goes on once that has passed', async () => {
  // Only Date is faked, and it moves along with real time. Timers stay real, so the agent's waits
  // and the polling of waitUntil work as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now(), shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const computer = await startWorkflows();
  const { approveRole, clis, cwd, devices, vault, phone, roleStatus, someTicks, taskPids, log } = computer;
  /** A folder whose roles have nothing to do is looked at whole once a minute. */
  const minutesPass = async (minutes: number) => {
    // Each round goes one second past the minute, so the next whole look is due every time.
    for (let minute = 0; minute < minutes; minute++) {
      // The lead gathered so far is read through the current spy before it is replaced, so rounds
      // add up: after two of them the clock is 122 seconds ahead. Without that term each round
      // would fall back to a lead of 61 seconds.
      const aheadMs = performance.now() - elapsed() + 61_000;
      vi.spyOn(performance, 'now').mockImplementation(() => elapsed() + aheadMs);
      vi.setSystemTime(Date.now() + 61_000);
      await someTicks();
    }
  };

  clis.codex.install();
  process.env.PATH = process.env.PATH?.replaceAll(AGENTS_FOLDER, '');
  const check = { 'sum.test.mjs': "import test from 'node:test';\ntest('the sum is right', () => {});\n" };
  writeFiles(cwd, check);
  const commandFiles = [{ check: 'Sums', file: 'sum.test.mjs' }];
  const role = await approveRole({ agent: 'codex', persona: { checks: ['Sums'] }, commandFiles });
  const stage = await phone.startStage(role, { task: 'wait: 4\nsay: Done.' });
  await vi.waitUntil(() => taskPids('codex').length, WAIT);
  // The stage's process is already running here, so the agent goes away beneath a task at work.
  clis.codex.uninstall();
  await someTicks();
  // The empty list shows that the absence was noticed. Without this check the stage could pass
  // just because nobody looked in the meantime.
  expect(await devices.workflowRecipient({ cwd, action: 'list' })).toMatchObject({ roles: [] });
  clis.codex.install();
  expect((await stage.result()).text).toBe('Done.');

  // The pair is kept so that the row that deletes the credential can put the very same secret
  // back.
  const [credential, secret] = [...vault.secrets].find(([name]) => name.startsWith('native-workflow:credential:'))!;

  // An agent that is away counts as an outage for two minutes.
  const changes: [string, number, () => unknown, () => unknown, string?][] = [
    ['another branch', 2, () => writeFiles(cwd, { 'sum.test.mjs': '' }), () => writeFiles(cwd, check)],
    ['no agent', 4, () => clis.codex.uninstall(), () => clis.codex.install()],
    [
      'no sign-in',
      2,
      () => {
        clis.codex.set({ signedIn: false });
        vi.setSystemTime(Date.now() + 15_000);
        // Whoever looks has it asked.
        return roleStatus();
      },
      () => {
        clis.codex.set({ signedIn: true });
        vi.setSystemTime(Date.now() + 15 * 60_000);
      },
    ],
    ['no credential', 2, () => vault.secrets.delete(credential), () => vault.secrets.set(credential, secret)],
    [
      'Private mode that began as it looked for work',
      2,
      async () => {
        // The service turns the look away first, and Private mode is switched on only after that.
        // The fault is lifted last, so no look succeeds in between and the reason has to change to
        // private_mode.
        await computer.standIn.fault({ path: '/workflow-executors', status: 423 });
        await someTicks();
        await computer.setPrivateMode(true);
        await computer.standIn.clearFaults();
      },
      () => computer.setPrivateMode(false),
      'private_mode',
    ],
  ];
  // Rows share one role, so each has to leave it ready for the next. Only the Private mode row
  // names a reason of its own.
  for (const [name, minutes, change, undo, attentionReason = 'setup_changed'] of changes) {
    log.lines.length = 0;
    await change();
    // Making the change may itself ask the agent, as the sign-in row does through roleStatus, so
    // counting starts after it.
    clis.codex.clearCalls();
    await minutesPass(minutes);
    // At most one call over all the minutes: a held role does not start its agent again at each
    // look.
    expect(clis.codex.calls().length, name).toBeLessThan(2);
    expect((await roleStatus()).roles, name).toMatchObject([{ attentionReason, attentionSince: expect.any(String) }]);
    // Several looks find the same hold, yet the user is told once.
    expect(
      log.lines.filter((line) => line.includes('waits for the user')),
      name,
    ).toHaveLength(1);
    await undo();
    await minutesPass(1);
    expect((await roleStatus()).roles, name).toMatchObject([{ state: 'ready' }]);
  }
  expect((await (await phone.startStage(role, { task: 'say: Here.' })).result()).text).toBe('Here.');
});

test('a new look at a model’s server costs neither its stage nor its role; another model or destination holds that', async () => {
  const computer = await startWorkflows({ server: { kind: 'lmstudio' } });
  const { approveRole, cwd, handlers, intent, models, phone, roleStatus, roleStatusWhen, someTicks } = computer;
  // Only the server knows its context window.
  const preference = await computer.saveModel(models, 'follows-the-task');
  const { endpointId, budget } = preference;
  const look = () => handlers['agent.endpoint.probe']({ cwd, endpointId });
  await look();
  const agent = await computer.saveAgent({ defaultModel: { endpointId, model: 'follows-the-task' } });
  const role = await approveRole({ agent });
  const stage = await phone.startStage(role, { task: 'wait: 3\nsay: Done.' });
  // The sync below has to fall in the middle of the stage, not before it.
  await roleStatusWhen(role.approvalId, ({ activity }) => activity[0]?.phase === 'executing');

  // The account's list of connections names the models, and knows nothing else of them.
  await handlers['agent.endpoints.sync']({ cwd });
  await someTicks();
  expect((await stage.result()).text).toBe('Done.');
  expect((await (await phone.startStage(role, { task: 'say: Again.' })).result()).text).toBe('Again.');

  // Without changes this writes the first preference back, which is how the budget row is undone.
  const save = (changes: object = {}) =>
    handlers['agent.preferences.set']({ cwd, preference: { ...preference, ...changes } });
  /** Nothing is known of its models until the next look. */
  const approve = async (changes: object = {}) => {
    // The list of models is dropped, so the approval carries the connection alone.
    const { models: _, ...endpoint } = models.endpoint('openai-chat', changes);
    await handlers['agent.endpoint.approve']({ cwd, endpoint, localIntentId: await intent() });
  };
  // The preference is saved again after the approval, and the look comes last because the approval
  // has just left the models unknown.
  const leadTo = async (changes: object = {}) => {
    await approve(changes);
    await save();
    await look();
  };
  for (const [change, undo] of [
    [approve, look],
    [() => save({ budget: { ...budget, maxCostUsd: 99 } }), save],
    [() => leadTo({ baseUrl: models.endpoint().baseUrl.replace('127.0.0.1', 'localhost') }), leadTo],
  ] as const) {
    await change();
    await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
    // The hold has to outlast further looks, not just show up once.
    await someTicks();
    expect((await roleStatus()).roles, String(change)).toMatchObject([{ attentionReason: 'setup_changed' }]);
    await undo();
    await roleStatusWhen(role.approvalId, ({ state }) => state === 'ready');
  }
});
