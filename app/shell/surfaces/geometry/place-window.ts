/*
 * Turns a saved state and the current displays into bounds, minimum sizes and flags. It first
 * settles on one display, then fits the window along each axis separately with the same
 * arithmetic. Nothing is stored or moved here, so callers can also use it just to learn which
 * display a window belongs to.
 */
import type { Display, Rectangle } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { WindowSurface } from '../surface.ts';
import { isValidWindowBounds, type WindowState } from './window-state.ts';

/**
 * Split between both sides: a first opening leaves at least 24 on each, unless the minimum size
 * needs the room.
 */
const MARGIN = 48;
/**
 * The usual size serves only when there is no saved one; the least also becomes the window's
 * minimum.
 */
const SIGN_IN_SIZES = { width: { least: 520, usual: 640 }, height: { least: 560, usual: 640 } };
const MAIN_SIZES = { width: { least: 760, usual: 1120 }, height: { least: 560, usual: 780 } };

/**
 * Unlike in a saved state, displayId is certain to be present.
 */
export interface WindowPlacement extends Required<WindowState> {
  minWidth: number;
  minHeight: number;
}

type UsableArea = Pick<Display, 'id' | 'workArea'>;

/** A stretch along one axis. */
interface Span {
  start: number;
  length: number;
}

/** Where a window goes: as near to where it was left as lies wholly within one display's work area, else centred. */
export function placeWindow(
  surface: WindowSurface,
  saved: WindowState | undefined,
  displays: readonly UsableArea[],
  fallback: UsableArea,
): WindowPlacement {
  const { id: displayId, workArea } = chooseDisplay(saved, displays, fallback);
  const isSignIn = surface === 'onboarding';
  const sizes = isSignIn ? SIGN_IN_SIZES : MAIN_SIZES;
  const across = fit(saved && horizontal(saved.bounds), horizontal(workArea), sizes.width);
  const down = fit(saved && vertical(saved.bounds), vertical(workArea), sizes.height);
  return {
    bounds: { x: across.start, y: down.start, width: across.length, height: down.length },
    minWidth: across.least,
    minHeight: down.least,
    maximized: !isSignIn && saved?.maximized === true,
    fullscreen: !isSignIn && saved?.fullscreen === true,
    displayId,
  };
}

function chooseDisplay(saved: WindowState | undefined, displays: readonly UsableArea[], fallback: UsableArea) {
  const isUsable = ({ workArea }: UsableArea) => isValidWindowBounds(workArea);
  // The fallback joins the candidates only when no listed display is usable, and must be usable
  // itself.
  const usable = displays.some(isUsable) ? displays.filter(isUsable) : [fallback].filter(isUsable);
  const withId = (wanted: number | undefined) => usable.find(({ id }) => id === wanted);
  // Visible overlap outranks the remembered id: a window saved with displayId 2 whose bounds lie
  // on display 1 stays on 1. The id counts only when the bounds touch no usable display.
  const display =
    (saved && holderOf(saved.bounds, usable)) ?? withId(saved?.displayId) ?? withId(fallback.id) ?? usable[0];
  // GeometryTracker catches this and waits for a usable arrangement.
  if (!display) throw new Failure(UNEXPLAINED, 'No usable display is available');
  return display;
}

/** The display that holds most of the bounds; among equals, the first. */
function holderOf(bounds: Rectangle, displays: readonly UsableArea[]): UsableArea | undefined {
  const share = ({ workArea }: UsableArea) =>
    overlap(horizontal(bounds), horizontal(workArea)) * overlap(vertical(bounds), vertical(workArea));
  // Displays with no overlap are dropped, so that the caller can go on to the remembered id. The
  // sort is stable, which keeps list order among equals.
  return displays.filter((display) => share(display) > 0).toSorted((a, b) => share(b) - share(a))[0];
}

/**
 * Settles the length first, since the room left for the start depends on it. A saved start of 900
 * and length of 900 in an area from 1200 to 3120 leaves 1020 free, so the start may lie from 1200
 * to 2220 and becomes 1200.
 */
function fit(saved: Span | undefined, area: Span, sizes: { least: number; usual: number }) {
  // An area smaller than the minimum lowers it; otherwise the window could not fit inside.
  const least = Math.min(sizes.least, area.length);
  const length = clamp(saved?.length ?? Math.min(sizes.usual, area.length - MARGIN), least, area.length);
  const free = area.length - length;
  // Rounding down avoids half pixels: 81 free puts 40 before the window and 41 after.
  const start = clamp(saved?.start ?? area.start + Math.floor(free / 2), area.start, area.start + free);
  return { start, length, least };
}

function overlap(a: Span, b: Span): number {
  // Spans that lie apart give a negative difference. Without the zero, a window apart on both axes
  // would multiply two negatives into a positive share.
  return Math.max(0, Math.min(a.start + a.length, b.start + b.length) - Math.max(a.start, b.start));
}

function horizontal({ x, width }: Rectangle): Span {
  return { start: x, length: width };
}

function vertical({ y, height }: Rectangle): Span {
  return { start: y, length: height };
}

function clamp(value: number, least: number, most: number): number {
  // Should the limits cross, the least would win; fit rules that out by keeping its least within
  // the area.
  return Math.max(least, Math.min(value, most));
}
