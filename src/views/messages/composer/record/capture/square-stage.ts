import { createCanvas, cropSquare } from '@/platform/canvas'
import { stopTracks } from './devices'

/** Side of the recorded square, in pixels. */
export const NOTE_SIDE = 480
const THUMBNAIL_SIDE = 240
const THUMBNAIL_QUALITY = 0.7
const FRAME_RATE = 30
const PROBE_SIDE = 16
const BLACK_LEVEL = 24
const MAX_BLACK_MS = 1500

/** Draws the centre square of a camera's picture on a canvas, from which it is recorded. */
export class SquareStage {
  /** The first good frame since `nextThumbnail`, as base64 JPEG without a `data:` prefix. */
  thumbnail: string | undefined
  #isMirrored = true
  readonly #player = document.createElement('video')
  readonly #context = createCanvas(NOTE_SIDE, NOTE_SIDE)
  #captured: MediaStream | undefined
  #stopFrames: () => void
  /** Set while `whenBright` waits. */
  #brightness: { resolve: () => void; firstFrameAt?: number } | undefined

  constructor(camera: MediaStream) {
    this.#player.muted = true
    this.#player.playsInline = true
    this.show(camera)
    this.#stopFrames = onEachFrame(this.#player, () => this.#drawFrame())
  }

  /** Changes the camera. The picture stands still until its first frame. */
  show(camera: MediaStream, isMirrored = true): void {
    this.#isMirrored = isMirrored
    this.#player.srcObject = new MediaStream(camera.getVideoTracks())
    this.#player.play().catch(() => {}) // Another `show` has followed.
  }

  /**
   * Resolves at the first frame that is not black, because cameras begin with some black ones. Stops
   * waiting 1.5 s after the first frame, and when the stage is closed.
   */
  whenBright(): Promise<void> {
    return new Promise((resolve) => {
      this.#brightness = { resolve }
    })
  }

  nextThumbnail(): void {
    this.thumbnail = undefined
  }

  capture(): MediaStream {
    this.#captured ??= this.#context.canvas.captureStream(FRAME_RATE)
    return this.#captured
  }

  close(): void {
    this.#stopFrames()
    this.#brightness?.resolve()
    stopTracks(this.#captured)
    this.#player.pause()
    this.#player.srcObject = null
  }

  #drawFrame(): void {
    const { videoWidth: width, videoHeight: height } = this.#player
    const side = Math.min(width, height)
    if (!side) return
    const context = this.#context
    context.setTransform(this.#isMirrored ? -1 : 1, 0, 0, 1, this.#isMirrored ? NOTE_SIDE : 0, 0)
    const [x, y] = [(width - side) / 2, (height - side) / 2]
    context.drawImage(this.#player, x, y, side, side, 0, 0, NOTE_SIDE, NOTE_SIDE)
    this.#checkBrightness()
    if (!this.#brightness) this.thumbnail ??= thumbnailOf(context.canvas)
  }

  #checkBrightness(): void {
    const waiting = this.#brightness
    if (!waiting) return
    const now = performance.now()
    waiting.firstFrameAt ??= now
    if (now - waiting.firstFrameAt < MAX_BLACK_MS && isBlack(this.#context.canvas)) return
    this.#brightness = undefined
    waiting.resolve()
  }
}

/** Calls back for each new frame of a video, and keeps doing so while the page is hidden. */
function onEachFrame(video: HTMLVideoElement, draw: () => void): () => void {
  const hasFrameCallback = 'requestVideoFrameCallback' in video
  let handle = 0
  const wait = (): void => {
    handle = hasFrameCallback ? video.requestVideoFrameCallback(next) : requestAnimationFrame(next)
  }
  const next = (): void => {
    wait()
    draw()
  }
  wait()
  // Hidden pages get no frame callbacks, and the recorded picture would freeze.
  const timer = setInterval(() => document.hidden && draw(), 1000 / FRAME_RATE)
  return () => {
    clearInterval(timer)
    if (hasFrameCallback) video.cancelVideoFrameCallback(handle)
    else cancelAnimationFrame(handle)
  }
}

function isBlack(picture: HTMLCanvasElement): boolean {
  try {
    const probe = createCanvas(PROBE_SIDE, PROBE_SIDE)
    probe.drawImage(picture, 0, 0, PROBE_SIDE, PROBE_SIDE)
    const { data } = probe.getImageData(0, 0, PROBE_SIDE, PROBE_SIDE)
    return data.every((value, index) => index % 4 === 3 || value <= BLACK_LEVEL)
  } catch {
    return false
  }
}

function thumbnailOf(picture: HTMLCanvasElement): string | undefined {
  try {
    const url = cropSquare(picture, THUMBNAIL_SIDE).toDataURL('image/jpeg', THUMBNAIL_QUALITY)
    return url.split(',')[1]
  } catch {
    return undefined
  }
}
