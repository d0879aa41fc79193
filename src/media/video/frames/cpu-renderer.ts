/*
 * Converts planar YUV frames to RGBA in plain code and puts them on a 2D canvas. The renderer
 * checks a frame, keeps one pixel buffer for as long as the size stays the same, and lets the
 * conversion fill it. The conversion itself checks nothing: it relies on an even size and on data
 * of the matching length.
 */
import {
  type FrameRenderer,
  i420Layout,
  isDrawableFrame,
  LIMITED_RANGE,
  type YuvFrame,
  yuvMatrixFor,
  yuvToRgbRows,
} from './i420'

const { black, lumaSpan, neutral, chromaSpan } = LIMITED_RANGE

/** Draws frames without WebGL. */
export function createCpuYuvRenderer(canvas: HTMLCanvasElement): FrameRenderer {
  const context = canvas.getContext('2d')
  let pixels: ImageData | undefined
  return {
    kind: 'cpu',
    draw(frame) {
      if (!context || !isDrawableFrame(frame)) return
      const { width, height } = frame
      // The pixel buffer must match the canvas, and setting a canvas size clears it, so both
      // change only with the frame size.
      if (!pixels || canvas.width !== width || canvas.height !== height) {
        Object.assign(canvas, { width, height })
        pixels = context.createImageData(width, height)
      }
      convertFrame(frame, pixels.data)
      context.putImageData(pixels, 0, 0)
    },
    dispose() {
      pixels = undefined
    },
  }
}

/** `out` clamps and rounds what is written to it. */
export function convertFrame({ width, height, data }: YuvFrame, out: Uint8ClampedArray): void {
  const [, u, v] = i420Layout(width, height).planes
  const [[, , redV], [, greenU, greenV], [, blueU]] = yuvToRgbRows(yuvMatrixFor(height))
  const [lumaScale, chromaScale] = [255 / lumaSpan, 255 / chromaSpan]
  let to = 0
  for (let row = 0; row < height; row++) {
    let luma = row * width
    // Two rows share one row of colour: rows 2 and 3 both read chroma row 1.
    let chroma = (row >> 1) * u.width
    // Two neighbours share their colour.
    for (const end = luma + width; luma < end; chroma++) {
      // The stored 240 becomes (240 - 128) * 255 / 224 = 127.5, the same scale as the light.
      const cb = (data[u.offset + chroma]! - neutral) * chromaScale
      const cr = (data[v.offset + chroma]! - neutral) * chromaScale
      const red = cr * redV
      const green = cb * greenU + cr * greenV
      const blue = cb * blueU
      // An odd width would make the last pair run into the next row.
      for (const pairEnd = luma + 2; luma < pairEnd; luma++) {
        const light = (data[luma]! - black) * lumaScale
        out[to] = light + red
        out[to + 1] = light + green
        out[to + 2] = light + blue
        out[to + 3] = 255
        to += 4
      }
    }
  }
}
