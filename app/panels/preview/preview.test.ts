/*
 * Drives the preview card and the settings switch in a real page against a host whose answers each
 * test sets. The tests cover enabling with failures and retries, taking a choice back, and a
 * setting that cannot be read.
 */
import { expect, test } from 'vitest';
import { offline } from '../../manager/testing/usual-answers.ts';
import { buttonsOf } from '../../windows/testing/open-page.ts';
import { agentHost, openPanels } from '../testing/open-panels.ts';

const RESTART = 'Restart Tarrowind to apply this choice. Tasks running in Tarrowind will stop.';

function hostStartedWith(active: boolean) {
  // `active` is fixed from the start, as the running app does not change, and only `enabled`
  // follows the choice. Started with false, choosing true gives a state that requires a restart;
  // choosing false again does not.
  const stateOf = (enabled: boolean) => ({ enabled, active, restartRequired: enabled !== active });
  return {
    ...agentHost(),
    available: () => ({ available: active }),
    preview: () => stateOf(active),
    setPreview: stateOf,
  };
}

test('the card enables the preview, then restarts; a failure of either can be tried again', async () => {
  const { host, show, button, statuses, alerts, callsOf } = await openPanels({
    ...hostStartedWith(false),
    setPreview: offline,
  });
  await show('nativeAgents');
  await button('Enable preview').click();
  await expect.poll(alerts).toEqual(['Couldn’t save this choice. Try again.']);

  // Replaced while the page is open, so that the same button succeeds at the second attempt.
  host.setPreview = hostStartedWith(false).setPreview;
  await button('Enable preview').click();
  await expect.poll(statuses).toEqual([RESTART, expect.stringMatching(/^Enable Vextal Agent preview above/)]);
  // Enabling only saves the choice; the restart needs a click of its own.
  expect(callsOf('nativeAgent.restartPreview')).toEqual([]);

  await button('Restart Tarrowind').click();
  await expect.poll(alerts).toEqual(['Couldn’t restart Tarrowind. Quit and reopen it to apply your choice.']);
  host.restartPreview = () => ({ restarting: true });
  await button('Restart Tarrowind').click();
  // The failed attempt counts as well, hence two.
  await expect.poll(() => callsOf('nativeAgent.restartPreview')).toHaveLength(2);
  // After a successful request `restartForPreview` returns without clearing `previewBusy`, so the
  // button stays disabled while the app goes down.
  expect(await button('Restart Tarrowind').isDisabled()).toBe(true);
});

test('switching it off brings the card back until the choice is taken back', async () => {
  const { page, show, button, statuses } = await openPanels(hostStartedWith(true));
  // The number of restart buttons expected after each click. The first click switches off a
  // running preview, so a restart is offered on both screens; the second restores the running
  // choice and the offer goes.
  for (const restartOffered of [1, 0]) {
    await show('settings');
    await page.getByRole('switch', { name: 'Enable preview' }).click();
    await expect.poll(statuses).toContainEqual(restartOffered ? RESTART : expect.stringMatching(/^Enabled on this/));
    expect(await button('Restart Tarrowind').count()).toBe(restartOffered);
    await show('nativeAgents');
    await page.getByRole('heading', { name: 'Your agents' }).waitFor();
    expect(await button('Restart Tarrowind').count()).toBe(restartOffered);
  }
});

test('a choice that could not be read cannot be changed', async () => {
  const { page, view, show, alerts } = await openPanels({ ...hostStartedWith(false), preview: offline });
  await show('nativeAgents');
  await expect.poll(alerts).toEqual(['Couldn’t read the preview setting. Quit and reopen Tarrowind to try again.']);
  // The failed read leaves `preview` null, so the card still stands but its button has no state to
  // change.
  expect((await buttonsOf(view))[0]).toBe('(Enable preview)');
  await show('settings');
  expect(await page.getByRole('switch', { name: 'Enable preview' }).isDisabled()).toBe(true);
});
