import type { Rectangle } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

const MAX_OFFSET = 10_000_000;
const MAX_LENGTH = 100_000;

/** How the user left a window. */
export interface WindowState {
  /** Those that it has when it is neither maximised nor full screen. */
  bounds: Rectangle;
  maximized: boolean;
  fullscreen: boolean;
  displayId?: number;
}

export function isValidWindowBounds(value: unknown): value is Rectangle {
  return (
    isRecord(value) &&
    [value.x, value.y].every((offset) => isIntegerWithin(offset, -MAX_OFFSET, MAX_OFFSET)) &&
    [value.width, value.height].every((length) => isIntegerWithin(length, 1, MAX_LENGTH))
  );
}

/** A fresh state with only the known fields, or undefined when the value is none. */
export function normalizeWindowState(value: unknown): WindowState | undefined {
  if (!isRecord(value)) return undefined;
  const { bounds, maximized, fullscreen, displayId } = value;
  if (!isValidWindowBounds(bounds) || typeof maximized !== 'boolean' || typeof fullscreen !== 'boolean') {
    return undefined;
  }
  const { x, y, width, height } = bounds;
  const display = Number.isSafeInteger(displayId) && { displayId: Number(displayId) };
  return { bounds: { x, y, width, height }, maximized, fullscreen, ...display };
}

function isIntegerWithin(value: unknown, least: number, most: number): boolean {
  return typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most;
}
