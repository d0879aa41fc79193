import { expect, it } from 'vitest'
import { placeMenu } from './placement'

const menu = { width: 180, height: 200 }
const phone = { width: 390, height: 844 }

it.each([
  ['in the middle', { x: 100, y: 100 }, { left: 100, top: 100 }],
  ['near the right edge', { x: 340, y: 100 }, { left: 202, top: 100 }],
  ['near the bottom', { x: 100, y: 800 }, { left: 100, top: 636 }],
  ['in the corner', { x: 0, y: 0 }, { left: 8, top: 8 }],
])('keeps a menu opened %s inside the viewport', (_, point, expected) => {
  expect(placeMenu(point, menu, phone)).toEqual(expected)
})

it('keeps the top of a menu visible when it is taller than the viewport', () => {
  expect(placeMenu({ x: 10, y: 50 }, menu, { width: 390, height: 150 }).top).toBe(8)
})

it.each([
  ['below it', { top: 100, bottom: 160 }, 168],
  ['above it when there is no room below', { top: 700, bottom: 760 }, 492],
  ['at the finger when the message fills the screen', { top: 60, bottom: 780 }, 400],
])('keeps clear of the pressed message: %s', (_, message, top) => {
  expect(placeMenu({ x: 100, y: 400 }, menu, phone, message).top).toBe(top)
})
