/*
 * Wraps the player's methods in place, so that a video element in the page loads the same file and
 * mirrors what the player does. Calls go through to the original methods, while the player's
 * events start, pause and reposition the element. Depending on `way`, each new picture is sent as
 * raw data, drawn on the page's canvas, or left to the element itself, which then sits behind the
 * page.
 */
import type { ShellRect, ShellZoom } from '@/media/shell/types'
import type { YuvFrame } from '@/media/video/frames/i420'
import type { PictureWay } from './player'

/** Either face of the player, after `installShell` has put it into the page. */
interface PagePlayer {
  play(...args: unknown[]): Promise<unknown>
  stop(): Promise<unknown>
  place?(rect: ShellRect): Promise<unknown>
  view?(zoom: ShellZoom): Promise<unknown>
  onEvent(listener: (event: { kind: string; playing?: boolean; timeMs?: number }) => void): unknown
  notePicture(): Promise<void>
}

/**
 * Shows the pictures of the stand-in player's video, with a muted video element that follows it. Runs
 * in the app's page, so it can use nothing else from this module.
 */
export function followWithPictures({ way }: { way: PictureWay }): void {
  const desktop = Reflect.get(globalThis, 'kivVideo') as PagePlayer | undefined
  const shell = Reflect.get(globalThis, 'kivShell') as { plugin(name: string): PagePlayer }
  const player = desktop ?? shell.plugin('KivVideo')
  // Must be copied before the methods are replaced below; otherwise the new `play` would call
  // itself without end.
  const original = { ...player }
  // The pictures of a foreign video can be read only this way.
  const video = Object.assign(document.createElement('video'), {
    muted: true,
    crossOrigin: 'anonymous',
  })
  const frameListeners = new Set<(frame: YuvFrame) => void>()
  const textureListeners = new Set<() => void>()

  let isPlaying = false

  const listenWith =
    <Listener>(listeners: Set<Listener>) =>
    (listener: Listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    }

  async function sendFrame(): Promise<void> {
    const frame = new VideoFrame(video)
    const { width, height } = frame.visibleRect!
    const data = new Uint8Array(frame.allocationSize())
    await frame.copyTo(data)
    // A `VideoFrame` holds on to decoder memory until it is closed. Its size is read and its data
    // copied first, because a closed frame offers neither.
    frame.close()
    for (const listen of frameListeners) listen({ width, height, data })
  }

  function drawOnCanvas(): void {
    const canvas = document.querySelector<HTMLCanvasElement>('[data-kiv-shell-canvas]')
    if (!canvas) return
    Object.assign(canvas, { width: video.videoWidth, height: video.videoHeight })
    canvas.getContext('2d')!.drawImage(video, 0, 0)
    for (const listen of textureListeners) listen()
  }

  function onPicture(): void {
    if (way === 'frames') void sendFrame()
    if (way === 'texture') drawOnCanvas()
    // The browser calls back once per registration, so each picture has to ask for the next.
    video.requestVideoFrameCallback(onPicture)
  }
  video.requestVideoFrameCallback(onPicture)
  video.addEventListener('loadeddata', () => {
    if (way === 'surface') void player.notePicture()
  })

  const style = (styles: Partial<CSSStyleDeclaration>) => Object.assign(video.style, styles)
  const moveTo = ({ x, y, width, height }: ShellRect) =>
    style({ left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` })
  style({ position: 'fixed', inset: '0', width: '100%', height: '100%', zIndex: '-1' })
  style({ objectFit: 'contain', background: 'black' })

  // Changes the existing object, so code that already holds the player gets the new methods too.
  Object.assign(player, {
    video: true,
    frames: way !== 'surface',
    onFrame: listenWith(frameListeners),
    onTexture: listenWith(textureListeners),
    async play(...args: unknown[]) {
      const answer = await original.play(...args)
      const [first, rect] = args as [string | { url: string }, ShellRect]
      if (answer === false) return answer
      video.src = typeof first === 'string' ? first : first.url
      // The "playing" event may arrive while `original.play` is still awaited, before the element
      // has a source. Its attempt to play then comes to nothing and is made up for here.
      if (isPlaying) video.play().catch(() => {})
      if (way === 'surface') document.documentElement.append(video)
      if (desktop) moveTo(rect)
      return answer
    },
    stop() {
      // Dropping the attribute alone would leave the old file loaded; `load` makes the element let
      // go of it.
      video.removeAttribute('src')
      video.load()
      video.remove()
      return original.stop()
    },
    ...(original.place && {
      place(rect: ShellRect) {
        moveTo(rect)
        return original.place!(rect)
      },
    }),
    ...(original.view && {
      view(zoom: ShellZoom) {
        const { scale, x, y, pivotX, pivotY } = zoom
        // CSS applies the scale first, around the pivot, and then the shift. With a pivot at 100,
        // a scale of 2 and a shift of 10, a point at 150 lands at 100 + 50 × 2 + 10 = 210.
        style({
          transformOrigin: `${pivotX}px ${pivotY}px`,
          transform: `translate(${x}px, ${y}px) scale(${scale})`,
        })
        return original.view!(zoom)
      },
    }),
  })
  player.onEvent(({ kind, playing, timeMs = 0 }) => {
    // Other kinds of event leave the state alone, yet still bring the element in line with it
    // below.
    if (kind === 'playing') isPlaying = playing === true
    if (!isPlaying) video.pause()
    // The file may not be there yet.
    else if (video.paused) video.play().catch(() => {})
    // Small drift is tolerated, since each seek would interrupt the pictures. For a report of 5000
    // ms, an element at 4.7 s stays where it is, and one at 4.5 s jumps to 5 s.
    if (kind === 'position' && Math.abs(video.currentTime * 1000 - timeMs) > 400)
      video.currentTime = timeMs / 1000
  })
}
