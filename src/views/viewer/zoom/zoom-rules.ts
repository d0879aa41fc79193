export const LIGHTBOX_MIN_ZOOM = 0.5
export const LIGHTBOX_MAX_ZOOM = 5
export const LIGHTBOX_ZOOM_STEP = 0.25
export const LIGHTBOX_WHEEL_STEP = 0.1

export interface Point {
  x: number
  y: number
}

/** How far a picture is zoomed and moved. `x` and `y` are pixels from the centre of the content. */
export interface ZoomView extends Point {
  /** 1 fits the picture into the content. */
  scale: number
}

/** The sizes that limit a movement: of the unzoomed picture, and of the content around it. */
export interface ZoomBounds {
  picture: { width: number; height: number } | undefined
  content: { width: number; height: number }
}

export const FITTED: ZoomView = { scale: 1, x: 0, y: 0 }

export const clampScale = (scale: number): number =>
  Math.round(Math.min(Math.max(scale, LIGHTBOX_MIN_ZOOM), LIGHTBOX_MAX_ZOOM) * 100) / 100

/** Keeps the edges of a zoomed picture outside the content, or centres it where it is smaller. */
export function clampPan({ scale, x, y }: ZoomView, { picture, content }: ZoomBounds): ZoomView {
  const clamp = (value: number, size: number | undefined, room: number): number => {
    const limit = size === undefined ? Infinity : Math.max(0, (size * scale - room) / 2)
    // Adding 0 turns -0 into 0.
    return Math.round(Math.min(Math.max(value, -limit), limit)) + 0
  }
  return {
    scale,
    x: clamp(x, picture?.width, content.width),
    y: clamp(y, picture?.height, content.height),
  }
}

/**
 * Zooms to a scale so that what lay under `from` at the start lies under `to`. Both points are
 * relative to the centre of the content.
 */
export function zoomTo(
  start: ZoomView,
  target: number,
  bounds: ZoomBounds,
  from: Point = FITTED,
  to: Point = from,
): ZoomView {
  const scale = clampScale(target)
  if (scale <= 1) return { ...FITTED, scale }
  const ratio = scale / start.scale
  const x = to.x - (from.x - start.x) * ratio
  const y = to.y - (from.y - start.y) * ratio
  return clampPan({ scale, x, y }, bounds)
}
