import type { Size } from '../../menus/placement'
import type { AnchorRect } from './use-pick-menu'

export const PICK_MENU_WIDTH = 220
const PICK_MENU_MARGIN = 8
const PICK_MENU_MIN_HEIGHT = 120

/**
 * Returns where the menu lies: below an anchor in the upper half of the window, and above any other.
 * `menuHeight` is the menu's own height, before `maxHeight` limits it.
 */
export function placePickMenu(
  { x, y, width, height }: AnchorRect,
  menuHeight: number,
  viewport: Size,
): { left: number; top: number; maxHeight: number } {
  const rightmost = viewport.width - PICK_MENU_WIDTH - PICK_MENU_MARGIN
  const centred = x + width / 2 - PICK_MENU_WIDTH / 2
  const left = Math.max(PICK_MENU_MARGIN, Math.min(centred, rightmost))
  const isBelow = y < viewport.height / 2
  const edge = Math.max(
    PICK_MENU_MARGIN,
    isBelow ? y + height + PICK_MENU_MARGIN : y - PICK_MENU_MARGIN,
  )
  const room = (isBelow ? viewport.height - edge : edge) - PICK_MENU_MARGIN
  const maxHeight = Math.max(PICK_MENU_MIN_HEIGHT, room)
  const top = isBelow ? edge : edge - Math.min(menuHeight, maxHeight)
  return { left: Math.round(left), top: Math.round(top), maxHeight: Math.round(maxHeight) }
}
