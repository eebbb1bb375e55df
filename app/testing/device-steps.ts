/** What a user does in the devices panel, for the journeys and the benchmark. It needs no test runner. */
import type { Page } from 'playwright-core';
import { goTo, press } from './user-steps.ts';

/** Gives the fingerprint that the window then shows. */
export async function pair(page: Page, name: string): Promise<string> {
  await goTo(page, 'Settings');
  await press(page, 'Manage devices');
  await page.getByLabel('Device name').fill(name);
  await press(page, 'Begin pairing');
  await page.getByLabel('Type the confirmation code').fill(await page.locator('.pairing-code').innerText());
  await press(page, 'Confirm pairing');
  await page.getByText('This computer is paired.', { exact: true }).waitFor();
  return page.locator('.fingerprint').innerText();
}

export async function approve(page: Page, fingerprint: string): Promise<void> {
  await press(page, 'Refresh devices');
  await press(page, 'Review device');
  await page.getByLabel('Fingerprint from the other device').fill(fingerprint);
  await press(page, 'Approve device');
}

/** What the service offers as a workflow role. */
export const shopBuilder = {
  id: 'shop_builder',
  revision: 1,
  name: 'Shop builder',
  instructions: 'Do as the task says.',
  skills: [],
  skill_bindings: [],
  checks: [],
  evidence: '',
  capabilities: ['reasoning' as const, 'agent_chat' as const],
  cadence: { debounce_seconds: 0, followup_seconds: 0, max_attempts: 1 },
};

/** Fills in who works as the shop builder for the phone. */
export async function fillInRole(page: Page, agent: string): Promise<void> {
  await choose(page, 'Agent', agent);
  await choose(page, 'Workflow role', 'Shop builder · revision 1');
  await choose(page, 'Trusted controller', 'Phone');
}

export async function approveRole(page: Page): Promise<void> {
  await press(page, 'Approve workflow access');
  await page.getByText('Workflow access approved for this exact agent, role, folder and controller.').waitFor();
}

export async function choose(page: Page, name: string, label: string): Promise<void> {
  await page.getByRole('combobox', { name }).selectOption({ label });
}
