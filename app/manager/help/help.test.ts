/*
 * Opens the manager window with made-up answers for the bridge, presses the four buttons in turn
 * and checks the requests sent and the alert shown.
 */
import { expect, test } from 'vitest';
import { openWindow } from '../testing/open-window.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';

test('each button sends its own request, and a failure stands until the next one', async () => {
  const done = () => ({ ok: true as const });
  // Only the mail request fails, so the alert has a single source and the later successes must
  // remove it.
  const { page, show, button, alerts, calls } = await openWindow({
    emailSupport: offline,
    openSetup: done,
    openHelp: done,
    openLogs: done,
  });
  await show('help');
  await button('Email support@vextal.example').click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  for (const name of ['Run setup again', 'Open setup guide', 'Open logs']) await button(name).click();

  // Looks at the last four calls alone, since opening the window may send requests too.
  const lastAsked = () => calls.slice(-4).map((call) => call.member);
  await expect.poll(lastAsked).toEqual(['emailSupport', 'openSetup', 'openHelp', 'openLogs']);
  expect(await page.getByRole('alert').count()).toBe(0);
});
