import { basename } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { beforeAll, expect, onTestFinished } from 'vitest';
import { builtPages } from './built-pages.ts';
import { KeptContext } from './kept-context.ts';
import {
  launchBrowser,
  type PageAnswers,
  type PageName,
  type PageOptions,
  type ShownPage,
  showPage,
} from './show-page.ts';

/** One browser serves all test files that this process runs, and ends with it. */
const kept = globalThis as { browserOfTests?: Promise<KeptContext> };
let browser: KeptContext;

beforeAll(async () => {
  kept.browserOfTests ??= launchBrowser().then((launched) => new KeptContext(launched));
  browser = await kept.browserOfTests;
});

/**
 * Opens a window's page for the running test, which fails if the page throws or breaks the content security policy.
 * A request that the test does not answer fails in the page.
 *
 * @example
 * const { page, callsOf, picture } = await openPage('remember', { save: () => ({ ok: true }) });
 * await page.getByRole('textbox').fill('Deploy on Fridays');
 * await picture('/tmp/remember.png', { scheme: 'dark' });
 */
export async function openPage<Name extends PageName>(
  name: Name,
  answers: PageAnswers<Name> = {},
  options: PageOptions = {},
): Promise<ShownPage<Name>> {
  const file = options.file ?? `${name}.html`;
  const folder = await builtPages(file);
  const shown = await showPage({ browser, folder }, name, answers, { ...options, file: basename(file) });
  onTestFinished(async () => {
    const problems = [...shown.problems];
    if (!shown.page.isClosed()) await shown.disconnect();
    await browser.clear();
    expect(problems).toEqual([]);
  });
  return shown;
}

/** Waits until the keyboard focus is on the element. */
export async function expectFocusOn(element: Locator): Promise<void> {
  await expect.poll(() => element.evaluate((node) => node === document.activeElement)).toBe(true);
}

/** The names of the buttons in sight, in order; an inactive one stands in brackets. */
export function buttonsOf(within: Page | Locator): Promise<string[]> {
  return within.getByRole('button').evaluateAll((buttons) =>
    buttons.map((button) => {
      const name = button.ariaLabel ?? button.textContent;
      return button.matches(':disabled, [aria-disabled="true"]') ? `(${name})` : name;
    }),
  );
}

/** The entries of all lists as a screen reader is told of them from now on; an inactive one stands in brackets. */
export async function listenToEntries(page: Page): Promise<() => Promise<string[]>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Accessibility.enable');
  const entries = async () => {
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    return nodes
      .filter(({ role }) => role?.value === 'option')
      .map((node) => {
        const isInactive = node.properties?.some(({ name }) => name === 'disabled');
        return isInactive ? `(${node.name?.value})` : node.name?.value;
      });
  };
  // Only what has been told once is followed.
  await entries();
  return entries;
}
