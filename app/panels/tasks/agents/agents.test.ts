/*
 * Tests the roster, the agent form and the CLI setup, mostly by driving a page against a host
 * whose answers a test can replace. Handlers are swapped in the middle of a test to make the host
 * fail, decline or answer late, and callsOf shows what reached it. Two tables test the pure rules
 * for the pill and the setup offers without a page. Where the order of events matters, a test
 * holds a promise open and resolves it at the chosen moment.
 */
import type { CliModel, CliRuntime, ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import type { AgentReadiness } from '@tarrowind/shared/agent/views/readiness.ts';
import { describe, expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { localServer, provider, SHOP, TIDES } from '../../testing/records.ts';
import { builder, clis, idOf, reader } from '../testing/records.ts';
import { openAgents, workspaceHost } from '../testing/workspace-host.ts';
import { cliOffers } from './editor-rules.ts';
import { agentPill } from './roster-texts.ts';

/**
 * One running task without an approval flag; cases that need the flag spread it in.
 */
const task = { runId: idOf(9), state: 'running' } as const;

describe('the roster', () => {
  // The order of the rows is the order of precedence. The first has a pause, a missing setup and a
  // running task at once and must say Paused; the later rows take the stronger reasons away one by
  // one.
  test.each<[Partial<ListedAgent>, string]>([
    [{ paused: true, availability: 'needs_setup', activeTasks: [task] }, 'Paused'],
    [{ availability: 'needs_setup', activeTasks: [task] }, 'Needs setup'],
    [{ activeTasks: [task, { ...task, awaitingApproval: true }] }, 'Needs approval'],
    [{ availability: 'busy', activeTasks: [task] }, 'Working'],
    [{ availability: 'busy' }, 'At capacity'],
  ])('says the first thing that holds, case %#', (changes, text) => {
    expect(agentPill({ ...builder, ...changes }).text).toBe(text);
  });

  test('follows the host without moving the focus, and tells of a failure only while it lasts', async () => {
    const { host, agents, button, pass, page } = await openAgents();
    // The focused button lies inside the list that is about to be refreshed, so a list drawn from
    // scratch would lose the focus.
    await button('Edit Reader').focus();
    // Kept so that the same host can recover after it has failed.
    const list = host.localAgents!;
    host.localAgents = () => Promise.reject(new Error('No.'));
    await pass(1_800);
    const failure = page.getByText('Couldn’t load your agents. Try again shortly.');
    await failure.waitFor();
    host.localAgents = list;
    // The host's data changes together with its recovery, so the new workload text proves that a
    // fresh answer was drawn.
    agents.set(reader.id, { ...reader, activeTasks: [task] });
    await pass(1_800);
    await page.getByRole('listitem', { name: 'Reader' }).getByText('1 running · up to 1 task at once').waitFor();
    // Counted after the new text has appeared; before that, the failure might rightly still be
    // shown.
    expect(await failure.count()).toBe(0);
    await expectFocusOn(button('Edit Reader'));
  });

  // The ids run from idOf(0) to idOf(31), which makes exactly 32 different agents, the number at
  // which the button turns off.
  test('takes no more than 32 agents', async () => {
    const { button } = await openAgents(
      workspaceHost(Array.from({ length: 32 }, (_, n) => ({ ...builder, id: idOf(n) }))),
    );
    expect(await button('Add agent').isDisabled()).toBe(true);
  });
});

describe('the form', () => {
  test('saves a CLI agent once its fields are right, and gives the focus back', async () => {
    const { button, field, callsOf, page } = await openAgents(workspaceHost([]));
    await button('Add agent').click();
    await expectFocusOn(field('Agent name'));
    // Two spaces pass `required` but not the pattern, so this name is wrong in the way that is
    // easiest to miss.
    await field('Agent name').fill('  ');
    await field('Default model').selectOption('codex-max');
    await field('Reasoning effort').selectOption('low');
    // One above the maximum of 10,080. Name and limit are now both wrong, which lets the test see
    // which one is reported first.
    await field('Time limit (minutes, optional)').fill('10081');
    await button('Save agent').click();
    // The browser focuses the first invalid field in page order, so the name comes before the time
    // limit.
    await expectFocusOn(field('Agent name'));
    await field('Agent name').fill(' Fixer ');
    // Enter has to submit like the button does. The name is right by now, so the focus moves on to
    // the limit.
    await page.keyboard.press('Enter');
    await expectFocusOn(field('Time limit (minutes, optional)'));
    await field('Time limit (minutes, optional)').fill('30');
    await page.getByLabel('Remember useful results').check();
    await button('Save agent').click();

    await page.getByText('Codex CLI · codex-max · low').waitFor();
    // The form has closed, and its opener has the focus again.
    await expectFocusOn(button('Add agent'));
    // The name is expected without the spaces around it, and the limit as a number. The id is made
    // on saving, so any string will do.
    const agent = {
      ...{ id: expect.any(String), name: 'Fixer', paused: false, memoryMode: 'read-write', maxConcurrentRuns: 1 },
      ...{ execution: { kind: 'cli', provider: 'codex', model: 'codex-max', effort: 'low' }, cliTimeLimitMinutes: 30 },
    };
    // Comparing the whole list of calls also proves that the two refused attempts never reached
    // the host.
    expect(callsOf('nativeAgent.saveLocalAgent')).toEqual([[{ cwd: SHOP, agent }]]);
  });

  test('each runtime keeps its model, a newly saved one is taken, and a model agent has no time limit', async () => {
    // The agent starts with a time limit, so its absence at the end is the work of the save.
    const { button, field, send, agents } = await openAgents(workspaceHost([{ ...builder, cliTimeLimitMinutes: 5 }]));
    const runWith = (runtime: string) => field('Run this agent with').selectOption(runtime);
    await button('Edit Builder').click();
    await runWith('api');
    await field('Default model').selectOption({ label: 'Direct API · Team API · small' });
    // Announcing a saved local model switches the form from the API to the local runtime, as the
    // next line checks.
    await send('vextal:model-saved', { cwd: SHOP, model: { endpointId: localServer.id, model: 'heron-8b' } });
    expect(await field('Run this agent with').inputValue()).toBe('local');
    // No model is chosen after this switch back; the one saved must be the `small` picked earlier.
    await runWith('api');
    await button('Save agent').click();
    await expect.poll(() => agents.get(builder.id)?.defaultModel).toEqual({ endpointId: provider.id, model: 'small' });
    // The inner matcher holds when at least one key begins with cli or exec, so its negation
    // demands that none is left.
    expect(Object.keys(agents.get(builder.id)!)).not.toEqual(
      expect.arrayContaining([expect.stringMatching(/^(cli|exec)/)]),
    );
  });

  // The two kinds differ. A CLI's unknown model and effort stay selected with a remark, while a
  // saved API model that is no longer offered leaves the choice open and blocks saving.
  test('shows what an agent was saved with, even when that is gone', async () => {
    const { button, field } = await openAgents(
      workspaceHost([
        { ...builder, execution: { kind: 'cli', provider: 'codex', model: 'old', effort: 'vast' } },
        { ...reader, defaultModel: { endpointId: provider.id, model: 'gone' } },
      ]),
    );
    // Reads the text of the selected option and not its value, because the remark is in the text.
    const chosen = (label: string) => field(label).locator(':checked').textContent();
    await button('Edit Builder').click();
    // Polled, since the remark can depend on a catalog that arrives after the form has opened.
    await expect.poll(() => chosen('Default model')).toBe('old (unavailable)');
    expect(await chosen('Reasoning effort')).toBe('vast (refresh required)');
    await button('Edit Reader').click();
    expect([await chosen('Default model'), await button('Save agent').isDisabled()]).toEqual([
      'Choose a default model…',
      true,
    ]);
  });

  test('stays open with its entries when the save is declined, fails, or is overtaken by typing', async () => {
    const { host, button, field, alerts, settled } = await openAgents();
    await button('Edit Builder').click();
    host.saveLocalAgent = () => ({ saved: false });
    await button('Save agent').click();
    await expect.poll(alerts).toEqual(['Agent setup was cancelled. Your choices are still here.']);
    // The error's text holds a path. The alerts are compared as a whole, so the test fails if any
    // of that text shows.
    host.saveLocalAgent = () => Promise.reject(new Error('/secret/path'));
    await button('Save agent').click();
    await expect.poll(alerts).toEqual(['Couldn’t save this agent. Check its name and model.']);
    // Kept to be put back, so the last part of the test starts from a ready folder again.
    const { readiness } = host;
    // Here the save is stopped by the folder's state, and the message of that state must replace
    // the alert of the failed save.
    host.readiness = () => ({ state: 'server-unavailable', message: 'Check your connection.' });
    await button('Save agent').click();
    await expect.poll(alerts).toEqual(['Check your connection.']);
    host.readiness = readiness!;

    // Holds the answer back until the name has been changed, so that typing falls between sending
    // and saving.
    const answer = Promise.withResolvers<void>();
    // Answers with the agent as it was sent, which still has the old name.
    host.saveLocalAgent = ({ agent }) => answer.promise.then(() => ({ saved: true, agent }));
    await button('Save agent').click();
    await field('Agent name').fill('Builder two');
    answer.resolve();
    await settled();
    // The answer must neither close the form nor put the old name back, and the button must be
    // free for saving the new one.
    expect([await field('Agent name').inputValue(), await button('Save agent').isEnabled()]).toEqual([
      'Builder two',
      true,
    ]);
  });

  test('can be saved while showing Agents checks the folder again, until that check says no', async () => {
    const { host, show, button, field, page, callsOf } = await openAgents();
    await button('Add agent').click();
    await field('Agent name').fill('Quick');
    // Left open, so the folder is neither confirmed nor refused while the agent is made and saved.
    const check = Promise.withResolvers<AgentReadiness>();
    host.readiness = () => check.promise;
    await show('nativeAgents');
    // One call comes from opening the page and one from showing the view; waiting for the second
    // makes sure that the check is under way.
    await expect.poll(() => callsOf('nativeAgent.readiness')).toHaveLength(2);
    expect(await page.getByText('Finish your agent setup').count()).toBe(0);
    await button('Save agent').click();
    // The earlier good answer still counts here, as the new one has not arrived.
    await expect.poll(() => button('Open Quick tasks').isEnabled()).toBe(true);

    // Only now does the check say no, and the buttons of the agent just saved must follow it.
    check.resolve({ state: 'private-mode', message: 'It is private.' });
    await expect.poll(() => button('Open Quick tasks').isEnabled()).toBe(false);
  });

  test('a new agent outlasts linking a project, but not sign-out; a saved one outlasts neither', async () => {
    const { button, field, send, push, callsOf } = await openAgents();
    await button('Edit Builder').click();
    // The draft edits an agent of the former folder, so it cannot be carried over to another one.
    await send('vextal:project-linked', { root: TIDES });
    await field('Agent name').waitFor({ state: 'detached' });
    await button('Add agent').click();
    await field('Agent name').fill('Half made');
    await send('vextal:project-linked', { root: SHOP });
    // Waits until the models of the newly linked folder have been asked for. Without this the name
    // could be read before the switch and the test would pass for nothing.
    await expect.poll(() => callsOf('nativeAgent.localModels').at(-1)).toEqual([SHOP, 'codex']);
    await expect.poll(() => field('Project').inputValue()).toBe(SHOP);
    expect(await field('Agent name').inputValue()).toBe('Half made');
    // Ending the session closes even a draft that the change of folder had left alone.
    await push('onNativeSessionInvalidated');
    await field('Agent name').waitFor({ state: 'detached' });
  });
});

describe('setting a CLI up', () => {
  // State and support decide together: a missing CLI can be located and installed with limited
  // support, but offers nothing when unsupported.
  test.each<[CliRuntime['state'], CliRuntime['support'], string[]]>([
    ['ready', 'supported', ['signIn']],
    ['sign-in-required', 'limited', []],
    ['missing', 'limited', ['locate', 'install']],
    ['unavailable', 'supported', ['locate']],
    ['missing', 'unsupported', []],
  ])('one that is %s and %s offers %j', (state, support, offered) => {
    // The names come in the order of the returned object's keys, so `locate` stands before
    // `install` in the expected lists.
    const offers = Object.entries(cliOffers({ provider: 'codex', state, support, message: '' }));
    expect(offers.flatMap(([name, isOffered]) => (isOffered ? [name] : []))).toEqual(offered);
  });

  test('leads from sign-in to a ready CLI, and drops the models of the CLI that was chosen before', async () => {
    const { host, button, field, page, callsOf, pass } = await openAgents();
    // The first CLI's models are held back, so they are still on their way when another CLI is
    // chosen.
    const [list, codex] = [host.localModels!, Promise.withResolvers<{ models: CliModel[] }>()];
    host.localModels = (cwd, cli) => (cli === 'codex' ? codex.promise : list(cwd, cli));
    host.signInLocalRuntime = () => ({ opened: true });
    await button('Add agent').click();
    await field('Coding agent CLI').selectOption({ label: 'Claude Code · CLI found, sign-in needed' });
    await button('Sign in').click();
    // The late answer is an empty list. Were it taken for the chosen CLI, the model expected below
    // would be missing.
    codex.resolve({ models: [] });
    await pass(1_800);
    await page.getByText('Finish sign-in in the opened window, then Check again.').waitFor();
    expect(await field('Default model').locator('option').allTextContents()).toContain('Max of claude-code');
    // An opened sign-in window proves nothing yet; saving stays blocked until a check finds the
    // CLI ready.
    expect(await button('Save agent').isDisabled()).toBe(true);

    host.localRuntimes = () => ({ runtimes: clis.map((cli) => ({ ...cli, state: 'ready', message: 'All set.' })) });
    await button('Check again').click();
    await page.getByText('All set.').waitFor();
    // The new check must ask about the CLI chosen in the form, not the one it started with.
    expect(callsOf('nativeAgent.localRuntimes')).toContainEqual([SHOP, 'claude-code']);
    expect(await button('Save agent').isEnabled()).toBe(true);
  });

  test('an open form soon tells of a sign-in that a task found refused', async () => {
    const { host, agents, button, page, pass } = await openAgents();
    await button('Edit Builder').click();
    const message = 'The provider refused it.';
    // The refusal is put into both answers of the host, the runtimes here and the agent's own
    // readiness below.
    host.localRuntimes = () => ({ runtimes: clis.map((cli) => ({ ...cli, state: 'sign-in-required', message })) });
    agents.set(builder.id, { ...builder, availability: 'needs_setup', readinessMessage: message });
    // Two rounds are allowed, so the message has to come soon but not with the very next one. It
    // is looked for in a status element, which is where the form shows it.
    for (let ticks = 0; ticks < 2; ticks++) await pass(1_800);
    await page.getByRole('status').getByText(message).waitFor({ timeout: 5_000 });
  });
});
