export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** A rectangle in viewport pixels. */
export interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

const MARGIN = 8

/** Returns the position of a popover above an anchor, or below it if the space above is too small. */
export function placePopover(
  anchor: Box,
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
 * Returns the position of a menu opened at a point, clamped to the viewport. A menu that would cover
 * `avoid` goes below, above or beside it, wherever there is enough space.
 */
export function placeMenu(
  point: Point,
  { width, height }: Size,
  viewport: Size,
  avoid?: Box,
): { left: number; top: number } {
  const clamp = ({ x, y }: Point) => ({
    left: Math.max(MARGIN, Math.min(x, viewport.width - width - MARGIN)),
    top: Math.max(MARGIN, Math.min(y, viewport.height - height - MARGIN)),
  })
  if (!avoid) return clamp(point)

  const { x, y } = point
  const candidates = [
    point,
    { x, y: avoid.bottom + MARGIN },
    { x, y: avoid.top - MARGIN - height },
    { x: avoid.right + MARGIN, y },
    { x: avoid.left - MARGIN - width, y },
  ]
  const clear = candidates
    .map(clamp)
    .find(
      ({ left, top }) =>
        top >= avoid.bottom ||
        top + height <= avoid.top ||
        left >= avoid.right ||
        left + width <= avoid.left,
    )
  return clear ?? clamp(point)
}
