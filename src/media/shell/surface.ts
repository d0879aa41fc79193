import type { ShellRect, ShellZoom } from './types'

const NOWHERE: ShellRect = { x: 0, y: 0, width: 0, height: 0 }

let findSurface: (() => ShellRect) | null = null

/** Sets the function that finds where the desktop shell should draw a video. */
export function setShellSurfaceProvider(provider: (() => ShellRect) | null): void {
  findSurface = provider
}

export const shellSurfaceRect = (): ShellRect => findSurface?.() ?? NOWHERE

/** How far the media viewer's picture is zoomed and moved. */
interface PictureView {
  scale: number
  x: number
  y: number
}

/** Returns where a zoomed picture lies that fills `stage` at 100 %. */
export function zoomedStageRect({ scale, x, y }: PictureView, stage: ShellRect): ShellRect {
  const [width, height] = [stage.width * scale, stage.height * scale]
  return {
    x: stage.x + stage.width / 2 + x - width / 2,
    y: stage.y + stage.height / 2 + y - height / 2,
    width,
    height,
  }
}

/** Returns the same for the phone's player, or null if the stage has no size. */
export const shellZoomFor = ({ scale, x, y }: PictureView, stage?: ShellRect): ShellZoom | null =>
  stage && stage.width > 0 && stage.height > 0
    ? {
        scale,
        x,
        y,
        pivotX: stage.x + stage.width / 2,
        pivotY: stage.y + stage.height / 2,
      }
    : null

export const sameShellZoom = (a: ShellZoom | null, b: ShellZoom | null): boolean =>
  a === b ||
  (a !== null &&
    b !== null &&
    (['scale', 'x', 'y', 'pivotX', 'pivotY'] as const).every((field) => a[field] === b[field]))
