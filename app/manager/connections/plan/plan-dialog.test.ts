/*
 * Drives the connections screen in a real page with prepared bridge answers, and checks both what
 * the user sees and which plans were applied or discarded. Plan ids join action and agent, as in
 * 'update-codex', so the call lists show which plan was meant. A test may replace a member of
 * `answers` midway to change what later calls get. Promises left open hold the dialog in a passing
 * state long enough to act on it.
 */
import type { IntegrationApplyResult, IntegrationPlanPreview } from '@tarrowind/shared/app-records/integrations.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { inspectionOf, NOT_INSTALLED, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { describe, expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { OFFLINE_TEXT, offline } from '../../testing/usual-answers.ts';
import { openConnections, previewOf } from '../testing/open-connections.ts';
import { OUTDATED } from '../testing/records.ts';

describe('one plan', () => {
  // Covers the whole path of a successful update: prepare, apply, close, reload the agents, then
  // keep the evidence for the card.
  test('is applied once, cannot be left meanwhile, and the card then tells of it', async () => {
    // Left open until the checks of the applying state are done; otherwise the dialog would close
    // before they ran.
    const outcome = Promise.withResolvers<IntegrationApplyResult>();
    const { page, answers, press, button, card, dialog, dialogButtons, callsOf, discarded, show } =
      await openConnections([inspectionOf('codex', OUTDATED)], { applyIntegration: () => outcome.promise });
    await press('Codex', 'Update');
    await dialog.getByText('Install Vextal 1.1.0 for Codex.').waitFor();
    // Leaving the view and returning must not touch the dialog, which is mounted on the body and
    // not in the view.
    await show('settings');
    expect(await dialog.isVisible()).toBe(true);
    await show('integrations');
    // The first click replaces the view with one whose action has no `run`, so the second finds
    // nothing to call.
    await button('Update Vextal').dblclick();
    // Pressed twice, since a browser may let a second Escape close a modal dialog that withstood
    // the first.
    for (const key of ['Escape', 'Escape']) await page.keyboard.press(key);
    // Brackets mark buttons that are there but inactive.
    expect(await dialogButtons()).toEqual(['(Cancel)', '(Update Vextal)']);

    // Set before the outcome is released, because the agents are loaded again as soon as the
    // change succeeds.
    answers.getIntegrations = () => [inspectionOf('codex', { vextalVersion: '1.1.0' })];
    // With no published versions to be had, "Up to date" has to come from the evidence of the
    // applied plan.
    answers.enrichIntegrations = offline;
    outcome.resolve(resultOf(previewOf('codex', 'update')));
    await card('Codex').getByText('Up to date').waitFor();
    // The pressed button went with the dialog, so focus has to land on the card's heading and not
    // be lost to the body.
    await expectFocusOn(page.getByRole('heading', { name: 'Codex' }));
    // Applying takes the plan out of the held ones first, so closing afterwards discards nothing.
    expect([callsOf('applyIntegration'), discarded()]).toEqual([[['update-codex']], []]);
  });

  // Two cases: a plan already held when the dialog closes, and one that arrives after its opening
  // has ended.
  test('is discarded when the dialog closes, even if it is still being prepared', async () => {
    const { page, answers, press, button, dialog, discarded } = await openConnections([inspectionOf('codex')]);
    await button('Codex settings').click();
    await button('Remove Vextal from Codex').click();
    await dialog.getByText('Remove Vextal from Codex?').waitFor();
    await page.keyboard.press('Escape');
    await expect.poll(discarded).toEqual(['uninstall-codex']);
    await expectFocusOn(button('Codex settings'));

    // The plan is answered only after Cancel. Its opening is over by then, so holding it discards
    // it at once and the dialog stays closed.
    const late = Promise.withResolvers<IntegrationPlanPreview>();
    answers.planIntegration = () => late.promise;
    await press('Codex', 'Check');
    await button('Cancel').click();
    late.resolve(previewOf('codex', 'update'));
    await expect.poll(discarded).toEqual(['uninstall-codex', 'update-codex']);
    expect(await dialog.count()).toBe(0);
  });

  // Two failures in turn: the plan cannot be prepared, then the prepared one cannot be applied.
  // Retry starts a new opening in the same dialog both times.
  test('that fails is told of in the app’s own words, and prepared anew in the same dialog', async () => {
    const step = { executable: 'codex', args: [], description: '' };
    // The raw output holds a path and a panic message; the exact alert expected below proves that
    // neither reaches the screen.
    const stepResults = [{ step, success: false, exitCode: 1, stdout: '', stderr: 'panic at /home/ada/secret' }];
    const { answers, press, button, dialog, dialogButtons, alerts, discarded, heading } = await openConnections(
      [inspectionOf('codex', NOT_INSTALLED)],
      {
        planIntegration: offline,
        applyIntegration: () => resultOf(previewOf('codex', 'install'), { ok: false, status: 'failed', stepResults }),
      },
    );
    await press('Codex', 'Install');
    await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
    // Retry asks for a plan anew, so this answer turns the failed preparation into a plan that can
    // be installed.
    answers.planIntegration = (hostId, action) => previewOf(hostId, action);
    await button('Retry').click();
    await button('Install Vextal').click();
    await expect.poll(alerts).toEqual(['Tarrowind couldn’t finish this change. Try again.']);
    // Nothing is left to cancel, hence "Close". The failed plan was spent by the attempt, so it is
    // not discarded either.
    expect([await dialogButtons(), discarded()]).toEqual([['Get help', 'Close', 'Retry'], []]);
    // The install button vanished with the failure, and focus moves to the dialog's heading.
    await expectFocusOn(dialog.getByRole('heading'));
    await button('Get help').click();
    await expectFocusOn(heading.filter({ hasText: 'Help & support' }));
  });

  // Both agents get the same blocked answer, whose reason names Antigravity. For Codex it is no
  // proof of being current, so the update stays pending; for Antigravity it counts as evidence.
  test('that is blocked is pending, unless it shows the agent to be current', async () => {
    const blockedReason = 'Vextal 1.0.0 is already installed in Antigravity. No update is needed.';
    const sentence = appFailures.diskFull;
    const attentionPath = '/home/ada/.codex/config.toml';
    const { press, button, card, dialog, dialogButtons, alerts } = await openConnections(
      [inspectionOf('codex'), inspectionOf('antigravity')],
      {
        planIntegration: (hostId, action) =>
          previewOf(hostId, action, { status: 'blocked', blockedReason, sentence, attentionPath }),
      },
    );
    await press('Codex', 'Check');
    await dialog.getByText('Update pending for Codex').waitFor();
    // The plan brings its own sentence, which differs from the fallback and therefore appears as
    // an alert.
    expect(await alerts()).toEqual([sentence]);
    expect(await dialog.getByText('Needs attention').innerText()).toBe(`Needs attention: ${attentionPath}`);
    expect(await dialogButtons()).toEqual(['Get help', 'Close', 'Check again']);
    await button('Close').click();
    await press('Antigravity', 'Check');
    await dialog.getByText('Antigravity is up to date').waitFor();
    expect(await dialogButtons()).toEqual(['Close']);
    await button('Close').click();
    // The evidence kept from the refusal outlives the dialog and shows on the card.
    await card('Antigravity').getByText('Up to date').waitFor();
  });

  // Counts the plans asked for: one for Install, a second on focus, a third after the repair that
  // succeeds.
  test('that needs the runtime repaired is tried again after the repair, and whenever the user returns', async () => {
    const blocked = { status: 'blocked', blockedCode: 'RUNTIME_REPAIR_REQUIRED' } as const;
    const { answers, press, button, dialogButtons, alerts, signal, callsOf } = await openConnections(
      [inspectionOf('codex', NOT_INSTALLED)],
      {
        planIntegration: (hostId, action) => previewOf(hostId, action, blocked),
        repairRuntime: () => ({ state: 'repair-required', message: updateFailures.runtimeNotReady }),
      },
    );
    await press('Codex', 'Install');
    await button('Repair and retry').click();
    // A failed repair keeps the dialog and its repair button and asks for no new plan, so the
    // count is still one here.
    await expect.poll(alerts).toEqual([updateFailures.runtimeNotReady]);
    expect(await dialogButtons()).toEqual(['Get help', 'Close', 'Repair and retry']);
    await signal('focus');
    await expect.poll(() => callsOf('planIntegration')).toHaveLength(2);

    answers.repairRuntime = () => ({ state: 'ready', executable: '/node', version: '24.0.0' });
    answers.planIntegration = (hostId, action) => previewOf(hostId, action);
    await button('Repair and retry').click();
    await button('Install Vextal').waitFor();
    // The view is now a ready plan without `runtime`, so focus has nothing to retry. A fourth
    // request would throw away the plan under review.
    await signal('focus');
    expect(callsOf('planIntegration')).toHaveLength(3);
  });
});

