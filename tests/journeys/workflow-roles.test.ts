/*
 * Takes workflow roles from approval in the devices panel to finished tasks, with a paired phone
 * as the one who hands them out. `startPaired` builds the shared start: app, agent Ann, and mutual
 * trust between phone and computer. The first test then holds one role up in several ways, by a
 * late task, a stopped task, changed check files and an outage, and wants it ready again after
 * each before it goes on, so its steps cannot be reordered. The second gives another agent a
 * model, approves a role for each, and then grants and withdraws permission for one to receive
 * tasks from the other.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import type { Role } from '@tarrowind/stand-ins/phone/stages.ts';
import { expect, test } from 'vitest';
import { addCliAgent } from '../../app/testing/agent-steps.ts';
import { approveRole, choose, fillInRole, shopBuilder } from '../../app/testing/device-steps.ts';
import { ask } from '../../app/testing/fixture-pages.ts';
import { goTo, press } from '../../app/testing/user-steps.ts';
import { launchWithAgents } from './testing/agent-day.ts';
import { launch, launchWithRuntime, strayFailures, THREE_MINUTES_PASS } from './testing/journey.ts';
import { pairPhone } from './testing/pair-phone.ts';

/** The panel looks again every ten seconds. */
const SOON = { timeout: 60_000 };

const HOUR_MS = 3_600_000;

/**
 * The joint is a backslash and an n, not a line break, so the three steps remain one line for the
 * phone's terminal.
 */
const TASK = [
  'tool: send_message {"recipientId":"human","body":"Which animal is on the sign?"}',
  'tool: read_channel {"humanAfter":1,"timeoutSeconds":60}',
  'say: The sign is painted.',
].join('\\n');

/** The app with the agent Ann, on its devices panel. It and the phone trust each other. */
async function startPaired(start = launch) {
  const day = await launchWithAgents(start);
  const { app, standIn, manager } = day;
  // Playwright ignores `exact` when it gets a regular expression, so those patterns carry their
  // own `^` and `$` where the ends matter.
  const shows = (text: string | RegExp) => manager.getByText(text, { exact: true }).waitFor(SOON);
  await addCliAgent(app.desktop, 'Ann', 'Codex');
  await press(manager, 'Open navigation');
  // Set before `pairPhone` runs, so that the pairing steps get the longer limit too.
  manager.setDefaultTimeout(SOON.timeout);
  return { ...day, shows, ...(await pairPhone(manager, standIn)) };
}

