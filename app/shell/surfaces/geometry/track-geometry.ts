import { isDeepStrictEqual } from 'node:util';
import type { DesktopWindow, Screens } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { SurfaceWindow } from '../slots.ts';
import type { WindowSurface } from '../surface.ts';
import { placeWindow, type WindowPlacement } from './place-window.ts';
import { isValidWindowBounds, type WindowState } from './window-state.ts';

const SAVE_DELAY_MS = 250;

/** Follows a window until it has closed: saves where the user puts it, and keeps it in view when displays change. */
export class GeometryTracker {
  readonly #surface: WindowSurface;
  readonly #window: DesktopWindow;
  readonly #screens: Screens;
  readonly #onSave: (state: WindowState) => void;
  readonly #reconciles = new SerialQueue();
  #state: WindowState;
  #saveTimer: NodeJS.Timeout | undefined;
  /** While the tracker itself moves the window, what the window reports is not the user's choice. */
  #moving = false;

  constructor(tracked: SurfaceWindow, screens: Screens, placement: WindowState, save: (state: WindowState) => void) {
    this.#surface = tracked.surface;
    this.#window = tracked.window;
    this.#screens = screens;
    this.#state = placement;
    this.#onSave = save;
    const stopListening = screens.onChange(() => void this.reconcile());
    this.#window
      .on('moved', () => this.#capture())
      .on('state-changed', () => this.#capture())
      .on('close-requested', () => this.#capture())
      .on('closed', () => {
        stopListening();
        this.#save();
      });
  }

  /** Maximises the window, or makes it full screen, when that is how it was left. */
  async restore(): Promise<void> {
    if (this.#state.maximized) await this.#window.setState('maximized');
    if (this.#state.fullscreen) await this.#window.setState('fullscreen');
  }

  /** Moves the window back into a work area if it has come to lie outside. */
  reconcile(): Promise<void> {
    return this.#reconciles.run(async () => {
      if (this.#window.isDestroyed()) return;
      this.#capture();
      const placement = this.#place(this.#state);
      if (!placement) return;
      this.#window.setMinimum({ width: placement.minWidth, height: placement.minHeight });
      if (!isDeepStrictEqual(placement.bounds, this.#state.bounds)) await this.#moveTo(placement);
    });
  }

  async #moveTo(placement: WindowPlacement): Promise<void> {
    const wasMinimized = this.#window.state() === 'minimized';
    this.#moving = true;
    this.#state = placement;
    await this.#window.setState('normal');
    await this.#window.setBounds(placement.bounds);
    await this.restore();
    if (wasMinimized) await this.#window.setState('minimized');
    this.#moving = false;
    this.#save();
  }

  #capture(): void {
    const shown = this.#window.state();
    const bounds = this.#window.normalBounds();
    if (this.#moving || shown === 'minimized' || !isValidWindowBounds(bounds)) return;
    const fullscreen = shown === 'fullscreen';
    const state = { ...this.#state, bounds, fullscreen };
    if (!fullscreen) state.maximized = shown === 'maximized';
    const display = this.#place(state);
    this.#state = display ? { ...state, displayId: display.displayId } : state;
    clearTimeout(this.#saveTimer);
    this.#saveTimer = setTimeout(() => this.#save(), SAVE_DELAY_MS).unref();
  }

  /** Undefined in the moment between two arrangements, when no display may be usable. */
  #place(state: WindowState): WindowPlacement | undefined {
    try {
      return placeWindow(this.#surface, state, this.#screens.displays(), this.#screens.primary());
    } catch {
      return undefined;
    }
  }

  #save(): void {
    clearTimeout(this.#saveTimer);
    this.#onSave(this.#state);
  }
}
