/*
 * Checks the pacer with a refresh that is fired by hand, and the colour conversion and the frame
 * check with small sizes and known numbers.
 */
import { expect, it } from 'vitest'
import { convertFrame } from './cpu-renderer'
import { createFramePacer } from './frame-pacer'
import { isDrawableFrame, yuvMatrixFor, yuvToRgbRows } from './i420'

it('draws only the newest frame at a refresh, and none after the stop', () => {
  const drawn: number[] = []
  // Stands in for the display: scheduling stores the callback here, and cancelling puts an empty
  // function in its place.
  let refresh = (): void => {}
  const pacer = createFramePacer({
    schedule: (callback) => (refresh = callback),
    cancel: () => (refresh = () => {}),
    draw: (frame: number) => drawn.push(frame),
  })
  // No refresh comes in between, so 2 replaces 1 and 3 replaces 2: two skipped.
  for (const frame of [1, 2, 3]) pacer.push(frame)
  refresh()
  expect([drawn, pacer.stats()]).toEqual([[3], { arrived: 3, drawn: 1, skipped: 2 }])
  pacer.push(4)
  pacer.stop()
  refresh()
  expect(drawn).toEqual([3])
})

// For 126, (126 - 16) * 255 / 219 is about 128.08, which rounds to 128. 255 would give about 278
// and is clamped.
it.each([
  [16, 0],
  [126, 128],
  [235, 255],
  [255, 255],
])('shows a grey of %d as %d', (luma, expected) => {
  const out = new Uint8ClampedArray(16)
  // Four bytes of Y, then one each of U and V; 128 means no colour.
  convertFrame({ width: 2, height: 2, data: Uint8Array.of(luma, luma, luma, luma, 128, 128) }, out)
  // Looks at the last of the four pixels, which is right only if both rows were walked correctly.
  expect([...out.subarray(12)]).toEqual([expected, expected, expected, 255])
})

it('chooses the colours by the height, and skips frames of a wrong size', () => {
  expect([720, 718].map(yuvMatrixFor)).toEqual(['709', '601'])
  const green = yuvToRgbRows('709')[1].map((weight) => Number(weight.toFixed(6)))
  expect(green).toEqual([1, -0.187324, -0.468124])
  // 320×240 needs 76,800 + 2 * 19,200 = 115,200 bytes. The second size fails for its odd width,
  // the third lacks one byte.
  const sizes = [
    [320, 240, 115_200],
    [321, 240, 115_680],
    [320, 240, 115_199],
  ] as const
  const areDrawable = sizes.map(([width, height, bytes]) =>
    isDrawableFrame({ width, height, data: new Uint8Array(bytes) }),
  )
  expect(areDrawable).toEqual([true, false, false])
})