// Compares positions before and while applying, for one agent and for several, so that the
// progress display does not shift the layout under the pointer.
test.each([
  ['Connect Vextal to Codex', 'Install', 'Install Vextal', NOT_INSTALLED],
  ['Update Vextal for 2 agents', 'Update all (2)', 'Update 2 agents', OUTDATED],
])('"%s" stays where it is when its button is pressed', async (title, opener, label, state) => {
  // The answer to applying never comes, which keeps the dialog in the state to be measured.
  const agents = [inspectionOf('codex', state), inspectionOf('cursor', state)];
  const { page, button, dialog } = await openConnections(agents, { applyIntegration: () => new Promise(() => {}) });
  await button(opener).first().click();
  await dialog.getByRole('heading', { name: title }).waitFor();
  const places = async () => [await dialog.boundingBox(), await button(label).boundingBox()];
  // A trial click waits until the button is enabled and at rest without pressing it, so the first
  // measurement is of the finished plan.
  await button(label).click({ trial: true });
  const before = await places();
  await button(label).click();
  await page.getByRole('progressbar', { name: 'Applying' }).waitFor();
  expect(await places()).toEqual(before);
});

describe('"Update all"', () => {
  const OUTDATED_AGENTS = (['claude-code', 'codex', 'cursor'] as const).map((hostId) => inspectionOf(hostId, OUTDATED));

  // Codex gets no plan, so two of three remain. The skipped agent is listed last, after those that
  // will be updated.
  test('skips what is not ready, and a cancel discards every plan', async () => {
    const { answers, button, dialog, dialogButtons, discarded } = await openConnections(OUTDATED_AGENTS, {
      planIntegration: (hostId, action) => (hostId === 'codex' ? offline() : previewOf(hostId, action)),
    });
    await button('Update all (3)').click();
    await button('Update 2 agents').waitFor();
    expect(await dialog.getByRole('listitem').allTextContents()).toEqual([
      'Claude Code to 1.1.0',
      'Cursor to 1.1.0',
      'Codex: update isn’t ready yet, skipped',
    ]);
    await button('Cancel').click();
    // Codex is absent because no plan was ever made for it.
    await expect.poll(discarded).toEqual(['update-claude-code', 'update-cursor']);

    // With all three blocked there is nothing to apply, and the dialog offers only to close.
    answers.planIntegration = (hostId, action) => previewOf(hostId, action, { status: 'blocked' });
    await button('Update all (3)').click();
    await dialog.getByText('None of these updates are ready to install yet.').waitFor();
    expect(await dialogButtons()).toEqual(['Close']);
  });

  // The second of three updates is held open, then fails. The third must still run, and the
  // summary counts two of three.
  test('goes on past a failure and past Escape, and names the agent that was left behind', async () => {
    const second = Promise.withResolvers<IntegrationApplyResult>();
    const success = resultOf(previewOf('cursor', 'update'));
    const { page, button, dialog, alerts, callsOf, discarded } = await openConnections(OUTDATED_AGENTS, {
      applyIntegration: (planId) => (planId === 'update-codex' ? second.promise : success),
    });
    await button('Update all (3)').click();
    await button('Update 3 agents').click();
    await dialog.getByText('Updating Codex…').waitFor();
    await page.keyboard.press('Escape');
    // Everything but `ok` is taken from a success, so that flag alone makes this a failure.
    second.resolve({ ...success, ok: false });
    await dialog.getByText('Updated 2 of 3.').waitFor();
    expect(await alerts()).toEqual(['Couldn’t update Codex. Use Update on that agent to see why.']);
    // Three applications and no discards: each plan was spent, the failed one included.
    expect([callsOf('applyIntegration').length, discarded()]).toEqual([3, []]);
    // One load is from opening the screen, the other follows the whole run; there is none per
    // agent.
    await expect.poll(() => callsOf('getIntegrations')).toHaveLength(2);
  });
});
