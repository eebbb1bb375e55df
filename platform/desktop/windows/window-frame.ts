import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { FrameState, Rectangle, Size } from '../desktop-platform.ts';
import { isOnWayland } from './browser-process.ts';
import type { ProtocolSession } from './protocol-pipe.ts';

/** The window manager follows a command late, loses some and may refuse: so each is checked and said again. */
const LOOK_PAUSE_MS = 10;
const LOOKS_PER_ROUND = 5;
const PLACING_ROUNDS = 3;
const STATE_ROUNDS = 10;
const REST_MS = 50;

interface Geometry {
  bounds: Rectangle;
  state: FrameState;
}

interface FrameOptions {
  /** The browser's own session, which still answers when the page hangs or has crashed. */
  browser: ProtocolSession;
  page: ProtocolSession;
  targetId: string;
  headless: boolean;
  bounds: Rectangle;
  minimum: Size;
  onChange(change: 'moved' | 'state-changed'): void;
}

/** Where a window stands and in which state. The browser reports no changes, so they are learnt by `look`. */
export class WindowFrame {
  minimum: Size;
  readonly #options: FrameOptions;
  readonly #queue = new SerialQueue();
  #windowId = 0;
  #normalBounds: Rectangle;
  #state: FrameState = 'normal';
  #shown = false;

  constructor(options: FrameOptions) {
    this.#options = options;
    this.#normalBounds = options.bounds;
    this.minimum = options.minimum;
  }

  get normalBounds(): Rectangle {
    return { ...this.#normalBounds };
  }

  get state(): FrameState {
    return this.#state;
  }

  /**
   * Takes the new window out of sight. Its page is laid out and animated as if it were shown. On Wayland it stays in
   * sight, and gets its size before it has anything to show.
   */
  hide(): Promise<void> {
    const { browser, page, targetId, headless } = this.#options;
    page.post('Emulation.setFocusEmulationEnabled', { enabled: true });
    if (!isOnWayland()) this.#layOutAt(this.#normalBounds);
    return this.#inTurn(async () => {
      this.#windowId = (await browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId })).windowId;
      if (isOnWayland()) await this.#place(this.#normalBounds);
      else if (!headless) await this.#reach('minimized');
    });
  }

  show(): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#shown) await this.#restore();
      else await this.#appear();
      await this.#options.browser.send('Target.activateTarget', { targetId: this.#options.targetId });
      await this.#notice();
    });
  }

  setBounds(bounds: Rectangle): Promise<void> {
    if (!this.#shown) this.#normalBounds = bounds;
    return this.#inTurn(async () => {
      if (!this.#shown) return isOnWayland() ? this.#shrinkTo(bounds) : this.#layOutAt(bounds);
      await this.#reach('normal');
      await this.#place(bounds);
      await this.#notice();
    });
  }

  setState(state: FrameState): Promise<void> {
    if (!this.#shown) this.#state = state;
    return this.#inTurn(async () => {
      if (!this.#shown) return;
      await this.#reach(state);
      await this.#notice();
    });
  }

  /** Learns what the user did to the window, and grows it back when it was made too small, unless it may be a tile. */
  look(): Promise<void> {
    return this.#inTurn(async () => {
      if (!this.#shown) return;
      const seen = await this.#readAtRest();
      const width = Math.max(seen.bounds.width, this.minimum.width);
      const height = Math.max(seen.bounds.height, this.minimum.height);
      const grown = { ...seen.bounds, width, height };
      if (seen.state !== 'normal' || isOnWayland() || isDeepStrictEqual(grown, seen.bounds)) return this.#adopt(seen);
      await this.#place(grown);
      await this.#notice();
    });
  }

  /** One thing at a time. A step fails when the window is gone, and then there is nothing left to do. */
  #inTurn(step: () => Promise<void>): Promise<void> {
    return this.#queue.run(step).catch(() => {});
  }

  async #appear(): Promise<void> {
    const { page, headless } = this.#options;
    await this.#reach('normal');
    // On Wayland it has its size already, or that of its tile, which would cut off a larger one.
    if (!isOnWayland()) await this.#place(this.#normalBounds);
    await this.#reach(this.#state);
    this.#shown = true;
    if (headless) return;
    page.post('Emulation.clearDeviceMetricsOverride');
    page.post('Emulation.setFocusEmulationEnabled', { enabled: false });
  }

  /** From minimised, "normal" brings back whichever state the window had before. */
  async #restore(): Promise<void> {
    if ((await this.#read()).state !== 'minimized') return;
    await this.#insist({ windowState: 'normal' }, STATE_ROUNDS, ({ state }) => state !== 'minimized');
  }

  async #reach(wanted: FrameState): Promise<void> {
    const { state } = await this.#read();
    if (state === wanted) return;
    // The browser goes from one special state to another only by way of the normal one.
    if (state !== 'normal' && wanted !== 'normal') await this.#reach('normal');
    await this.#insist({ windowState: wanted }, STATE_ROUNDS, (seen) => seen.state === wanted);
  }

  async #place(bounds: Rectangle): Promise<void> {
    const { x: left, y: top, width, height } = bounds;
    if (this.#options.headless) this.#layOutAt(bounds);
    await this.#insist({ left, top, width, height }, PLACING_ROUNDS, (seen) => isDeepStrictEqual(seen.bounds, bounds));
  }

  /** On Wayland the window may be a tile already, which would cut off a larger one. */
  async #shrinkTo(bounds: Rectangle): Promise<void> {
    const { width, height } = (await this.#read()).bounds;
    await this.#place({ ...bounds, width: Math.min(width, bounds.width), height: Math.min(height, bounds.height) });
  }

  async #insist(bounds: object, rounds: number, isReached: (seen: Geometry) => boolean): Promise<void> {
    for (let round = 0; round < rounds; round++) {
      await this.#options.browser.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
      for (let look = 0; look < LOOKS_PER_ROUND; look++) {
        if (!this.#options.headless || look > 0) await sleep(LOOK_PAUSE_MS);
        if (isReached(await this.#read())) return;
      }
    }
  }

  /** Gives the page this size, whatever the window's: a hidden one has one pixel, and a headless one has toolbars. */
  #layOutAt({ width, height }: Size): void {
    this.#options.page.post('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 0,
      mobile: false,
      // Else the end of the override would give the view its first pixel back.
      dontSetVisibleSize: !this.#options.headless,
    });
  }

  async #notice(): Promise<void> {
    this.#adopt(await this.#readAtRest());
  }

  /** A window that is dragged or animated passes through places that are not its own. */
  async #readAtRest(): Promise<Geometry> {
    let seen = await this.#read();
    for (let before = this.#normalBounds; seen.state === 'normal' && !isDeepStrictEqual(seen.bounds, before); ) {
      before = seen.bounds;
      await sleep(REST_MS);
      seen = await this.#read();
    }
    return seen;
  }

  #adopt({ bounds, state }: Geometry): void {
    const stateChanged = state !== this.#state;
    const moved = state === 'normal' && !isDeepStrictEqual(bounds, this.#normalBounds);
    this.#state = state;
    if (moved) this.#normalBounds = bounds;
    if (stateChanged) this.#options.onChange('state-changed');
    if (moved) this.#options.onChange('moved');
  }

  async #read(): Promise<Geometry> {
    const { bounds } = await this.#options.browser.send<{
      bounds: Size & { left: number; top: number; windowState: FrameState };
    }>('Browser.getWindowBounds', { windowId: this.#windowId });
    const { left: x, top: y, width, height, windowState: state } = bounds;
    return { bounds: { x, y, width, height }, state };
  }
}
