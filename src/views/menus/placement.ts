export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

const MARGIN = 8

/** Where a menu opened at a point lies: beside it, and inside the window. */
export function placeMenu({ x, y }: Point, menu: Size, room: Size): { left: number; top: number } {
  return {
    left: Math.max(MARGIN, Math.min(x, room.width - menu.width - MARGIN)),
    top: Math.max(MARGIN, Math.min(y, room.height - menu.height - MARGIN)),
  }
}
