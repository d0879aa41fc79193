export const SWIPE_DISTANCE_RATIO = 0.2
/** In pixels per millisecond. */
export const SWIPE_VELOCITY = 0.5
export const EDGE_RESISTANCE = 0.35
export const SLIDE_GAP_PX = 16

export interface Swipe {
  /** How far the finger has moved to the right, in pixels. */
  travel: number
  elapsedMs: number
  /** The width of the content. */
  width: number
}

/** Returns where a finished swipe leads: 1 to the next item, -1 to the previous one, 0 nowhere. */
export function swipeStep({ travel, elapsedMs, width }: Swipe): -1 | 0 | 1 {
  const distance = Math.abs(travel)
  const speed = elapsedMs > 0 ? distance / elapsedMs : 0
  const isFarEnough = distance > width * SWIPE_DISTANCE_RATIO || speed > SWIPE_VELOCITY
  if (!width || !travel || !isFarEnough) return 0
  return travel < 0 ? 1 : -1
}
