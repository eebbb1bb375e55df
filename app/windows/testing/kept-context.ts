import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright-core';

/** Playwright's own test runner uses this too, which its types leave out. */
interface ReusingBrowser extends Browser {
  /** Gives the same context each time, emptied and without its clock. */
  _newContextForReuse(options: BrowserContextOptions): Promise<BrowserContext>;
}

/**
 * Opens the first page of each test in the same browser context, which is emptied in between. A context of its own
 * would start a process, and that takes longer than most tests of a page.
 */
export class KeptContext {
  readonly #browser: ReusingBrowser;
  #first: Page | undefined;
  #others: Page[] = [];

  constructor(browser: Browser) {
    this.#browser = browser as ReusingBrowser;
  }

  async newPage(options: BrowserContextOptions): Promise<Page> {
    if (this.#first) {
      const other = await this.#browser.newPage(options);
      this.#others.push(other);
      return other;
    }
    const context = await this.#browser._newContextForReuse(options);
    this.#first = context.pages()[0] ?? (await context.newPage());
    return this.#first;
  }

  /** Ends all pages of the test. */
  async clear(): Promise<void> {
    const [first, others] = [this.#first, this.#others];
    this.#first = undefined;
    this.#others = [];
    for (const page of others) await page.context().close();
    if (!first || first.isClosed()) return;
    first.removeAllListeners();
    await first.unrouteAll({ behavior: 'ignoreErrors' });
    // Else what the test has left would run on until the next one.
    await first.goto('about:blank');
  }
}
