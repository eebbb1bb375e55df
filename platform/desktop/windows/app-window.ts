import { EventEmitter } from 'node:events';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { goesAhead } from '../cancellable.ts';
import type { DesktopWindow, FrameState, Rectangle, Size, WindowEvents, WindowOptions } from '../desktop-platform.ts';
import { PageBridge } from './page-bridge.ts';
import { type PageFile, type PageSite, pageAddress, readPageFile } from './page-files.ts';
import type { ProtocolSession } from './protocol-pipe.ts';
import { WindowFrame } from './window-frame.ts';

/** What a window is opened with, once its place is known. */
export interface WindowPlan extends WindowOptions {
  site: PageSite;
  bounds: Rectangle;
}

/** A page that the browser has just attached, by its target's id. */
export interface AttachedPage {
  id: string;
  browser: ProtocolSession;
  page: ProtocolSession;
  headless: boolean;
}

interface NavigatedFrame {
  id: string;
  url: string;
  /** What the browser shows a page of its own in place of. */
  unreachableUrl?: string;
}

/** One window of the browser that shows one page of ours for all its life. */
export class AppWindow implements DesktopWindow {
  readonly id: string;
  /** Resolves when the bridge stands. */
  readonly prepared: Promise<void>;
  readonly #browser: ProtocolSession;
  readonly #page: ProtocolSession;
  readonly #plan: WindowPlan;
  readonly #bridge: PageBridge;
  readonly #frame: WindowFrame;
  readonly #events = new EventEmitter();
  readonly #released = Promise.withResolvers<void>();
  readonly #loaded = Promise.withResolvers<void>();
  #documentServed = false;
  #crashed = false;
  #destroyed = false;

  constructor({ id, browser, page, headless }: AttachedPage, plan: WindowPlan) {
    this.id = id;
    this.#browser = browser;
    this.#page = page;
    this.#plan = plan;
    this.#bridge = new PageBridge(page, id, plan);
    this.#frame = new WindowFrame({
      browser,
      page,
      targetId: id,
      headless,
      bounds: plan.bounds,
      minimum: plan.minimum ?? { width: 0, height: 0 },
      onChange: (change) => queueMicrotask(() => this.#destroyed || this.#emit(change)),
    });
    // Nobody waits for the load of a window that is destroyed before `load`.
    this.#loaded.promise.catch(() => {});
    this.#listen();
    void this.#frame.hide();
    this.prepared = this.#bridge.install();
    page.post('Runtime.runIfWaitingForDebugger');
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isAlive(): boolean {
    return !this.#destroyed && !this.#crashed;
  }

  address(): string {
    return this.#bridge.address;
  }

  load(): Promise<void> {
    this.#released.resolve();
    return this.#loaded.promise;
  }

  push(member: string, ...values: unknown[]): void {
    if (this.isAlive()) this.#bridge.push(member, values);
  }

  show(): Promise<void> {
    return this.#frame.show();
  }

  close(): void {
    if (!this.#destroyed && this.#mayClose()) this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#browser.post('Target.closeTarget', { targetId: this.id });
    this.#loaded.reject(new Error('The window was closed before its page had loaded.'));
    this.#emit('closed');
  }

  normalBounds(): Rectangle {
    return this.#frame.normalBounds;
  }

  setBounds(bounds: Rectangle): Promise<void> {
    return this.#frame.setBounds(bounds);
  }

  setMinimum(size: Size): void {
    this.#frame.minimum = size;
  }

  state(): FrameState {
    return this.#frame.state;
  }

  setState(state: FrameState): Promise<void> {
    return this.#frame.setState(state);
  }

  on<Event extends keyof WindowEvents>(event: Event, handler: (...values: WindowEvents[Event]) => void): this {
    this.#events.on(event, handler as () => void);
    return this;
  }

  off<Event extends keyof WindowEvents>(event: Event, handler: (...values: WindowEvents[Event]) => void): this {
    this.#events.off(event, handler as () => void);
    return this;
  }

  /** Learns whether the user has moved the window. */
  look(): Promise<void> {
    return this.#frame.look();
  }

  /** The window's page has crashed, or the browser has ended. */
  losePage(reason: string, code: number): void {
    if (!this.isAlive()) return;
    this.#crashed = true;
    this.#loaded.reject(new Error(`The page ended before it had loaded (${reason}).`));
    this.#emit('page-gone', reason, code);
  }

  /** The answer to a request of this window's page, or undefined to refuse it. */
  async serve(address: string, isDocument: boolean): Promise<PageFile | undefined> {
    const { site, page } = this.#plan;
    if (!isDocument) return readPageFile(site, address);
    if (this.#documentServed || address !== pageAddress(site, page)) return undefined;
    this.#documentServed = true;
    // The browser does not hold an app window's first navigation for us, so its answer is held instead.
    const [file] = await Promise.all([readPageFile(site, address), this.#released.promise]);
    if (!file) this.#loaded.reject(new Error(`The page ${page} is missing from ${site.folder}.`));
    return file;
  }

  async copyText(text: string): Promise<void> {
    const { exceptionDetails } = await this.#page.send<{ exceptionDetails?: object }>('Runtime.evaluate', {
      expression: `navigator.clipboard.writeText(${JSON.stringify(text)})`,
      awaitPromise: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Failure(desktopFailures.notCopied);
  }

  #listen(): void {
    this.#page.on('Page.loadEventFired', () => {
      if (!this.address().startsWith(this.#plan.site.origin)) return void this.#checkPolicy().catch(() => {});
      // A page that the user never touched may not ask before it closes.
      this.#page
        .send('Runtime.evaluate', { expression: '', userGesture: true })
        .then(() => this.#loaded.resolve(), this.#loaded.reject);
    });
    // From the search bar, for one, the browser reloads whatever keys the page keeps out. It asks as for a close.
    let reloads = false;
    this.#page.on<{ navigationType: string }>('Page.frameStartedNavigating', ({ navigationType }) => {
      reloads = navigationType.startsWith('reload');
    });
    // When pressed in quick succession, one may end without asking.
    this.#page.on('Page.frameStoppedLoading', () => {
      reloads = false;
    });
    this.#page.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
      // Whatever a page asks is answered with no; whether the window closes is not for the page to carry out.
      this.#page.post('Page.handleJavaScriptDialog', { accept: false });
      if (type === 'beforeunload' && !reloads) void this.look().then(() => this.close());
    });
    this.#page.on<{ frame: NavigatedFrame }>('Page.frameNavigated', ({ frame }) => {
      const ours = pageAddress(this.#plan.site, this.#plan.page);
      // In place of our page may come one that says why it is blocked, as `#checkPolicy` then tells.
      if (frame.id === this.id && frame.url !== ours && frame.unreachableUrl !== ours) this.destroy();
    });
  }

  /** A page that a company's policy blocks is never asked of us: the browser shows its own in that place. */
  async #checkPolicy(): Promise<void> {
    const { frameTree } = await this.#page.send<{ frameTree: { frame: NavigatedFrame } }>('Page.getFrameTree');
    const blocked = frameTree.frame.unreachableUrl;
    if (blocked) this.#loaded.reject(new Failure(desktopFailures.browserFails, `The browser blocks ${blocked}`));
  }

  #mayClose(): boolean {
    return goesAhead((event) => this.#emit('close-requested', event));
  }

  #emit<Event extends keyof WindowEvents>(event: Event, ...values: WindowEvents[Event]): void {
    this.#events.emit(event, ...values);
  }
}
