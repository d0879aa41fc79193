/*
 * Pins menu positions by exact coordinates, first against the viewport alone, then also against
 * the pressed message's box.
 */
import { expect, it } from 'vitest'
import { placeMenu } from './placement'

const menu = { width: 180, height: 200 }
const phone = { width: 390, height: 844 }

// The margin is 8: 390 - 180 - 8 = 202 for left, 844 - 200 - 8 = 636 for top.
it.each([
  ['in the middle', { x: 100, y: 100 }, { left: 100, top: 100 }],
  ['near the right edge', { x: 340, y: 100 }, { left: 202, top: 100 }],
  ['near the bottom', { x: 100, y: 800 }, { left: 100, top: 636 }],
  ['in the corner', { x: 0, y: 0 }, { left: 8, top: 8 }],
])('keeps a menu opened %s inside the viewport', (_, point, expected) => {
  expect(placeMenu(point, menu, phone)).toEqual(expected)
})

// Fitting the bottom would put the top at 150 - 200 - 8 = -58, so the top margin must win.
it('keeps the top of a menu visible when it is taller than the viewport', () => {
  expect(placeMenu({ x: 10, y: 50 }, menu, { width: 390, height: 150 }).top).toBe(8)
})

// The gap to the message is also 8: 440 + 8 = 448 below, 700 - 8 - 200 = 492 above.
it.each([
  ['below it', { top: 380, bottom: 440 }, { x: 100, y: 400 }, { left: 100, top: 448 }],
  ['above it', { top: 700, bottom: 760 }, { x: 100, y: 720 }, { left: 100, top: 492 }],
  ['to its right', { right: 150 }, { x: 100, y: 400 }, { left: 158, top: 400 }],
  ['to its left', { left: 250 }, { x: 300, y: 400 }, { left: 62, top: 400 }],
  ['at a pointer beside it', { right: 150 }, { x: 190, y: 400 }, { left: 190, top: 400 }],
  ['at the finger if it fills the screen', {}, { x: 100, y: 400 }, { left: 100, top: 400 }],
])('places a menu clear of the pressed message: %s', (_, bounds, point, expected) => {
  // A row overrides only the edges it names; with none, no side has room for the menu.
  const message = { left: 8, right: 382, top: 60, bottom: 780, ...bounds }
  expect(placeMenu(point, menu, phone, message)).toEqual(expected)
})
