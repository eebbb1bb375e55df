/** What a user does in the real pages, for the journeys, the pictures and the benchmark. It needs no test runner. */
import type { DesktopDriver } from '@tarrowind/platform/desktop/testing/desktop-driver.ts';
import type { Locator, Page } from 'playwright-core';

/** Does not wait for what follows, since many a button closes its window. */
export function press(page: Page, name: string): Promise<void> {
  return page.getByRole('button', { name, exact: true }).click({ noWaitAfter: true });
}

/** Presses a button of the sidebar, or of its menu. */
export async function goTo(
  manager: Page,
  view: 'Home' | 'Connections' | 'Settings' | 'Account' | 'Help & guides',
): Promise<void> {
  if (view === 'Account' || view === 'Help & guides') await press(manager, 'Account & help');
  await press(manager, view);
}

/** An agent's row in setup, or its card on Connections. */
export function agentRow(page: Page, agent: string): Locator {
  return page
    .getByRole('main')
    .getByRole('listitem')
    .filter({ has: page.getByText(agent, { exact: true }) });
}

/** Leads from setup's list of agents through the plan and back to the list. */
export async function installInSetup(setup: Page, agent: string): Promise<void> {
  await agentRow(setup, agent).getByRole('button', { name: 'Connect' }).click();
  await press(setup, 'Install Vextal');
  await setup.getByRole('heading', { name: 'Connect your agents' }).waitFor();
}

/** Leads from setup's choice between an existing and a new project to its review. */
export async function linkFolder(desktop: DesktopDriver, project: string, folder: string): Promise<void> {
  const setup = await desktop.page('setup.html');
  await setup.getByRole('button', { name: 'Choose existing project' }).click();
  await setup.getByRole('combobox', { name: 'Account' }).selectOption({ index: 1 });
  await setup.getByRole('combobox', { name: 'Project' }).selectOption({ label: project });
  desktop.queuePick(folder);
  await setup.getByRole('button', { name: /^(Choose|Change) folder…$/ }).click();
  await press(setup, 'Review link →');
  await press(setup, 'Confirm link');
  await setup.getByRole('region', { name: 'Project context' }).getByText(folder).waitFor();
}

export async function closeWindow(page: Page): Promise<void> {
  await Promise.all([page.waitForEvent('close'), page.close({ runBeforeUnload: true })]);
}
