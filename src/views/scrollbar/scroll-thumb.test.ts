/*
 * Checks the thumb's geometry and the drag calculation at their limits, for a viewport 500 pixels
 * high.
 */
import { expect, it } from 'vitest'
import { dragScrollTop, scrollThumb } from './scroll-thumb'

const metrics = (scrollHeight: number, scrollTop = 0) => ({
  scrollTop,
  scrollHeight,
  clientHeight: 500,
})

// In the second row the height is 500² / 1000 = 250, and half of the range puts the top at 125. In
// the last, 2.5 is raised to 24.
it.each([
  [metrics(501), { visible: false }],
  [metrics(1000, 250), { top: 125, height: 250, visible: true }],
  [metrics(1000, -40), { top: 0 }],
  [metrics(100_000, 99_500), { top: 476, height: 24 }],
])('scrollThumb(%o) returns %o', (given, thumb) => expect(scrollThumb(given)).toMatchObject(thumb))

it('scrolls exactly to the end when the thumb is dragged to the end of its track, or beyond', () => {
  const tops = [-10, 238, 476, 900].map((deltaY) => dragScrollTop(0, deltaY, metrics(100_000)))
  expect(tops).toEqual([0, 49_750, 99_500, 99_500])
})
