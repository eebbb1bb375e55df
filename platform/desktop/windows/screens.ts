/*
 * Reads the displays over the debugging protocol when asked to, and answers from memory in
 * between. A read turns the browser's screen records into displays, compares them with the stored
 * ones, and calls the subscribed handlers only where something differs. Until a read succeeds, one
 * assumed display answers, so callers need not handle an empty list.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Display, Rectangle, Screens, Size } from '../desktop-platform.ts';
import type { ProtocolSession } from './protocol-pipe.ts';

interface ScreenInfo extends Size {
  id: string;
  isPrimary: boolean;
  left: number;
  top: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

/** Stands for the displays until they are read, and for good with a browser too old to tell. */
const COMMON_AREA = { x: 0, y: 0, width: 1366, height: 768 };
const ASSUMED_DISPLAY: Display = { id: 0, bounds: COMMON_AREA, workArea: COMMON_AREA };

/** The displays as the browser last reported them. */
export class KnownScreens implements Screens {
  readonly #withBrowser: (work: (browser: ProtocolSession) => Promise<void>) => Promise<void>;
  readonly #handlers = new Set<() => void>();
  #displays = [ASSUMED_DISPLAY];
  #primary = ASSUMED_DISPLAY;

  constructor(withBrowser: (work: (browser: ProtocolSession) => Promise<void>) => Promise<void>) {
    this.#withBrowser = withBrowser;
  }

  refresh(): Promise<void> {
    return this.#withBrowser((browser) => this.readFrom(browser));
  }

  async readFrom(browser: ProtocolSession): Promise<void> {
    // A browser that cannot answer counts as one without screens, which leaves the displays known
    // so far in place.
    const { screenInfos } = await browser
      .send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
      .catch(() => ({ screenInfos: [] }));
    const displays = screenInfos.map(toDisplay);
    // Where no screen is marked as primary, the index is -1 and finds nothing, so the first
    // display stands in.
    const primary = displays[screenInfos.findIndex((screen) => screen.isPrimary)] ?? displays[0];
    if (!primary || isDeepStrictEqual([displays, primary], [this.#displays, this.#primary])) return;
    this.#displays = displays;
    this.#primary = primary;
    // Both fields are set by now, so handlers can read the new state. The copy lets them
    // unsubscribe while the loop runs.
    for (const handler of [...this.#handlers]) handler();
  }

  displays(): Display[] {
    return this.#displays;
  }

  primary(): Display {
    return this.#primary;
  }

  nearestPointer(): Display {
    return this.#primary;
  }

  onChange(handler: () => void): () => void {
    this.#handlers.add(handler);
    return () => void this.#handlers.delete(handler);
  }
}

/** A rectangle of the given size in the middle of an area. */
export function centred({ width, height }: Size, area: Rectangle): Rectangle {
  // In an area 1366 wide that starts at 0, a width of 801 begins at 282, and one of 1400 at -17,
  // beyond the left edge.
  return {
    x: area.x + Math.floor((area.width - width) / 2),
    y: area.y + Math.floor((area.height - height) / 2),
    width,
    height,
  };
}

function toDisplay(screen: ScreenInfo): Display {
  return {
    id: Number(screen.id),
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
  };
}
