import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { type Asked, type Click, findMenuItem, type ShownTray, TEST_FILES, TEST_MODE_VARIABLE } from '../test-mode.ts';

const WAIT_MS = 60_000;

/**
 * The test's hands on an app that runs in test mode: its real windows, and what it asked of the desktop.
 * To close a window as the user does, call `page.close({ runBeforeUnload: true })`. Never reload a page.
 *
 * @example
 * const desktop = new DesktopDriver(temporaryFolder());
 * spawn(process.execPath, ['app/main.ts'], { env: { ...process.env, ...desktop.env } });
 * const page = await desktop.page('manager.html');
 */
export class DesktopDriver {
  /** Add this to the environment of the app. */
  readonly env: Record<string, string>;
  readonly #folder: string;
  #connection: Promise<Browser | undefined> = Promise.resolve(undefined);
  #queued = 0;

  /** @param folder an empty folder, which may serve several runs of the app */
  constructor(folder: string) {
    this.#folder = folder;
    this.env = { [TEST_MODE_VARIABLE]: folder };
    for (const queue of [TEST_FILES.picks, TEST_FILES.clicks]) mkdirSync(join(folder, queue));
    for (const file of [TEST_FILES.asked, TEST_FILES.profile]) writeFileSync(join(folder, file), '');
  }

  /** Waits for a window with this page file, in whichever browser the app runs now. */
  page(file: string): Promise<Page> {
    return until(`a window with ${file}`, async () => (await this.pages()).find((page) => fileOf(page) === file));
  }

  /** The pages of the windows that are open now, shown or not. */
  async pages(): Promise<Page[]> {
    this.#connection = this.#connection.then((browser) => (browser?.isConnected() ? browser : this.#connect()));
    const pages = (await this.#connection)?.contexts().flatMap((context) => context.pages()) ?? [];
    return pages.filter((page) => page.url().startsWith('https:'));
  }

  /** The page files of the windows that are open now, sorted. */
  async openFiles(): Promise<string[]> {
    return (await this.pages()).map(fileOf).toSorted();
  }

  /** Waits for a message box, presses one of its buttons and resolves to the box's text. */
  async answer(button: string): Promise<string> {
    const box = await this.page('message-box.html');
    const choice = box.getByRole('button', { name: button, exact: true });
    await choice.waitFor();
    const text = await box.getByRole('alertdialog').innerText();
    // The keyboard need not wait until a click counts. The box may be gone before the key is confirmed.
    await Promise.all([box.waitForEvent('close'), choice.press('Enter').catch(() => {})]);
    return text;
  }

  /** Queues what the next file or folder picker answers; null cancels, and so does an empty queue. */
  queuePick(path: string | null): void {
    this.#enqueue(TEST_FILES.picks, path);
  }

  /** What the opener, the pickers, the notices and the tray were asked for so far, in order. */
  asked(): Asked[] {
    const lines = readFileSync(join(this.#folder, TEST_FILES.asked), 'utf8').split('\n');
    return lines.slice(0, -1).map((line) => JSON.parse(line));
  }

  /** The tray as it is now, if there is one. */
  tray(): ShownTray | undefined {
    return this.asked().findLast((asked) => asked.kind === 'tray')?.tray ?? undefined;
  }

  /** Waits for the tray and clicks its icon, or the menu item with this label. */
  async clickTray(label?: string): Promise<void> {
    await until(`the tray${label ? ` to offer "${label}"` : ''}`, () => {
      const tray = this.tray();
      return tray && (label === undefined || findMenuItem(tray.menu, label));
    });
    await this.#click(label === undefined ? { on: 'tray' } : { on: 'menu', label });
  }

  /** Waits for a notice with this title and clicks it. */
  async clickNotice(title: string): Promise<void> {
    await until(`the notice "${title}"`, () => this.asked().some((it) => it.kind === 'notice' && it.title === title));
    await this.#click({ on: 'notice', title });
  }

  /** The profile folder of the browser that the app started last. */
  browserProfile(): string {
    return readFileSync(join(this.#folder, TEST_FILES.profile), 'utf8');
  }

  async #click(click: Click): Promise<void> {
    this.#enqueue(TEST_FILES.clicks, click);
    await until('the app to take a click', () => readdirSync(join(this.#folder, TEST_FILES.clicks)).length === 0);
  }

  #enqueue(queue: string, entry: unknown): void {
    const name = `${String(++this.#queued).padStart(6, '0')}.json`;
    writeFileSync(join(this.#folder, name), JSON.stringify(entry));
    renameSync(join(this.#folder, name), join(this.#folder, queue, name));
  }

  /** Undefined while the app has no browser. The connection ends with the browser. */
  async #connect(): Promise<Browser | undefined> {
    try {
      const [port, path] = readFileSync(join(this.browserProfile(), 'DevToolsActivePort'), 'utf8').split('\n');
      const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`, { timeout: WAIT_MS });
      // Without a listener Playwright would answer the close question, which is the app's to answer.
      for (const context of browser.contexts()) context.on('dialog', () => {}).setDefaultTimeout(WAIT_MS);
      return browser;
    } catch {
      return undefined;
    }
  }
}

function fileOf(page: Page): string {
  return new URL(page.url()).pathname.slice(1);
}

async function until<T>(what: string, find: () => T | undefined | false | Promise<T | undefined>): Promise<T> {
  for (const end = performance.now() + WAIT_MS; performance.now() < end; await sleep(20)) {
    const found = await find();
    if (found) return found;
  }
  throw new Error(`Waited in vain for ${what}.`);
}
