import { expect } from 'vitest';
import { buttonsOf, expectFocusOn, openPage } from '../../testing/open-page.ts';
import type { PageAnswers } from '../../testing/show-page.ts';
import { fakeShell, type World } from './fake-shell.ts';

/** Opens the setup page over a fake shell, some of whose answers are replaced. */
export async function openSetup(world: World = {}, replaced: PageAnswers<'setup'> = {}) {
  const shell = fakeShell(world);
  const shown = await openPage('setup', { ...shell, ...replaced });
  const { page, callsOf } = shown;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  return {
    ...shown,
    /** The answers that were not replaced, to put one back. */
    shell,
    button,
    click: (name: string) => button(name).click(),
    /** Waits for the view of this heading, which must have taken the focus. */
    sees: (heading: string) => expectFocusOn(page.getByRole('heading', { level: 1, name: heading, exact: true })),
    shows: (text: string) => page.getByText(text).waitFor(),
    idle: () => page.getByText('Progress saved on this device').waitFor(),
    alert: () => page.getByRole('alert').textContent(),
    footer: () => buttonsOf(page.locator('footer')),
    /** Each setup action so far, such as "defer-host codex". */
    sent: () => callsOf('updateSetupProgress').map(([action]) => Object.values(action as object).join(' ')),
    regainFocus: () => page.evaluate(() => void window.dispatchEvent(new Event('focus'))),
    /** Requests arrive in order: after this one's answer the page has all the answers given before it. */
    async caughtUp() {
      await page.evaluate('tarrowind.ready()');
    },
    async asked(member: string, times: number) {
      await expect.poll(() => callsOf(member).length).toBe(times);
    },
  };
}

export function failing(message: string): () => never {
  return () => {
    throw new Error(message);
  };
}
