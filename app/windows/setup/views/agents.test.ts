/*
 * Drives the agents step and the install plan through a real page, with the shell's answers faked.
 * A test opens setup with chosen agents, may swap single answers while the page is open, and then
 * checks both what is shown and which calls reached the shell. Replacing an answer by the one from
 * shell ends a failure that the test set up. In button lists, round brackets mark a disabled
 * button, as the '(Connecting…)' of PlanView's disabled button shows.
 */
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { describe, expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../testing/open-page.ts';
import type { PageAnswers } from '../../testing/show-page.ts';
import { DETECTED, evidenceOf, INSTALLED, planOf } from '../testing/fake-shell.ts';
import { failing, openSetup } from '../testing/open-setup.ts';

const AGENTS = 'Connect your agents';

describe('the list', () => {
  // Four agents in four states, with the expected buttons listed in the order of the rows. The
  // evidence for codex names version 1.0.0 and is not accepted as proof of the installed one, so
  // its row asks for enabling, while claude-code's evidence makes it 'Active' with nothing to
  // press.
  test('offers each agent what it needs, and believes only evidence of the installed version', async () => {
    const agents = {
      'claude-code': INSTALLED,
      codex: { ...INSTALLED, vextalEnabled: false },
      cursor: { applicationPath: '/Applications/Cursor.app' },
      antigravity: { ...INSTALLED, inspectionError: 'unreadable' },
    };
    const getIntegrationRuntime = () => [evidenceOf('codex', 'active', '1.0.0'), evidenceOf('claude-code', 'active')];
    const { page, shows, click, sees, callsOf } = await openSetup({ agents }, { getIntegrationRuntime });
    await shows('4 agents found on this computer');
    const rows = await page.getByRole('main').getByRole('listitem').all();
    expect(await Promise.all(rows.map(buttonsOf))).toEqual([
      [],
      ['Review'],
      ['Choose command-line app', 'Set up later: Cursor'],
      ['Set up later: Antigravity', 'Recheck'],
    ]);
    expect(await rows[0]!.textContent()).toMatch(/Active$/);
    expect(await rows[1]!.textContent()).toContain('Installed · enable in your agentOpen Codex, approve');
    await click('Review');
    await sees('Connect Codex');
    // The review of an installed but disabled agent is planned as 'repair', not as a first
    // installation.
    expect(callsOf('planIntegration')).toEqual([['codex', 'repair']]);
  });

  // Both reads fail at first, so the test also covers the way from an error to an empty list. The
  // answer is swapped before Recheck, because the click is what asks again.
  test('helps to find a missing agent, and keeps the keyboard’s place when its row moves', async () => {
    const { page, shows, sees, callsOf, button, click, answers, shell } = await openSetup(
      {},
      { getIntegrations: failing('down'), getIntegrationRuntime: failing('down') },
    );
    await shows('Could not read your agents.');
    answers.getIntegrations = shell.getIntegrations;
    await click('Recheck');
    await shows('No supported agents found yet.');
    await page.getByText('Don’t see your agent?').click();
    // nth counts from zero: the third 'Get app' belongs to cursor and the second 'Choose app' to
    // codex, which the calls checked at the end confirm.
    await button('Get app').nth(2).click();
    await button('Choose app').nth(1).click();
    await shows('Ready to connect');
    await shows('1 agent found on this computer');
    await sees(AGENTS);
    expect([callsOf('openAgentInstall'), callsOf('chooseIntegrationLocation')]).toEqual([[['cursor']], [['codex']]]);
  });

  // An answer of null has to be treated like a rejected request. In both cases the installed agent
  // stays listed, but its 'Active' gives way to 'start a task to connect' and Continue is
  // disabled, since the earlier evidence no longer counts.
  test.each([failing('down'), () => null as never])('cannot be left while the agents cannot be read', async (read) => {
    const getIntegrationRuntime = () => [evidenceOf('codex', 'active')];
    const setup = await openSetup({ agents: { codex: INSTALLED } }, { getIntegrationRuntime });
    await setup.shows('Active');
    setup.answers.getIntegrations = read;
    await setup.click('Recheck');
    await setup.alert();
    await setup.shows('Agent check needs attention');
    await setup.shows('Installed · start a task to connect');
    expect(await setup.footer()).toEqual(['Back', '(Continue →)']);
  });

  // The button under the focus changes from putting off to including, and the focus has to stay on
  // it, so that Enter takes the choice back without any search for the button. The installed
  // cursor does not hold up Continue; codex does, until it is put off.
  test('an agent is put off and taken up again under the same finger', async () => {
    const { button, footer, idle, page, sent } = await openSetup({ agents: { codex: DETECTED, cursor: INSTALLED } });
    await button('Set up later: Codex').click();
    await expectFocusOn(button('Include Codex'));
    // The footer is read just once in the next check, so the page must have settled first. After
    // Enter the test polls instead.
    await idle();
    expect(await footer()).toEqual(['Back', 'Continue →']);
    await page.keyboard.press('Enter');
    await expect.poll(footer).toEqual(['Back', 'Set up remaining later', '(Continue →)']);
    expect(sent()).toEqual(['defer-host codex', 'include-host codex']);
  });

  // Hosts are put off one after another. The first run defers codex and fails at cursor; the
  // second does not repeat codex, but sends cursor again and then 'agents-done'.
  test('putting off the rest stops at a failure and goes on from there', async () => {
    const { answers, shell, click, alert, sent, sees } = await openSetup({
      agents: { codex: DETECTED, cursor: DETECTED },
    });
    // Only the action for cursor fails; other actions still reach the fake shell. The 'in' test is
    // needed because not every action has a host.
    answers.updateSetupProgress = (action) =>
      'host' in action && action.host === 'cursor' ? failing('EIO')() : shell.updateSetupProgress(action);
    await click('Set up remaining later');
    await alert();
    answers.updateSetupProgress = shell.updateSetupProgress;
    await click('Set up remaining later');
    await sees('Give your agents project context');
    expect(sent()).toEqual(['defer-host codex', 'defer-host cursor', 'defer-host cursor', 'agents-done']);
  });
});

describe('a plan', () => {
  // Opens the plan of a detected codex. Replaced answers are in place before the first plan is
  // asked for, which the tests of failing and blocked plans rely on.
  async function openPlan(replaced: PageAnswers<'setup'> = {}) {
    const setup = await openSetup({ agents: { codex: DETECTED } }, replaced);
    await setup.click('Connect');
    await setup.sees('Connect Codex');
    return setup;
  }

  // Covers the good path to its end: one installation, the host included in the saved progress,
  // and the activation advice still there two steps later in the review.
  test('is applied once, verified, and its advice kept for the review', async () => {
    const { page, answers, shell, button, click, sees, shows, footer, callsOf, sent } = await openPlan();
    await shows('v1.4.2');
    expect(await page.getByText('The installer’s own words').count()).toBe(0);
    // The held promise keeps the installation pending, so that the 'Connecting' view stays up long
    // enough to be checked. It is released after the footer was read.
    const held = Promise.withResolvers<void>();
    answers.applyIntegration = (id) => held.promise.then(() => shell.applyIntegration(id));
    // Both clicks happen in one synchronous callback inside the page. Two clicks from the test
    // could be far enough apart for the button to be gone before the second, and would prove
    // nothing about a double click.
    await button('Install Vextal').evaluate((install: HTMLElement) => {
      install.click();
      install.click();
    });
    await sees('Connecting Codex');
    expect(await footer()).toEqual(['(Connecting…)']);
    held.resolve();
    await sees(AGENTS);
    expect([callsOf('applyIntegration'), sent()]).toEqual([[['plan-1']], ['include-host codex']]);
    await click('Continue →');
    await click('Set up later →');
    await shows('Codex: Start a new Codex task when you’re ready. Approve Vextal if asked, otherwise with /hooks.');
  });

  // The way back must not depend on the discard: the agent list appears although the call fails,
  // and the failure is reported there.
  test('is discarded on the way back, which a failure of that does not bar', async () => {
    const { click, sees, callsOf, alert } = await openPlan({ discardIntegration: failing('down') });
    await click('Back');
    await sees(AGENTS);
    await alert();
    expect(callsOf('discardIntegration')).toEqual([['plan-1']]);
  });

  const result = { planId: 'plan-1', hostId: 'codex', action: 'install', status: 'failed' } as const;
  // The columns are the case, the answer to applyIntegration, the alert's text and the words that
  // complete 'Installation … .'. The last case reports ok, but codex still has no plugin
  // afterwards, so success is not taken from the answer alone.
  test.each([
    ['the request fails', failing('fetch failed'), 'Check your internet connection, then try again.', 'did not finish'],
    [
      'a step fails',
      () => ({ ...result, ok: false, stepResults: [], error: 'ENOSPC', sentence: agentFailures.codex.busy }),
      'Codex is busy. Wait a moment, then try again.',
      'did not finish',
    ],
    [
      'no plugin is there after it',
      () => ({ ...result, ok: true, stepResults: [] }),
      'Setup couldn’t finish this step. Try again.',
      'ran, but we could not confirm it',
    ],
  ])('is spent when %s', async (_when, applyIntegration, sentence, outcome) => {
    // After a failure the plan is used up, whatever the cause. The footer offers a recheck in
    // place of the install button, and the second try applies 'plan-2', not 'plan-1' again. No
    // 'include-host' is sent, because no installation was confirmed.
    const { shows, click, alert, footer, callsOf, sent, asked } = await openPlan({ applyIntegration });
    await click('Install Vextal');
    expect(await alert()).toBe(sentence);
    await shows(`Installation ${outcome}.`);
    expect(await footer()).toEqual(['Back', 'Recheck and retry']);
    await click('Recheck and retry');
    await click('Install Vextal');
    // The second installation fails too, so the test waits for the request itself and not for a
    // view that would follow success.
    await asked('applyIntegration', 2);
    expect([callsOf('applyIntegration'), sent()]).toEqual([[['plan-1'], ['plan-2']], []]);
  });

  // Without a plan PlanReview shows its notice, and the same button that would recheck a blocked
  // plan asks for a first one.
  test('that cannot be prepared can be asked for again', async () => {
    const { shows, answers, shell, click } = await openPlan({ planIntegration: failing('down') });
    await shows('The installation preview could not be prepared.');
    answers.planIntegration = shell.planIntegration;
    await click('Recheck and retry');
    await shows('Vextal for Codex');
  });

  // The raw reason holds an exit code and a path, and BlockedPlan does not pass it on, so the
  // fallback sentence appears. The attention path is shown on purpose. The exact button list also
  // proves that no repair is offered without the repair code.
  test('that is blocked says why in the app’s own words', async () => {
    const blockedReason = 'exit 9 in /home/ada';
    const attentionPath = '/home/ada/.codex/config.toml';
    const planIntegration = () => planOf('blocked', { status: 'blocked', blockedReason, attentionPath });
    const { page, shows } = await openPlan({ planIntegration });
    await shows('Tarrowind couldn’t prepare this connection. Try again.');
    await shows(`Needs attention: ${attentionPath}`);
    expect(await buttonsOf(page)).toEqual(['Back', 'Recheck and retry']);
  });

  // A repair that leaves the runtime unready must not lead to a new plan, so the first click adds
  // no call. The second one succeeds and brings plan two, and the next focus brings plan three.
  test('is prepared again after a repair, and once more at the next focus', async () => {
    const { click, alert, answers, shell, asked, idle, regainFocus, caughtUp, callsOf } = await openPlan({
      planIntegration: () => planOf('blocked', { status: 'blocked', blockedCode: 'RUNTIME_REPAIR_REQUIRED' }),
      repairRuntime: () => ({ state: 'repair-required', message: updateFailures.runtimeNotReady }),
    });
    await click('Repair and retry');
    expect(await alert()).toBe(updateFailures.runtimeNotReady);
    answers.repairRuntime = shell.repairRuntime;
    await click('Repair and retry');
    // In the first round the regained focus triggers the third plan. In the second round it must
    // trigger nothing, which the count of three after the loop verifies.
    for (const times of [2, 3]) {
      await asked('planIntegration', times);
      await idle();
      await regainFocus();
    }
    await caughtUp();
    expect(callsOf('planIntegration')).toHaveLength(3);
    // Two discards go with three plans: a plan is given up when another takes its place, and the
    // last one is still on screen.
    expect(callsOf('discardIntegration')).toHaveLength(2);
  });
});
