/*
 * Checks that the menu stays inside the side margins and opens above a low button.
 */
import { expect, it } from 'vitest'
import { placePickMenu } from './place-pick-menu'

const viewport = { width: 1000, height: 600 }

// The last top is 516 less the margin of 8 and the height of 200.
it.each([
  ['at the left edge', { x: 0, y: 20 }, { left: 8, top: 72 }],
  ['at the right edge', { x: 956, y: 20 }, { left: 772, top: 72 }],
  ['near the bottom', { x: 478, y: 516 }, { left: 390, top: 308 }],
])('keeps a menu in the window whose button is %s', (_, corner, expected) => {
  const anchor = { ...corner, width: 44, height: 44 }
  expect(placePickMenu(anchor, 200, viewport)).toMatchObject(expected)
})
