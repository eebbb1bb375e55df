/*
 * Drives the setup page in a browser against a fake shell and checks what the user sees, what is
 * sent to the shell and where the focus lies. Each test opens a page of its own with `openSetup`,
 * giving it saved progress or agents and, where needed, answers that replace those of the shell. A
 * test can change these answers later, to let a failing call succeed or to hold one back. `sent`
 * lists the progress actions, `callsOf` the calls of one bridge member.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { describe, expect, test } from 'vitest';
import { expectFocusOn } from '../testing/open-page.ts';
import { DETECTED, INSTALLED, inspections } from './testing/fake-shell.ts';
import { failing, openSetup } from './testing/open-setup.ts';

const AGENTS = 'Connect your agents';
const PROJECTS = 'Give your agents project context';
const REVIEW = 'Review your setup';

describe('opening', () => {
  // Each row has the saved progress, the actions sent on opening, the view reached and its number.
  // A completed setup with a deferred project goes back to the projects, whereas one with a linked
  // root opens at the review and sends nothing.
  test.each([
    [{ step: 'welcome' }, ['start'], AGENTS, 2],
    [{ step: 'complete', projectDeferred: true }, ['back-projects'], PROJECTS, 3],
    [{ step: 'complete', linkedRoot: '/work' }, [], REVIEW, 4],
  ] as const)('with the saved progress %j', async (progress, actions, heading, number) => {
    const { page, sees, sent, shows } = await openSetup({ progress });
    await sees(heading);
    await shows(`Step ${number} of 4`);
    expect(sent()).toEqual(actions);
    expect(await page.locator('[aria-current="step"]').textContent()).toMatch(new RegExp(`^${number}`));
    // Every step before the current one carries a tick, so step 3 shows two.
    expect(await page.getByText('✓').count()).toBe(number - 1);
  });

  test('is ready to be shown before the agents are inspected', async () => {
    // The inspection never settles, so `ready` can only have been called without waiting for it.
    const { sees, asked } = await openSetup({}, { getIntegrations: () => new Promise(() => {}) });
    await asked('getIntegrations', 1);
    await asked('ready', 1);
    await sees('Getting things ready');
  });

  test('can be tried again or left when it fails', async () => {
    // The thrown text holds a path, and the alert below must show the general sentence instead of
    // it.
    const { sees, alert, click, answers, shell, asked } = await openSetup(
      {},
      { getAccountStatus: failing('at /secret') },
    );
    await sees('Let’s get you connected');
    expect(await alert()).toBe('Setup couldn’t finish this step. Try again.');
    await click('Back to sign in');
    await asked('reviewAccount', 1);
    // Puts the shell's own answer back, so that "Try again" goes through on the same page.
    answers.getAccountStatus = shell.getAccountStatus;
    await click('Try again');
    await sees(AGENTS);
  });
});

test('a computer without agents can be set up by keyboard alone', async () => {
  const { page, sees, shows, sent, asked, button } = await openSetup();
  // The number of tabs is exact: a control added before the button, or a view that opens with its
  // focus elsewhere, makes the focus check fail.
  async function tabToAndPress(name: string, tabs: number) {
    for (let tab = 0; tab < tabs; tab++) await page.keyboard.press('Tab');
    await expectFocusOn(button(name));
    await page.keyboard.press('Enter');
  }
  await sees(AGENTS);
  await shows('No supported agents found yet.');
  await tabToAndPress('Continue →', 4);
  await sees(PROJECTS);
  await tabToAndPress('Set up later →', 4);
  await sees(REVIEW);
  // The text of an entry is its mark, title and hint run together. Both middle steps are ticked
  // yet read "Set up later", as no agent has the plugin and the project was deferred.
  expect(await page.getByRole('complementary').getByRole('listitem').allTextContents()).toEqual([
    '✓AccountYour account',
    '✓Connect agentsSet up later',
    '✓Link a projectSet up later',
    '4Review setupKnow what’s ready',
  ]);
  await tabToAndPress('Open Tarrowind', 3);
  await asked('finishSetup', 1);
  expect(sent()).toEqual(['agents-done', 'defer-project', 'complete']);
});

test('the second half of a double click does not press the next view’s button', async () => {
  const { page, sees, sent, click, caughtUp } = await openSetup();
  await click('Continue →');
  await sees(PROJECTS);
  // The pointer has not moved since the first click, so this second press lands on whatever the
  // new view has in that place. `clickCount: 2` marks it as part of a double click.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await caughtUp();
  // A press that got through to the projects view would have added an action of its own here.
  expect(sent()).toEqual(['agents-done']);
});

describe('the review', () => {
  const progress = { step: 'review', linkedRoot: '/home/ada/portal' } as const;

  test('completes once, even when the manager does not open at first', async () => {
    const { click, alert, sent, asked, shows } = await openSetup(
      { progress },
      { finishSetup: failing('Renderer exited') },
    );
    await shows('ada@example.com');
    await click('Open Tarrowind');
    expect(await alert()).toBe('Setup couldn’t finish this step. Try again.');
    await click('Open Tarrowind');
    await asked('finishSetup', 2);
    // `finishSetup` was called twice, but the progress was already complete at the second try and
    // is not sent again.
    expect(sent()).toEqual(['complete']);
  });

  test('stays when the shell refuses to complete, and follows it back on a recheck', async () => {
    // This message reaches the user word for word, unlike the general sentence that other failures
    // turn into.
    const refuse = failing('The signed-in account changed. Reopen setup.');
    const { click, alert, callsOf, shell, sees } = await openSetup({ progress }, { updateSetupProgress: refuse });
    await click('Open Tarrowind');
    expect(await alert()).toBe('The signed-in account changed. Reopen setup.');
    expect(callsOf('finishSetup')).toEqual([]);
    // Calls the shell directly, past the refusing answer, so its saved progress moves without the
    // page knowing. "Recheck" has to fetch it and follow.
    shell.updateSetupProgress({ action: 'start' });
    await click('Recheck');
    await sees(AGENTS);
  });
});

describe('when the window gains the focus', () => {
  async function openWithHeldRefresh() {
    const setup = await openSetup({ agents: { codex: DETECTED } });
    await setup.sees(AGENTS);
    // A promise settled by the test keeps the second look pending for as long as the test needs.
    const held = Promise.withResolvers<IntegrationInspection[]>();
    setup.answers.getIntegrations = () => held.promise;
    await setup.regainFocus();
    await setup.regainFocus();
    await setup.caughtUp();
    // One call came from opening and one from the two focus changes together: the second change
    // starts no look while the first is pending.
    expect(setup.callsOf('getIntegrations')).toHaveLength(2);
    return { ...setup, held };
  }

  test('it looks again, once at a time and disabling nothing', async () => {
    const { held, footer, shows } = await openWithHeldRefresh();
    // Parentheses mark an inactive button. "Continue" is held by the detected agent without a
    // plugin, not by the pending look, so the other two stay usable.
    expect(await footer()).toEqual(['Back', 'Set up remaining later', '(Continue →)']);
    held.resolve(inspections({ codex: INSTALLED }));
    await shows('Installed · start a task to connect');
    expect(await footer()).toEqual(['Back', 'Continue →']);
  });

  test('a failed look is told, and holds the step', async () => {
    const { held, footer, alert } = await openWithHeldRefresh();
    held.reject(new Error('ENOSPC'));
    expect(await alert()).toMatch(/^There isn’t enough free space/);
    // After a failed look the agents' state is in doubt, so putting them off is barred as well;
    // only "Back" remains.
    expect(await footer()).toEqual(['Back', '(Set up remaining later)', '(Continue →)']);
  });

  // The look began on the agents view, and its outcome arrives when the user has already moved on.
  // Neither an answer nor an error may then change the view or raise an alert.
  test.each(['answer', 'failure'])('a late %s yields to what the user did meanwhile', async (outcome) => {
    const { page, held, click, sees, caughtUp } = await openWithHeldRefresh();
    await click('Set up remaining later');
    await sees(PROJECTS);
    if (outcome === 'answer') held.resolve(inspections({}));
    else held.reject(new Error('ENOSPC'));
    await caughtUp();
    await caughtUp();
    await sees(PROJECTS);
    expect(await page.getByRole('alert').count()).toBe(0);
  });

  test.each([
    ['a plan', 'agents', /^Connect$/, 'Install Vextal'],
    ['a project form', 'projects', /^Choose existing project/, 'Choose folder…'],
  ] as const)('%s is left alone', async (_what, step, opener, opened) => {
    const { page, button, regainFocus, caughtUp, calls } = await openSetup({
      progress: { step },
      agents: { codex: DETECTED },
    });
    await page.getByRole('button', { name: opener }).click();
    await button(opened).waitFor();
    // Empties the array in place, because the page's calls are logged to this same array; only
    // those after the focus change are compared.
    calls.length = 0;
    await regainFocus();
    await caughtUp();
    // No `getIntegrations` among the calls means that nothing was inspected beneath the open plan
    // or form.
    expect(calls.map(({ member }) => member)).toEqual(['ready']);
  });
});
