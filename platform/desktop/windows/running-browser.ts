import { within } from '@tarrowind/shared/async/within.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { AppWindow, type WindowPlan } from './app-window.ts';
import { type BrowserMode, BrowserProcess } from './browser-process.ts';
import { pageAddress } from './page-files.ts';
import type { ProtocolSession } from './protocol-pipe.ts';

/** A disk that is busy after the login may need minutes to read the browser. One that may not be driven ends by itself. */
const START_TIMEOUT_MS = 3 * 60_000;
const WINDOW_TIMEOUT_MS = 30_000;

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string; url: string; attached: boolean };
}

interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string };
}

/** A started browser under our control: it has the windows we asked for and no others, and gets our files only. */
export class RunningBrowser {
  readonly session: ProtocolSession;
  readonly process: BrowserProcess;
  readonly #headless: boolean;
  readonly #onMissed: () => void;
  readonly #windows = new Map<string, AppWindow>();
  readonly #sessions = new Map<string, ProtocolSession>();
  #expected: { plan: WindowPlan; resolve(window: AppWindow): void; reject(error: Error): void } | undefined;

  static async start(mode: BrowserMode, onMissed: () => void): Promise<RunningBrowser> {
    const browser = new RunningBrowser(await BrowserProcess.start(mode), mode.headless, onMissed);
    try {
      await within(START_TIMEOUT_MS, browser.#takeControl());
      return browser;
    } catch (cause) {
      await browser.process.end();
      throw browser.#failure(cause);
    }
  }

  private constructor(process: BrowserProcess, headless: boolean, onMissed: () => void) {
    this.process = process;
    this.session = process.pipe.browser;
    this.#headless = headless;
    this.#onMissed = onMissed;
    this.session.on<Attached>('Target.attachedToTarget', (event) => this.#attached(event));
    this.session.on<Attached>('Target.targetCreated', ({ targetInfo }) => void this.#checkPolicy(targetInfo.targetId));
    this.session.on<{ targetId: string }>('Target.detachedFromTarget', (event) => this.#detached(event.targetId));
    this.session.on<PausedRequest>('Fetch.requestPaused', (request) => void this.#serve(request));
    this.session.on<{ targetId: string; status: string; errorCode: number }>('Target.targetCrashed', (crash) => {
      this.#windows.get(crash.targetId)?.losePage(crash.status, crash.errorCode);
      this.#stopHearing(crash.targetId);
    });
  }

  /** The open windows, the oldest first. */
  get windows(): AppWindow[] {
    return [...this.#windows.values()];
  }

  /** One at a time: the browser does not say which request a new window answers. */
  async open(plan: WindowPlan): Promise<AppWindow> {
    const address = pageAddress(plan.site, plan.page);
    const { promise, resolve, reject } = Promise.withResolvers<AppWindow>();
    this.#expected = { plan, resolve, reject };
    const failed = new AbortController();
    // A page without a frame has no process before its first document, and ours waits until the bridge stands.
    const request = this.#headless
      ? this.session.send('Target.createTarget', { url: 'about:blank', newWindow: true })
      : this.process.requestAppWindow(address, failed.signal);
    request.catch(reject);
    let window: AppWindow | undefined;
    try {
      window = await within(WINDOW_TIMEOUT_MS, promise);
      await within(WINDOW_TIMEOUT_MS, window.prepared);
      if (this.#headless) this.#sessions.get(window.id)?.post('Page.navigate', { url: address });
      return window;
    } catch (error) {
      failed.abort();
      window?.destroy();
      throw error;
    } finally {
      this.#expected = undefined;
    }
  }

  /** The browser has ended under its windows. */
  loseWindows(code: number): void {
    this.#expected?.reject(new Error('The browser ended before the window was open.'));
    for (const window of this.windows) {
      window.losePage('browser-exited', code);
      window.destroy();
    }
  }

  async #takeControl(): Promise<void> {
    const filter = [{ type: 'page' }];
    await Promise.all([
      this.session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      this.session.send('Target.setDiscoverTargets', { discover: true, filter }),
      this.session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter,
      }),
    ]);
  }

  /** A new page is attached by itself, unless a company's policy forbids it. The browser says that only when asked. */
  async #checkPolicy(targetId: string): Promise<void> {
    try {
      const { targetInfo } = await this.session.send<Attached>('Target.getTargetInfo', { targetId });
      if (!targetInfo.attached) await this.session.send('Target.attachToTarget', { targetId, flatten: true });
    } catch (cause) {
      // Any other failure only means that the page has gone again.
      if (!errorMessage(cause).endsWith('Not allowed')) return;
      this.#expected?.reject(this.#failure(cause));
    }
  }

  /** Support reads the message in the log, where it has to tell which browser that was, and why. */
  #failure(cause: unknown): Failure {
    const message = `${errorMessage(cause)} (${this.process.lastWords})`;
    return new Failure(desktopFailures.browserFails, message, { cause });
  }

  #attached({ sessionId, targetInfo: { targetId: id, url } }: Attached): void {
    const expected = this.#expected;
    if (!expected || !['', 'about:blank', pageAddress(expected.plan.site, expected.plan.page)].includes(url)) {
      this.session.post('Target.closeTarget', { targetId: id });
      // Without a window, only a click on the browser's icon makes it open one of its own.
      if (this.#windows.size === 0 && url.includes('://newtab')) this.#onMissed();
      return;
    }
    this.#expected = undefined;
    const page = this.process.pipe.openSession(sessionId);
    const window = new AppWindow({ id, browser: this.session, page, headless: this.#headless }, expected.plan);
    this.#sessions.set(id, page);
    this.#windows.set(id, window);
    window.on('closed', () => this.#windows.delete(id));
    expected.resolve(window);
  }

  #detached(id: string): void {
    this.#stopHearing(id);
    this.#windows.get(id)?.destroy();
  }

  #stopHearing(id: string): void {
    const page = this.#sessions.get(id);
    if (page) this.process.pipe.closeSession(page);
    this.#sessions.delete(id);
  }

  /** Only a window's main frame is served. "Aborted" refuses without an error page in place of the current one. */
  async #serve({ requestId, frameId, resourceType, request }: PausedRequest): Promise<void> {
    const file = await this.#windows.get(frameId)?.serve(request.url, resourceType === 'Document');
    if (!file) return this.session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    const body = file.body.toString('base64');
    this.session.post('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders: file.headers, body });
  }
}
