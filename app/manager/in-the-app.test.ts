import { homedir } from 'node:os';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../testing/built-app.ts';
import { launchApp } from '../testing/launch-app.ts';
import { builtPages } from '../windows/testing/built-pages.ts';

test('in the real app the window changes the mode and the done gate, and lets a quit through unasked', async () => {
  await (await startStandIn()).signIn();
  const app = launchApp({
    home: homedir(),
    args: ['--tarrowind-autostart'],
    installation: { pages: await builtPages('manager.html'), runtimeBundle: temporaryFolder() },
    alteredMain: await builtAlteredMain(),
  });
  // Registered straight after the launch, so the app is stopped even if a later step fails.
  onTestFinished(() => app.stop());
  await app.desktop.clickTray();
  const page = await app.desktop.page('manager.html');
  // Exact matching matters here: "Account" would otherwise also match "Account & help".
  const button = (name: string) => page.getByRole('button', { name, exact: true });

  await page.getByRole('radio', { name: 'Read-only' }).click();
  await page.getByText('Read-only mode is on.').waitFor();
  // Polled, since the tooltip may lag behind the text in the window.
  await expect.poll(() => app.desktop.tray()?.toolTip).toContain('Read-only');
  await page.getByText('No linked projects on this computer yet.').waitFor();

  await button('Settings').click();
  // Finding the switch as unchecked and then as checked proves a change, not just a final state.
  await page.getByRole('switch', { name: 'Enforce workspace-wide', checked: false }).click();
  await page.getByRole('switch', { name: 'Enforce workspace-wide', checked: true }).waitFor();

  await button('Account & help').click();
  await button('Account').click();
  await page.getByText('Signed in and ready').waitFor();
  expect(await page.getByRole('alert').count()).toBe(0);

  await app.desktop.clickTray('Quit Vextal Tarrowind');
  // Exit code 0 without another click shows that no question held up the quit.
  expect(await app.exited).toBe(0);
});
