import { clamp } from '@vueuse/core'

export type ScrollMetrics = Pick<Element, 'scrollTop' | 'scrollHeight' | 'clientHeight'>

/** The geometry of a scrollbar's thumb, in pixels. */
export interface ScrollThumb {
  top: number
  height: number
  /** How far the thumb can move along its track. */
  travel: number
  visible: boolean
}

export const MIN_THUMB_PX = 24
export const NO_THUMB: ScrollThumb = { top: 0, height: 0, travel: 0, visible: false }

export function scrollThumb(
  { scrollTop, scrollHeight, clientHeight }: ScrollMetrics,
  minThumb = MIN_THUMB_PX,
): ScrollThumb {
  const range = scrollHeight - clientHeight
  if (range <= 1 || clientHeight <= 0) return NO_THUMB
  const height = clamp(Math.round(clientHeight ** 2 / scrollHeight), minThumb, clientHeight)
  const travel = clientHeight - height
  return { top: Math.round(travel * clamp(scrollTop / range, 0, 1)), height, travel, visible: true }
}

/** Returns the scroll position after the thumb was dragged `deltaY` pixels from position `start`. */
export function dragScrollTop(
  start: number,
  deltaY: number,
  metrics: ScrollMetrics,
  minThumb = MIN_THUMB_PX,
): number {
  const range = metrics.scrollHeight - metrics.clientHeight
  if (range <= 0) return 0
  const travel = metrics.clientHeight - scrollThumb(metrics, minThumb).height
  return clamp(travel > 0 ? start + (deltaY * range) / travel : start, 0, range)
}
