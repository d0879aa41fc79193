export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** A vertical range of the viewport. */
export interface Span {
  top: number
  bottom: number
}

const MARGIN = 8

/** Returns the position of a popover above an anchor, or below it if the space above is too small. */
export function placePopover(
  anchor: Span & { left: number; right: number },
  popover: Size,
  viewport: Size,
  align: 'center' | 'end',
): { left: number; top: number } {
  const { left, right, top, bottom } = anchor
  const x = align === 'end' ? right - popover.width : (left + right - popover.width) / 2
  const above = top - MARGIN - popover.height
  return placeMenu({ x, y: above >= MARGIN ? above : bottom + MARGIN }, popover, viewport)
}

/**
 * Returns the position of a menu opened at a point, clamped to the viewport. It goes below or above
 * `avoid` where there is room.
 */
export function placeMenu(
  { x, y }: Point,
  menu: Size,
  viewport: Size,
  avoid?: Span,
): { left: number; top: number } {
  const lowest = viewport.height - menu.height - MARGIN
  const beside = avoid ? [avoid.bottom + MARGIN, avoid.top - MARGIN - menu.height] : []
  const clear = beside.find((top) => top >= MARGIN && top <= lowest)
  return {
    left: Math.max(MARGIN, Math.min(x, viewport.width - menu.width - MARGIN)),
    top: clear ?? Math.max(MARGIN, Math.min(y, lowest)),
  }
}
