import { homedir } from 'node:os';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { leadToModels, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../testing/built-app.ts';
import { launchApp } from '../testing/launch-app.ts';
import { press } from '../testing/user-steps.ts';
import { builtPages } from '../windows/testing/built-pages.ts';

/**
 * Stopping is registered right after the launch, so the app is closed even when opening the page
 * fails. The first app is also stopped by the test itself.
 */
async function openManager() {
  const app = launchApp({
    home: homedir(),
    args: ['--tarrowind-autostart'],
    installation: { pages: await builtPages('manager.html'), runtimeBundle: temporaryFolder() },
    alteredMain: await builtAlteredMain(),
  });
  onTestFinished(() => app.stop());
  await app.desktop.clickTray();
  return { app, page: await app.desktop.page('manager.html') };
}

test('in the real app the preview is enabled, a project linked, and a local model found and saved', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  // One model named "greets" is on offer. That is why the page later says "1 models available" and
  // lists that name.
  await leadToModels({ lmstudio: await startModels({ kind: 'lmstudio', plays: { greets: () => ({ text: 'Hi.' }) } }) });

  const before = await openManager();
  await press(before.page, 'Agents');
  await press(before.page, 'Enable preview');
  await before.page.getByRole('button', { name: 'Restart Tarrowind' }).waitFor();
  // Stands in for the restart button: the test waits until the button is offered, then ends this
  // app and launches another.
  await before.app.stop();

  const { app, page } = await openManager();
  await press(page, 'Agents');
  await page.getByText('Create or link a project folder to set up Vextal Agent.').waitFor();
  // The folder must be queued before the button is pressed, so that the picker has its answer
  // ready when it opens.
  app.desktop.queuePick(temporaryFolder());
  await press(page, 'Create or link project');
  const project = standIn.demo.projects[0].name;
  await page.getByRole('radio', { name: project }).check();
  await page.getByRole('dialog').getByRole('button', { name: /^Link/ }).click();
  await page.getByText(`Project: ${project} · Project account:`).waitFor();

  await press(page, 'Settings');
  await press(page, 'Manage models');
  await page.getByRole('button', { name: /^Find models on this/ }).click();
  await press(page, 'Review connection');
  // The approval is asked for in a dialog of the shell, outside the page. Its text must contain
  // the address that is being approved.
  expect(await app.desktop.answer('Connect model')).toContain('http://127.0.0.1:1234/v1');
  await press(page, 'Check connection');
  await page.getByText('Connected. 1 models available.').waitFor();
  // `all()` doesn't wait for elements, so the price fields have to be there already; the wait for
  // the connected text above comes first for that reason.
  for (const price of await page.getByLabel(/put price/).all()) await price.fill('0');
  await press(page, 'Save model');
  await page.getByRole('list', { name: 'Saved models' }).getByText('LM Studio on this device · greets').waitFor();
  expect(await page.getByRole('alert').count()).toBe(0);

  await press(page, 'Add a model');
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Box');
  // This host is neither localhost nor a numeric address, so the review ends in an explanation
  // even with the HTTP choice ticked.
  await page.getByLabel('Server address').fill('http://box.local');
  await page.getByLabel(/^Allow HTTP/).check();
  await press(page, 'Review connection');
  await page.getByText(/^HTTP works only with localhost/).waitFor();
  // Checks at the end that no window but the manager has been left open.
  expect(await app.desktop.openFiles()).toEqual(['manager.html']);
});
