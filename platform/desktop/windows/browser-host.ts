import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { WindowOptions } from '../desktop-platform.ts';
import type { AppWindow } from './app-window.ts';
import type { PageSite } from './page-files.ts';
import { RunningBrowser } from './running-browser.ts';
import { centred, KnownScreens } from './screens.ts';

/** An empty browser costs over 300 MB and saves a third of a second: it is kept only for a window that follows soon. */
const IDLE_MS = 10_000;
const LOOK_INTERVAL_MS = 500;

interface HostOptions {
  headless: boolean;
  /** For tests alone: opens a debugging port, and hears the profile in which each new browser names it. */
  onDebuggable?: ((profile: string) => void) | undefined;
}

/** Has a browser while there are windows. Without one it has no process and no timer. */
export class BrowserHost {
  readonly screens = new KnownScreens((work) => this.#withBrowser((browser) => work(browser.session)));
  /** Called when the user wants a window and there is none. */
  onMissed = () => {};
  readonly #options: HostOptions;
  readonly #queue = new SerialQueue();
  #browser: RunningBrowser | undefined;
  #ending: Promise<unknown> = Promise.resolve();
  #idleTimer: NodeJS.Timeout | undefined;
  #lookTimer: NodeJS.Timeout | undefined;
  #disposed = false;

  constructor(options: HostOptions) {
    this.#options = options;
  }

  get windows(): AppWindow[] {
    return this.#browser?.windows ?? [];
  }

  open(site: PageSite, options: WindowOptions): Promise<AppWindow> {
    return this.#withBrowser(async (browser) => {
      const bounds = 'x' in options.bounds ? options.bounds : centred(options.bounds, this.screens.primary().workArea);
      const window = await browser.open({ ...options, site, bounds });
      return window.on('closed', () => this.#endWhenIdle());
    });
  }

  /** Asks every window to close, and tells whether all did. */
  closeWindows(): boolean {
    for (const window of this.windows) window.close();
    return this.windows.length === 0;
  }

  /** The browser lets only the page that has the focus write to the clipboard, so each is tried. */
  async copyText(text: string): Promise<void> {
    let failure: unknown = new Error('Text can be copied only while a window is open.');
    for (const window of this.windows.toReversed()) {
      try {
        return await window.copyText(text);
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    for (const window of this.windows) window.destroy();
    this.#end();
    await this.#queue.settled();
    await this.#ending;
  }

  #withBrowser<T>(work: (browser: RunningBrowser) => Promise<T>): Promise<T> {
    return this.#queue.run(async () => {
      clearTimeout(this.#idleTimer);
      try {
        if (!this.#browser && !this.#disposed) await this.#start();
        if (this.#disposed) this.#end();
        if (!this.#browser) throw new Error('The windows have been shut down.');
        return await work(this.#browser);
      } finally {
        this.#endWhenIdle();
      }
    });
  }

  async #start(): Promise<void> {
    const { headless, onDebuggable } = this.#options;
    const browser = await RunningBrowser.start({ headless, debuggingPort: onDebuggable !== undefined }, () =>
      this.onMissed(),
    );
    this.#browser = browser;
    this.#lookTimer = setInterval(() => this.#look(browser), LOOK_INTERVAL_MS).unref();
    void browser.process.exited.then((code) => {
      if (this.#browser === browser) this.#end();
      browser.loseWindows(code);
    });
    onDebuggable?.(browser.process.profile);
    await this.screens.readFrom(browser.session);
  }

  #look(browser: RunningBrowser): void {
    if (browser.windows.length > 0) void this.screens.readFrom(browser.session);
    for (const window of browser.windows) void window.look();
  }

  #endWhenIdle(): void {
    clearTimeout(this.#idleTimer);
    if (!this.#browser || this.windows.length > 0) return;
    this.#idleTimer = setTimeout(() => {
      // In turn, so that a window that is being opened keeps its browser.
      void this.#queue.run(() => this.windows.length === 0 && this.#end());
    }, IDLE_MS).unref();
  }

  #end(): void {
    clearTimeout(this.#idleTimer);
    clearInterval(this.#lookTimer);
    this.#ending = Promise.all([this.#ending, this.#browser?.process.end()]).then(() => {});
    this.#browser = undefined;
  }
}
