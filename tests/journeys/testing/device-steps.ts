/** What a user does in the devices panel. */
import type { Page } from 'playwright-core';
import { goTo, press } from '../../../app/testing/user-steps.ts';

/** Gives the fingerprint that the window then shows. */
export async function pair(page: Page, name: string): Promise<string> {
  // Pressing these in order matters: the code exists on the page only once pairing has begun, and
  // `innerText` waits for it before it is typed back.
  await goTo(page, 'Settings');
  await press(page, 'Manage devices');
  await page.getByLabel('Device name').fill(name);
  await press(page, 'Begin pairing');
  await page.getByLabel('Type the confirmation code').fill(await page.locator('.pairing-code').innerText());
  await press(page, 'Confirm pairing');
  await page.getByText('This computer is paired.', { exact: true }).waitFor();
  return page.locator('.fingerprint').innerText();
}

/**
 * `pairPhone` calls this after the phone has been given the fingerprint from `pair`, and passes
 * the phone's own, so each side confirms the other.
 */
export async function approve(page: Page, fingerprint: string): Promise<void> {
  await press(page, 'Refresh devices');
  await press(page, 'Review device');
  await page.getByLabel('Fingerprint from the other device').fill(fingerprint);
  await press(page, 'Approve device');
}
