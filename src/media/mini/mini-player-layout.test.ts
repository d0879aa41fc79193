/*
 * Checks the layout on both sides of the widths where it changes, with and without the reveal
 * button.
 */
import { expect, test } from 'vitest'
import { miniPlayerLayout } from './mini-player-layout'

// With six buttons, 464 px leaves 384 after the sides: 120 for titles, 56 for the cover and 208
// for normal buttons, just enough for one row. At 199 px only 119 is left, less than the titles
// need, so buttons drop until `play` remains.
test.each([
  [199, true, '2 rows, small: play'],
  [200, true, '2 rows, small: prev play next'],
  [204, true, '2 rows, small: volume prev play next'],
  [234, false, '2 rows, small: volume prev play next mode'],
  [264, true, '2 rows, small: volume prev play next mode reveal'],
  [289, false, '2 rows, small: volume prev play next mode'],
  [290, false, '2 rows, cover, small: volume prev play next mode'],
  [310, false, '2 rows, cover: volume prev play next mode'],
  [430, false, '1 rows, cover: volume prev play next mode'],
  [320, true, '2 rows, cover, small: volume prev play next mode reveal'],
  [344, true, '2 rows, cover: volume prev play next mode reveal'],
  [463, true, '2 rows, cover: volume prev play next mode reveal'],
  [464, true, '1 rows, cover: volume prev play next mode reveal'],
])('at %i px with a message: %s, the mini player has %s', (width, hasReveal, expected) => {
  const { rows, cover, small, buttons } = miniPlayerLayout({ width, hasReveal })
  const looks = [`${rows} rows`, ...(cover ? ['cover'] : []), ...(small ? ['small'] : [])]
  expect(`${looks.join(', ')}: ${buttons.join(' ')}`).toBe(expected)
})
