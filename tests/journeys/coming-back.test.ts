import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { browserAddress } from '@tarrowind/shared/network/address-map.ts';
import { runClaudeCodeHook } from '@tarrowind/stand-ins/agents/testing/run-hook.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Browser, Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import { goTo, linkFolder, press } from '../../app/testing/user-steps.ts';
import { launchBrowser } from '../../app/windows/testing/show-page.ts';
import { ensureDemoCheckouts } from '../../scripts/trial/demo-checkouts.ts';
import { JOURNEY_MS, launch, strayFailures, trayLines } from './testing/journey.ts';

const SHOP_RULE = 'Money is whole cents';

test('a newcomer signs in, links a folder, gets its context, and finds it all again later', {
  timeout: JOURNEY_MS,
}, async () => {
  await startStandIn();
  const [app, browser, [checkout = '']] = await Promise.all([launch(), usersBrowser(), ensureDemoCheckouts(homedir())]);

  // Setup replaces the sign-in window.
  await signIn(app, browser);
  const setup = await onlyWindow(app, 'setup.html');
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
  expect(await app.exited).toBe(0);
  const restarted = await launch();
  const reopened = await onlyWindow(restarted, 'manager.html');
  await listedProject(reopened).waitFor();
  expect(await contextIn(checkout)).toContain(SHOP_RULE);

  // A second start ends, and brings the window that is there back to Home.
  await goTo(reopened, 'Settings');
  await listedProject(reopened).waitFor({ state: 'hidden' });
  expect(await (await launch()).exited).toBe(0);
  await listedProject(reopened).waitFor();
  expect(await restarted.desktop.openFiles()).toEqual(['manager.html']);
  expect(await restarted.status()).toMatchObject({ pid: restarted.process.pid });
  expect([app.output, restarted.output, strayFailures(restarted)]).toEqual(['', '', []]);
});

async function usersBrowser(): Promise<Browser> {
  const browser = await launchBrowser();
  onTestFinished(() => browser.close());
  return browser;
}

/** Follows the address that the app opens, and confirms there the code that the app shows. */
async function signIn({ desktop }: LaunchedApp, browser: Browser): Promise<void> {
  const window = await desktop.page('onboarding.html');
  await press(window, 'Sign in with your browser');
  const code = await window.getByRole('code').first().innerText();
  const opened = () => desktop.asked().flatMap((asked) => (asked.kind === 'openAddress' ? [asked.target] : []));
  await expect.poll(() => opened().at(-1)).toContain(code);

  const tab = await browser.newPage();
  await tab.goto(browserAddress(opened().at(-1)!));
  await tab.getByText(code).waitFor();
  await press(tab, 'Confirm');
  await tab.getByRole('heading', { name: 'You’re signed in' }).waitFor();
}

async function onlyWindow({ desktop }: LaunchedApp, file: string): Promise<Page> {
  const page = await desktop.page(file);
  await expect.poll(() => desktop.openFiles()).toEqual([file]);
  return page;
}

function listedProject(manager: Page) {
  return manager.getByRole('region', { name: 'Linked projects' }).getByText('Harbor Shop');
}

function savedSteps(): string[] {
  const folder = join(homedir(), '.config', 'Vextal Tarrowind', 'setup-progress');
  const files = readdirSync(folder).filter((file) => file.endsWith('.json'));
  return files.map((file) => JSON.parse(readFileSync(join(folder, file), 'utf8')).step);
}

async function contextIn(cwd: string): Promise<string> {
  return (await runClaudeCodeHook({ prompt: 'How do we handle refunds?', cwd })).phases.join('\n');
}
