import { homedir } from 'node:os';
import { checkoutAtHome } from '@tarrowind/core/context/workspaces/testing/folders.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../../testing/built-app.ts';
import { launchApp } from '../../testing/launch-app.ts';
import { builtPages } from '../testing/built-pages.ts';

test('in the real app, setup leads past the agents to a checkout linked to a new project, and on to the manager', async () => {
  await (await startStandIn()).signIn();
  const folder = checkoutAtHome('portal', 'git.example/harbor/portal');
  const pages = await builtPages('onboarding.html', 'setup.html', 'manager.html');
  const app = launchApp({
    home: homedir(),
    installation: { pages, runtimeBundle: temporaryFolder() },
    alteredMain: await builtAlteredMain(),
  });
  // Registered right after the launch, so the app is stopped even when a later step fails.
  onTestFinished(() => app.stop());
  const signIn = await app.desktop.page('onboarding.html');
  await signIn.getByRole('button', { name: 'Continue setup' }).click({ noWaitAfter: true });

  const page = await app.desktop.page('setup.html');
  // `noWaitAfter` keeps a click from waiting on a navigation it sets off; some of these clicks
  // replace the window they were made in.
  const click = (name: string) => page.getByRole('button', { name }).click({ noWaitAfter: true });
  await click('Set up remaining later');
  await click('Create a named project');
  await page.getByRole('combobox', { name: 'Account' }).selectOption({ index: 1 });
  await page.getByLabel('New project name').fill('Customer portal');
  // The pick has to be queued before the button is pressed, as the folder dialog is answered from
  // this queue.
  app.desktop.queuePick(folder);
  await click('Choose folder…');
  await click('Review link →');
  await click('Create and link');
  await page.getByRole('region', { name: 'Project context' }).getByText(folder).waitFor();
  await click('Open Tarrowind');

  // Polled, because the windows change some time after the click. The exact list also proves that
  // setup has closed.
  await expect.poll(() => app.desktop.openFiles()).toEqual(['manager.html']);
  // The service assigns the project's id, so only its type can be foreseen, while the root must be
  // the chosen folder.
  expect((await app.status())?.workspaces).toMatchObject([{ root: folder, project_id: expect.any(String) }]);
});