test('a role is approved in the window, is answered while it works for the phone, and goes on after whatever held it', async () => {
  const { app, standIn, manager, cwd, shows, type, phone, phoneClock } = await startPaired(launchWithRuntime);
  await standIn.seed('personas', { project_id: null, definition: { ...shopBuilder, checks: ['The shop opens'] } });
  // `more` changes the file's content but not its test, and a call without it restores the very
  // same text. The role is held up that way further down.
  const writeCheck = (more = '') =>
    writeFileSync(join(cwd, 'shop.test.mjs'), `import test from 'node:test';\ntest('opens', () => {});\n${more}`);
  writeCheck();
  await press(manager, 'Refresh devices');
  await fillInRole(manager, 'Ann');
  // The label is the check's own text from the persona seeded above, and the value is the file
  // that proves it.
  await manager.getByLabel('The shop opens').fill('shop.test.mjs');
  await press(manager, 'Review workflow access');
  await approveRole(manager);
  expect(await type('roles')).toContain('Shop builder by Ann: ready');

  // `type` hands over what was printed and empties it. What `wait` gives later therefore starts
  // after this line, and the question can be answered in between.
  await type(`stage 1 ${TASK}`);
  await shows('Workflow access enabled until you remove access. An agent is working.');
  await manager.getByRole('button', { name: 'Open conversation' }).click(SOON);
  // Gives the whole conversation in order. The comparisons use `toEqual`, so a doubled or
  // additional message fails them.
  const messages = () => manager.getByRole('list', { name: 'Conversation messages' }).locator('p').allTextContents();
  await expect
    .poll(() => press(manager, 'Refresh conversation').then(messages), SOON)
    .toEqual(['Which animal is on the sign?']);
  await manager.getByLabel('Message the agent').fill('A walrus');
  await press(manager, 'Send message');
  const result = await type('wait');
  // The `s` flag lets `.` cross line breaks, so the pattern checks the order over many lines: the
  // answer, the agent's words, the passed check, then the end.
  expect(result).toMatch(/A walrus.*The sign is painted\..*passed: The shop opens.*ended: completed, passed/s);

  await shows('Result delivered');
  await shows(/1 passed · 0 failed · 0 not run · 1 required/);
  await press(manager, 'View saved conversation');
  await shows(/^This task has ended\. Saved messages are read-only\./);
  expect(await messages()).toEqual(['Which animal is on the sign?', 'A walrus']);
  await press(manager, 'Open task');
  await manager.getByRole('article').getByText('The sign is painted.').last().waitFor();

  const backToRoles = () => press(manager, 'Open navigation').then(() => goTo(manager, 'Settings'));
  /** The panel looks again by itself, but late. */
  const showsSoon = (text: string | RegExp) =>
    expect
      .poll(() => press(manager, 'Refresh devices').then(() => manager.getByText(text, { exact: true }).count()), SOON)
      .toBe(1);
  // `showsSoon` wants exactly one match, so a second role in the same state would fail this as
  // well.
  const isReady = () => showsSoon(/Waiting for approved assignments\.$/);
  const retry = () => press(manager, 'Retry connection').then(isReady);
  await backToRoles();
  const { approval_id: approvalId } = (await standIn.read('executors'))[0]!;
  const role: Role = { approvalId, execution: { kind: 'cli', provider: 'codex' } };
  // The computer slept for two hours.
  phoneClock.aheadMs = -2 * HOUR_MS;
  // The stage starts while the phone's clock is 7,200,000 ms behind. The clock is set right
  // straight after, or the later stages would be late as well.
  await phone.startStage(role, { task: 'say: Too late.' });
  phoneClock.aheadMs = 0;
  await showsSoon('Needs review');
  await retry();

  // Keeps the agent busy, so that "Stop task" meets a task that is still running.
  await phone.startStage(role, { task: 'wait: 600' });
  await showsSoon('Agent is working');
  // Earlier tasks have such a button too, hence the first.
  await manager.getByRole('button', { name: 'Open task' }).first().click();
  await press(manager, 'Stop task');
  await backToRoles();
  await showsSoon(/^Previous task stopped/);
  await retry();

  // The folder is for a while on another branch.
  writeCheck('// More.');
  await showsSoon(/^Workflow access needs attention\..* check files .* changed .* \(since /);
  // With the old content back, the role has to become ready by itself: unlike after the two holds
  // before, `retry` is not called.
  writeCheck();
  await isReady();

  const path = '/workflow-handoffs/*/result';
  const deliveries = () => standIn.requests({ path }).then((requests) => requests.length);
  // The count at the moment of the call is the floor. With 3 deliveries so far, the poll passes at
  // the fourth, so each call proves a new attempt.
  const isTriedAgain = async () => expect.poll(deliveries, SOON).toBeGreaterThan(await deliveries());
  await standIn.fault({ path, status: 503 });
  const stage = await phone.startStage(approvalId, { task: 'say: The door is painted.' });
  await isTriedAgain();
  // `kill` only sends a signal here, which moves the app's clocks. The process lives on and must
  // deliver once more while the 503 still stands.
  app.process.kill(THREE_MINUTES_PASS);
  await isTriedAgain();
  await standIn.clearFaults();
  await isReady();
  // The next morning.
  phoneClock.aheadMs = 14 * HOUR_MS;
  // The phone reads the result with its clock 14 hours, or 50,400,000 ms, ahead, and must still
  // accept it.
  expect((await stage.result()).text).toBe('The door is painted.');
  phoneClock.aheadMs = 0;

  await press(manager, 'Stop and disable selected role');
  await shows('Workflow execution is off for this project.');
  expect(await type('roles')).not.toContain('Shop builder');
  // An array in `toMatchObject` must match in length, so there is exactly one credential, and it
  // has been revoked.
  expect(await standIn.read('credentials')).toMatchObject([{ revoked_at: expect.any(String) }]);
  const handoffs = await standIn.read('handoffs');
  // One entry for each stage in the order they were started: answered, too late, stopped, and
  // delivered after the outage. The middle two ended without a verdict.
  expect(handoffs.map(({ output }) => output?.passed)).toEqual([true, undefined, undefined, true]);
  // The service holds the handoffs, but neither the answer nor the agents' words may be readable
  // in them.
  expect(JSON.stringify(handoffs)).not.toMatch(/walrus|painted/);
  expect(strayFailures(app)).toEqual([]);
});

test('a second role runs on a model, and is allowed to take tasks from the first', async () => {
  const { app, standIn, manager, cwd, shows } = await startPaired();
  await standIn.seed('personas', { project_id: null, definition: shopBuilder });
  const models = await startModels();
  // The endpoint is approved without its list of models. The one model used is passed separately,
  // with the preference.
  const { models: _, ...endpoint } = models.endpoint();
  const endpointId = endpoint.id;
  const model = models.model('follows-the-task', 'openai-chat', { contextWindow: 200_000 });
  // These limits come back in the role's summary below, as 20 turns, 2,000,000 tokens and $10.
  const budget = { maxTurns: 20, maxTokens: 2_000_000, maxCostUsd: 10 };
  const defaultModel = { endpointId, model: model.model };
  // The request and the answer run side by side, so that the desktop's question can be answered
  // while the request is still open.
  await Promise.all([ask(manager, 'nativeAgent.approve', { cwd, endpoint }), app.desktop.answer('Connect model')]);
  await ask(manager, 'nativeAgent.probe', { cwd, endpointId });
  await ask(manager, 'nativeAgent.savePreference', {
    cwd,
    preference: { endpointId, model, budget, localOnly: false },
  });
  // Bo refers to the endpoint by its id, so it is saved after the endpoint has been approved,
  // probed and given a preference.
  const agent = { id: randomUUID(), name: 'Bo', defaultModel, paused: false, maxConcurrentRuns: 1 };
  await ask(manager, 'nativeAgent.saveLocalAgent', { cwd, agent });

  await press(manager, 'Refresh devices');
  await fillInRole(manager, 'Ann');
  await press(manager, 'Review workflow access');
  await approveRole(manager);
  await press(manager, 'Add another role');
  await fillInRole(manager, 'Bo');
  await press(manager, 'Review workflow access');
  await shows('20 turns · 2,000,000 tokens · $10 estimated model cost');
  await approveRole(manager);

  await manager.getByText('Automatic child receiving').click();
  const receivers = manager.getByRole('combobox', { name: 'Receiving agent' }).getByRole('option');
  const rows = manager.getByRole('list', { name: 'Receiving permissions' }).getByRole('listitem');
  // Each reading refreshes the rules first, so polling this also renews the list of possible
  // receivers.
  const permissions = () => press(manager, 'Refresh receiving rules').then(() => rows.allTextContents());
  // A role is listed once it has registered.
  await expect.poll(() => permissions().then(() => receivers.count()), SOON).toBe(2);
  // Both roles have the same persona, so only the agent's name tells them apart. Bo receives, and
  // Ann is the parent that hands over.
  await choose(manager, 'Receiving agent', 'Bo · Shop builder');
  await choose(manager, 'Parent on this computer', 'Ann · Shop builder');
  await manager.getByLabel('Task purpose').fill('Paint the sign');
  await press(manager, 'Review receiving permission');
  await press(manager, 'Approve receiving permission');
  // Purpose and state run together in the item's text. The array of one also demands that no other
  // rule is listed.
  await expect.poll(permissions, SOON).toEqual([expect.stringMatching(/^Paint the signEnabled/)]);
  expect(await standIn.read('childPolicies')).toHaveLength(1);
  await press(manager, 'Withdraw permission');
  // A withdrawn permission stays in the list with its new state.
  await expect.poll(permissions, SOON).toEqual([expect.stringMatching(/^Paint the signWithdrawn/)]);
  expect(strayFailures(app)).toEqual([]);
});
