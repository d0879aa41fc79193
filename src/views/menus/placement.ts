export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

const MARGIN = 8

/** Returns the position of a menu opened at a point, clamped to the viewport. */
export function placeMenu(
  { x, y }: Point,
  menu: Size,
  viewport: Size,
): { left: number; top: number } {
  return {
    left: Math.max(MARGIN, Math.min(x, viewport.width - menu.width - MARGIN)),
    top: Math.max(MARGIN, Math.min(y, viewport.height - menu.height - MARGIN)),
  }
}
