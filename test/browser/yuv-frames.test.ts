/*
 * Draws vertical colour bars from I420 data with the WebGL and the CPU renderer, and compares the
 * middle of each bar with the colour expected for that height. drawBars builds the planes from the
 * same table that holds the expected colours, so bar n of the picture belongs to entry n.
 */
import { expect, it } from 'vitest'
import { createCpuYuvRenderer } from '@/media/video/frames/cpu-renderer'
import { i420Layout } from '@/media/video/frames/i420'
import { createYuvRenderer } from '@/media/video/frames/yuv-renderer'

/** Colour bars, and what ffmpeg makes of them at that height. */
const BARS = new Map([
  [
    480,
    [
      { yuv: [180, 128, 128], rgb: [191, 191, 191] },
      { yuv: [162, 44, 142], rgb: [192, 192, 1] },
      { yuv: [131, 156, 44], rgb: [0, 191, 190] },
      { yuv: [112, 72, 58], rgb: [0, 191, 0] },
      { yuv: [84, 184, 198], rgb: [191, 0, 192] },
      { yuv: [65, 100, 212], rgb: [191, 0, 1] },
      { yuv: [35, 212, 114], rgb: [0, 1, 192] },
    ],
  ],
  [
    720,
    [
      { yuv: [179, 127, 127], rgb: [188, 191, 188] },
      { yuv: [174, 43, 130], rgb: [188, 201, 4] },
      { yuv: [159, 137, 43], rgb: [14, 210, 186] },
      { yuv: [155, 53, 45], rgb: [13, 222, 3] },
      { yuv: [59, 191, 197], rgb: [174, 0, 183] },
      { yuv: [47, 110, 204], rgb: [172, 0, 0] },
      { yuv: [27, 207, 120], rgb: [0, 0, 180] },
    ],
  ],
])
/**
 * Seven bars give a width of 140. Chroma has half that width, which leaves ten samples a bar, so
 * its middle is far from the blending at the edges.
 */
const BAR_WIDTH = 20

function drawBars(height: number, create: typeof createYuvRenderer) {
  const bars = BARS.get(height)!
  const width = bars.length * BAR_WIDTH
  const { planes, bytes } = i420Layout(width, height)
  const data = new Uint8Array(bytes)
  // The column, scaled by the number of bars, selects the bar at any plane width: column 45 of 140
  // gives 45 * 7 / 140 = 2.25, and column 22 of a chroma row of 70 gives 2.2, both bar 2. Rows are
  // taken to follow each other without padding.
  for (const [index, plane] of planes.entries())
    for (let at = 0; at < plane.width * plane.height; at++)
      data[plane.offset + at] =
        bars[Math.floor(((at % plane.width) * bars.length) / plane.width)]!.yuv[index]!
  const canvas = document.createElement('canvas')
  const renderer = create(canvas)
  // The second frame takes the way of all later ones.
  for (let frame = 0; frame < 2; frame++) renderer.draw({ width, height, data })
  // A canvas with a WebGL context gives no 2D one, hence the copy. It is made in the same task as
  // the drawing, because a WebGL buffer may be emptied once the page has been painted.
  const copy = new OffscreenCanvas(width, height).getContext('2d')!
  copy.drawImage(canvas, 0, 0)
  // Samples x = 10, 30, up to 130 in the middle row, and leaves out alpha.
  const drawn = bars.map((_, bar) => [
    ...copy.getImageData((bar + 0.5) * BAR_WIDTH, height / 2, 1, 1).data.subarray(0, 3),
  ])
  renderer.dispose()
  return { kind: renderer.kind, drawn, expected: bars.map(({ rgb }) => rgb) }
}

it.each([
  [480, 'webgl', createYuvRenderer],
  [720, 'webgl', createYuvRenderer],
  [480, 'cpu', createCpuYuvRenderer],
  [720, 'cpu', createCpuYuvRenderer],
] as const)('draws colour bars of %d rows like ffmpeg, by %s', (height, way, create) => {
  const { kind, drawn, expected } = drawBars(height, create)
  // Keeps a WebGL case from passing with a picture that was drawn another way.
  expect(kind).toBe(way)
  const differences = drawn.flatMap((colour, bar) =>
    colour.map((value, channel) => Math.abs(value - expected[bar]![channel]!)),
  )
  expect(Math.max(...differences)).toBeLessThanOrEqual(3)
})
