/** Bare pages in place of the real ones, for tests of the shell, and the means to act as them. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import type { Page } from 'playwright-core';
import { WINDOW_KINDS, type WindowKind } from '../shell/surfaces/surface.ts';

const SCRIPT = `
  globalThis.navigations = [];
  globalThis.saveDraft = () => ({ saved: true });
  const bridge = globalThis.tarrowind;
  bridge?.onNavigate?.((view) => navigations.push(view));
  bridge?.nativeAgent?.onFlushLocalView(() => saveDraft());
  if (!('silent' in document.body.dataset)) bridge?.ready();`;

/** A folder of pages. Each says that it is ready, but for the silent ones, where that is left to the test. */
export function fixturePages(silent: readonly WindowKind[] = []): string {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'page.js'), SCRIPT);
  for (const [kind, { page }] of Object.entries(WINDOW_KINDS)) {
    const mark = silent.includes(kind as WindowKind) ? ' data-silent' : '';
    writeFileSync(join(folder, page), `<!doctype html><body${mark}><script src="page.js"></script>`);
  }
  return folder;
}

/** Calls a member of the page's bridge, such as "feryl.view". A refusal is answered as `{ refused: sentence }`. */
export async function ask(page: Page, member: string, ...args: unknown[]): Promise<unknown> {
  await page.waitForLoadState();
  return page.evaluate(
    ([member, args]) => {
      const bridge = Reflect.get(globalThis, 'tarrowind') ?? Reflect.get(globalThis, 'rememberCapture');
      const call = member.split('.').reduce((group, name) => group[name], bridge);
      return call(...args).catch((error: Error) => ({ refused: error.message }));
    },
    [member, args] as const,
  );
}

/** For a request that closes the window which sent it, so that no answer is waited for. */
export async function askAndLeave(page: Page, member: string): Promise<void> {
  await Promise.all([page.waitForEvent('close'), ask(page, member).catch(() => {})]);
}

/** The views that the shell has told a manager page to show. Where it begins it knows by itself. */
export function navigations(page: Page): Promise<string[] | undefined> {
  return page.evaluate('globalThis.navigations');
}

export async function failToSaveDrafts(page: Page): Promise<void> {
  await page.evaluate('void (saveDraft = () => Promise.reject(new Error("The disk is full.")))');
}
