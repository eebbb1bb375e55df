const MARGIN = 8;
const GAP = 6;
const LEAST_WIDTH = 180;
const LEAST_ROOM_ABOVE = 160;

/** In pixels from the window's edges. The side that is null is free. */
export interface MenuPlacement {
  left: number;
  top: number | null;
  bottom: number | null;
  width: number;
  maxHeight: number;
}

/** Where a menu stands by its toggle: above it, unless there is little room there and more below. */
export function placeMenu(
  toggle: Pick<DOMRect, 'left' | 'top' | 'bottom' | 'width'>,
  window: { width: number; height: number },
): MenuPlacement {
  const withinWindow = (line: number) => Math.max(MARGIN, Math.min(line, window.height - MARGIN));
  const roomAbove = withinWindow(toggle.top - GAP);
  const belowLine = withinWindow(toggle.bottom + GAP);
  const roomBelow = window.height - belowLine;
  const opensBelow = roomAbove < LEAST_ROOM_ABOVE && roomBelow > roomAbove;
  return {
    left: Math.max(MARGIN, Math.min(toggle.left, window.width - LEAST_WIDTH - MARGIN)),
    top: opensBelow ? belowLine : null,
    bottom: opensBelow ? null : window.height - roomAbove,
    width: Math.min(Math.max(toggle.width, LEAST_WIDTH), window.width - 2 * MARGIN),
    maxHeight: Math.max(0, (opensBelow ? roomBelow : roomAbove) - MARGIN),
  };
}
