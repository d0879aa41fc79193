import { createCanvas, loadImage } from '@/platform/canvas'

const FRAMES_KEPT = 200

const frames = new Map<string, Map<number, Promise<HTMLCanvasElement>>>()

/**
 * Returns a picture's first frame, reduced until its shorter side is at most `side` pixels. Frames
 * are shared, because a small file can decode to hundreds of megabytes and appear in every row.
 */
export function firstFrame(src: string, side: number): Promise<HTMLCanvasElement> {
  const sizes = frames.get(src) ?? new Map<number, Promise<HTMLCanvasElement>>()
  const frame = sizes.get(side) ?? drawReduced(src, side)
  frames.set(src, sizes.set(side, frame))
  frame.catch(() => sizes.delete(side))
  const [oldest] = frames.keys()
  if (oldest && frames.size > FRAMES_KEPT) frames.delete(oldest)
  return frame
}

async function drawReduced(src: string, side: number): Promise<HTMLCanvasElement> {
  const image = await loadImage(src)
  const scale = Math.min(1, side / Math.min(image.width, image.height))
  // A very long, thin picture is squeezed, so that its shape cannot defeat the limit.
  const reduce = (length: number) => Math.min(Math.ceil(length * scale), side * 4)
  const context = createCanvas(reduce(image.width), reduce(image.height))
  context.drawImage(image, 0, 0, context.canvas.width, context.canvas.height)
  return context.canvas
}
