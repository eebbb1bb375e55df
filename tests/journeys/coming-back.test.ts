/*
 * Leads one user through signing in, setup, linking a folder, signing out, coming back, a restart
 * and a second start beside the running app. At the main stops it checks which window is open,
 * what the tray says and whether a Claude Code hook run in the linked folder still brings the
 * project's rule. The stops build on each other, since all launches share one home and the linked
 * folder has to outlast both the sign-out and the restart.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { runClaudeCodeHook } from '@tarrowind/stand-ins/agents/testing/run-hook.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { goTo, linkFolder, press } from '../../app/testing/user-steps.ts';
import { ensureDemoCheckouts } from '../../scripts/trial/demo-checkouts.ts';
import { launch, strayFailures, trayLines } from './testing/journey.ts';
import { onlyWindow, signIn, usersBrowser } from './testing/sign-in-steps.ts';

const SHOP_RULE = 'Money is whole cents';

test('who signs out ends the context too, and finds it all again after signing in and after a restart', async () => {
  await (await startStandIn()).signIn();
  const [app, browser, [checkout = '']] = await Promise.all([launch(), usersBrowser(), ensureDemoCheckouts(homedir())]);

  // Setup replaces the sign-in window.
  await press(await app.desktop.page('onboarding.html'), 'Continue setup');
  const setup = await onlyWindow(app, 'setup.html');
  // The saved step moves along with the user: agents here, complete once the manager opens.
  expect(savedSteps()).toEqual(['agents']);
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');

  // The agents are put off and a folder is linked.
  await press(setup, 'Set up remaining later');
  await linkFolder(app.desktop, 'Harbor Shop', checkout);
  await press(setup, 'Open Tarrowind');
  const manager = await onlyWindow(app, 'manager.html');
  await listedProject(manager).waitFor();
  expect(savedSteps()).toEqual(['complete']);
  await expect.poll(() => trayLines(app)).toContain('Projects: 1 project linked…');
  expect(await contextIn(checkout)).toContain(SHOP_RULE);

  // Signing out ends the agents' context too.
  await goTo(manager, 'Account');
  await press(manager, 'Sign out');
  // The page has a button of the same name, so the one in the open dialog is picked. This click
  // makes the window give way to the sign-in, so it must not wait for the page afterwards.
  await manager.locator('dialog[open]').getByRole('button', { name: 'Sign out' }).click({ noWaitAfter: true });
  await onlyWindow(app, 'onboarding.html');
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed out');
  expect(await contextIn(checkout)).not.toContain(SHOP_RULE);

  // Whoever has been through setup is not led through it again.
  await signIn(app, browser);
  await listedProject(await onlyWindow(app, 'manager.html')).waitFor();
  expect(await contextIn(checkout)).toContain(SHOP_RULE);

  // A restart opens the manager.
  await app.desktop.clickTray('Quit Vextal Tarrowind');
  // The app has to be gone before the next launch, which would otherwise count as a second start
  // and end by itself, as happens further down.
  expect(await app.exited).toBe(0);
  const restarted = await launch();
  const reopened = await onlyWindow(restarted, 'manager.html');
  await listedProject(reopened).waitFor();
  expect(await contextIn(checkout)).toContain(SHOP_RULE);

  // A second start ends, and brings the window that is there back to Home.
  await goTo(reopened, 'Settings');
  // The list must have vanished first. Otherwise the wait after the second start would succeed at
  // once, without the window having gone back to Home.
  await listedProject(reopened).waitFor({ state: 'hidden' });
  expect(await (await launch()).exited).toBe(0);
  await listedProject(reopened).waitFor();
  expect(await restarted.desktop.openFiles()).toEqual(['manager.html']);
  // The first process still answers, so the second start has not taken its place.
  expect(await restarted.status()).toMatchObject({ pid: restarted.process.pid });
  expect([app.output, restarted.output, strayFailures(restarted)]).toEqual(['', '', []]);
});

function listedProject(manager: Page) {
  return manager.getByRole('region', { name: 'Linked projects' }).getByText('Harbor Shop');
}

/**
 * Gives one step for each progress file, so comparing with a single step also proves that there is
 * just one file. It throws if the folder does not exist yet.
 */
function savedSteps(): string[] {
  const folder = join(homedir(), '.config', 'Vextal Tarrowind', 'setup-progress');
  const files = readdirSync(folder).filter((file) => file.endsWith('.json'));
  return files.map((file) => JSON.parse(readFileSync(join(folder, file), 'utf8')).step);
}

async function contextIn(cwd: string): Promise<string> {
  // All phases are joined, so the rule is found whichever of them brings it.
  return (await runClaudeCodeHook({ prompt: 'How do we handle refunds?', cwd })).phases.join('\n');
}
