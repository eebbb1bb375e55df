/** Draws the tray icon's pixels: the mark, a status dot, a ring for the mode and a badge for the agents' work. */
import type { CaptureMode } from '@tarrowind/shared/app-records/private-mode.ts';
import type { StatusColor, TrayActivity } from './status.ts';

type Rgb = readonly [red: number, green: number, blue: number];

/** Four bytes a pixel (blue, green, red, alpha), row by row from the top, each colour multiplied by its alpha. */
export interface Canvas {
  width: number;
  height: number;
  pixels: Uint8Array;
}

export const TRAY_ICON_SPECS = [
  {
    markFile: 'vextal-tray-16.rgba',
    markSize: 16,
    width: 22,
    height: 16,
    scale: 1,
    dot: { x: 18.5, y: 8, radius: 2.6, outlineRadius: 3.55 },
  },
  {
    markFile: 'vextal-tray-32.rgba',
    markSize: 32,
    width: 44,
    height: 32,
    scale: 2,
    dot: { x: 37, y: 16, radius: 5.2, outlineRadius: 7.1 },
  },
] as const;

export type TrayIconSpec = (typeof TRAY_ICON_SPECS)[number];

const AMBER: Rgb = [251, 191, 36];
const OUTLINE: Rgb = [10, 11, 20];
const DOT_COLORS: Record<StatusColor, Rgb> = {
  green: [52, 211, 153],
  yellow: AMBER,
  red: [248, 113, 113],
  gray: [148, 148, 148],
};
const RING_COLORS = { private: [176, 115, 255], read_only: AMBER } satisfies Record<string, Rgb>;
const BADGE_COLORS = { working: [56, 189, 248], waiting: AMBER } satisfies Record<string, Rgb>;

/** The badge's side, in units of the scale. */
const BADGE_SIDE = 7;

export function renderTrayBitmap(
  { width, height, scale, dot }: TrayIconSpec,
  mark: Canvas,
  color: StatusColor,
  mode: CaptureMode,
  activity: TrayActivity,
): Canvas {
  const canvas = emptyCanvas(width, height);
  const rowBytes = mark.width * 4;
  for (let y = 0; y < mark.height; y++) {
    canvas.pixels.set(mark.pixels.subarray(y * rowBytes, (y + 1) * rowBytes), y * width * 4);
  }
  if (mode === 'normal') {
    paintDisc(canvas, dot, dot.outlineRadius, OUTLINE);
  } else {
    paintDisc(canvas, dot, dot.outlineRadius + 0.6 * scale, RING_COLORS[mode]);
    paintDisc(canvas, dot, dot.radius + 0.6 * scale, OUTLINE);
  }
  paintDisc(canvas, dot, dot.radius, DOT_COLORS[color]);
  paintActivityBadge(canvas, scale, activity);
  return canvas;
}

/** The icon for when the mark cannot be had: a large dot and the badge, without a ring. */
export function renderFallbackBitmap(
  { markSize: size, scale }: TrayIconSpec,
  color: StatusColor,
  activity: TrayActivity,
): Canvas {
  const canvas = emptyCanvas(size, size);
  paintDisc(canvas, { x: size / 2, y: size / 2 }, 0.34 * size, DOT_COLORS[color]);
  paintActivityBadge(canvas, scale, activity);
  return canvas;
}

/**
 * A canvas from a mark file's pixels, which come as red, green, blue and alpha. Each start does this before V8 has compiled
 * it, when taking pixels apart into arrays would cost 12 ms.
 */
export function canvasFromRgba(width: number, height: number, rgba: Uint8Array): Canvas {
  const pixels = rgba.map((value, at) => {
    const channel = at % 4;
    if (channel === 3) return value;
    const colour = rgba[at + 2 - 2 * channel] ?? 0;
    return Math.round((colour * (rgba[at + 3 - channel] ?? 0)) / 255);
  });
  return { width, height, pixels };
}

/** The pixels as the desktop takes them, with plain colours. Multiplied ones would give each soft edge a dark fringe. */
export function plainPixels({ pixels }: Canvas): Uint8Array {
  return pixels.map((value, at) => {
    const alpha = pixels[at - (at % 4) + 3] ?? 0;
    return at % 4 === 3 || alpha === 0 ? value : Math.min(255, Math.round((value * 255) / alpha));
  });
}

function emptyCanvas(width: number, height: number): Canvas {
  return { width, height, pixels: new Uint8Array(width * height * 4) };
}

/** A disc with a soft edge of one pixel. */
function paintDisc(canvas: Canvas, centre: { x: number; y: number }, radius: number, color: Rgb): void {
  for (let y = 0; y < canvas.height; y++) {
    for (let x = 0; x < canvas.width; x++) {
      const coverage = Math.min(1, radius - Math.hypot(x + 0.5 - centre.x, y + 0.5 - centre.y) + 0.5);
      if (coverage > 0) blend(canvas, x, y, color, coverage);
    }
  }
}

/** A framed square in the lower left corner. A bar through its middle makes a pause sign of the one for waiting. */
function paintActivityBadge(canvas: Canvas, scale: number, activity: TrayActivity): void {
  if (activity === 'idle') return;
  const side = BADGE_SIDE * scale;
  const isInsideFrame = (offset: number) => offset >= scale && offset < side - scale;
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      const isBar = activity === 'waiting' && x >= 3 * scale && x < 4 * scale;
      const isFilled = isInsideFrame(x) && isInsideFrame(y) && !isBar;
      blend(canvas, x, canvas.height - side + y, isFilled ? BADGE_COLORS[activity] : OUTLINE, 1);
    }
  }
}

function blend({ width, pixels }: Canvas, x: number, y: number, [red, green, blue]: Rgb, coverage: number): void {
  const start = (y * width + x) * 4;
  for (const [channel, value] of [blue, green, red, 255].entries()) {
    pixels[start + channel] = Math.round(value * coverage + (pixels[start + channel] ?? 0) * (1 - coverage));
  }
}
