/*
 * Takes pictures from the desktop shell and brings them to the current canvas. Frames go through a
 * pacer, which hands over the newest one at a refresh, and a renderer made for that canvas draws
 * it. Textures only report that a picture exists; nothing is drawn for them here. The canvas can
 * change or be absent while frames keep coming, and `stop` ends the subscriptions, the pacing and
 * the renderer together.
 */
import { onShellFrame, onShellTexture } from '../../shell/shell-player'
import { createFramePacer } from './frame-pacer'
import type { FrameRenderer, YuvFrame } from './i420'
import { createYuvRenderer } from './yuv-renderer'

const FRAME_STATS_EVERY = 300

/** By this attribute, a shell that draws on the page's canvas itself finds it. */
const CANVAS_MARK = 'data-kiv-shell-canvas'

/** Draws the pictures that the desktop shell sends. `onPicture` is called for the first one. */
export class FramePipeline {
  /**
   * The pacer calls these as plain functions. The browser's two would throw if they were called as
   * methods of another object.
   */
  readonly #pacer = createFramePacer({
    schedule: requestAnimationFrame,
    cancel: cancelAnimationFrame,
    draw: (frame: YuvFrame) => this.#draw(frame),
  })
  readonly #removers: (() => void)[]
  readonly #startedAt = performance.now()
  #canvas: HTMLCanvasElement | null = null
  #renderer: FrameRenderer | undefined
  /** A paused video sends no other, so a new canvas shows this one. */
  #latest: YuvFrame | undefined
  #drawingMs = 0
  #hasFailed = false

  constructor(onPicture: () => void) {
    // Shared by both sources, so a texture after a frame does not announce a second first picture.
    let hasPicture = false
    const notePicture = (): void => {
      if (!hasPicture) onPicture()
      hasPicture = true
    }
    this.#removers = [
      onShellTexture(notePicture),
      onShellFrame((frame) => {
        notePicture()
        this.#pacer.push(frame)
      }),
    ]
  }

  setCanvas(canvas: HTMLCanvasElement | null): void {
    // Setting the same canvas again must not throw away its renderer.
    if (canvas === this.#canvas) return
    this.#renderer?.dispose()
    // A renderer is bound to its canvas, so the next draw makes a new one.
    this.#renderer = undefined
    this.#canvas?.removeAttribute(CANVAS_MARK)
    this.#canvas = canvas
    canvas?.setAttribute(CANVAS_MARK, '')
    if (canvas && this.#latest) this.#pacer.push(this.#latest)
  }

  stop(): void {
    for (const remove of this.#removers) remove()
    this.#pacer.stop()
    // Disposes the renderer and takes the mark off; with null no frame is pushed again.
    this.setCanvas(null)
  }

  #draw(frame: YuvFrame): void {
    // Kept even without a canvas, so that one set later has something to show.
    this.#latest = frame
    if (!this.#canvas) return
    const startedAt = performance.now()
    try {
      // Made only when a frame is drawn, so a canvas that gets no frames is given no drawing
      // context from here.
      this.#renderer ??= this.#createRenderer(this.#canvas)
      this.#renderer.draw(frame)
    } catch (error) {
      // One warning is enough, as each later frame tries again and could fail in the same way.
      if (!this.#hasFailed)
        console.warn(
          '[Кино] кадр не нарисован на холсте: звук и управление идут без картинки',
          error,
        )
      this.#hasFailed = true
    }
    this.#drawingMs += performance.now() - startedAt
    this.#logStats(frame)
  }

  #createRenderer(canvas: HTMLCanvasElement): FrameRenderer {
    const renderer = createYuvRenderer(canvas)
    console.info(`[Кино] рисовальщик кадров: ${renderer.kind}`)
    return renderer
  }

  #logStats({ width, height }: YuvFrame): void {
    const { arrived, drawn, skipped } = this.#pacer.stats()
    // The pacer counts a frame before it draws it, so `drawn` is at least 1 here and can be
    // divided by.
    if (drawn % FRAME_STATS_EVERY) return
    // 300 frames that arrived in 12,000 ms give 25 per second.
    const perSecond = (arrived * 1000) / (performance.now() - this.#startedAt)
    const meanMs = (this.#drawingMs / drawn).toFixed(1)
    console.info(
      `[Кино] кадры ${width}×${height}: нарисовано ${drawn}, в секунду ${perSecond.toFixed(1)}, ` +
        `пропущено ${skipped}, на кадр ${meanMs} мс`,
    )
  }
}
