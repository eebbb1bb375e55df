/*
 * Turns the mark files into tray images, one bitmap for each density. Loading reads all marks up
 * front, so that asking for an icon later is synchronous: it returns a kept image or paints one
 * from the marks. Without marks the painting falls back to a dot.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { TrayImage } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { CaptureMode } from '@tarrowind/shared/app-records/private-mode.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import {
  type Canvas,
  canvasFromRgba,
  plainPixels,
  renderFallbackBitmap,
  renderTrayBitmap,
  TRAY_ICON_SPECS,
  type TrayIconSpec,
} from './painting.ts';
import type { StatusColor, TrayActivity } from './status.ts';

const ASSETS = join(import.meta.dirname, '..', '..', 'assets');

/** The tray's icons at both densities. Each is painted when it is first asked for, and kept. */
export class TrayIcons {
  /**
   * Keyed by the spec objects themselves, so a lookup needs the very object from TRAY_ICON_SPECS,
   * not an equal copy.
   */
  readonly #marks: ReadonlyMap<TrayIconSpec, Canvas>;
  readonly #painted = new Map<string, TrayImage>();

  /** Reads the mark. Unless it can be had at both densities, the icons are plain dots. */
  static async load(folder = ASSETS): Promise<TrayIcons> {
    const reads = TRAY_ICON_SPECS.map(async (spec) => [spec, await readMark(folder, spec)] as const);
    // One failed read rejects the whole Promise.all, and the empty map then sends both densities
    // to the fallback. The load itself still resolves.
    return new TrayIcons(new Map(await Promise.all(reads).catch(() => [])));
  }

  private constructor(marks: ReadonlyMap<TrayIconSpec, Canvas>) {
    this.#marks = marks;
  }

  trayIcon(color: StatusColor, mode: CaptureMode = 'normal', activity: TrayActivity = 'idle'): TrayImage {
    const key = `${color}:${mode}:${activity}`;
    const image = this.#painted.get(key) ?? this.#paint(color, mode, activity);
    // Later callers get this same object, so its pixels must not be changed.
    this.#painted.set(key, image);
    return image;
  }

  #paint(color: StatusColor, mode: CaptureMode, activity: TrayActivity): TrayImage {
    return TRAY_ICON_SPECS.map((spec) => {
      const mark = this.#marks.get(spec);
      const canvas = mark
        ? renderTrayBitmap(spec, mark, color, mode, activity)
        : renderFallbackBitmap(spec, color, activity);
      return { width: canvas.width, height: canvas.height, scaleFactor: spec.scale, pixels: plainPixels(canvas) };
    });
  }
}

/** A mark file holds bare pixels, as `scripts/draw-icons.ts` writes them. */
async function readMark(folder: string, { markFile, markSize }: TrayIconSpec): Promise<Canvas> {
  const rgba = await readFile(join(folder, markFile));
  // A pixel takes four bytes, so a mark of size 16 must be exactly 1024 bytes long.
  if (rgba.length !== markSize * markSize * 4)
    throw new Failure(UNEXPLAINED, `${markFile} is not ${markSize} pixels square.`);
  return canvasFromRgba(markSize, markSize, rgba);
}
