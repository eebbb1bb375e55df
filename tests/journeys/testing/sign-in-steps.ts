/** What a newcomer does to sign in, in the app's window and in their own browser. */
import { browserAddress } from '@tarrowind/shared/network/address-map.ts';
import type { Browser, Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import type { LaunchedApp } from '../../../app/testing/launch-app.ts';
import { press } from '../../../app/testing/user-steps.ts';
import { launchBrowser } from '../../../app/windows/testing/show-page.ts';

export async function usersBrowser(): Promise<Browser> {
  const browser = await launchBrowser();
  onTestFinished(() => browser.close());
  return browser;
}

/** Follows the address that the app opens, and confirms there the code that the app shows. */
export async function signIn({ desktop }: LaunchedApp, browser: Browser): Promise<void> {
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

export async function onlyWindow({ desktop }: LaunchedApp, file: string): Promise<Page> {
  const page = await desktop.page(file);
  await expect.poll(() => desktop.openFiles()).toEqual([file]);
  return page;
}
