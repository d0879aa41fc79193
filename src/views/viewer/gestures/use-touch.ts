/*
 * Turns the touches on the content into one gesture at a time: a swipe, a pan or a pinch. Each
 * finger that lands or lifts starts the gesture afresh from the fingers that remain, and moves are
 * measured against what was recorded then. Pans and pinches write to the zoom, while swipes move
 * the track and, once finished, may page to a neighbour. Fingers that began on controls are left
 * out throughout.
 */
import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref } from 'vue'
import type { ViewerZoom } from '../zoom/use-zoom'
import { clampPan, type Point, type ZoomBounds, type ZoomView, zoomTo } from '../zoom/zoom-rules'
import { describeTouches, logGesture } from './log-gesture'
import { EDGE_RESISTANCE, SLIDE_GAP_PX, swipeStep } from './swipe-rules'
import type { Track } from './use-track'

export interface GestureDeps {
  content: Readonly<Ref<HTMLElement | null>>
  zoom: ViewerZoom
  /** Whether the current item is one that zooms: a picture or a video. */
  canZoom: () => boolean
  hasNeighbour: (step: -1 | 1) => boolean
  goBy: (step: -1 | 1) => void
}

/** What the viewer's fingers are doing. Everything that needs the layout is read at the start. */
type Gesture =
  | {
      kind: 'pinch'
      span: number
      middle: Point
      centre: Point
      view: ZoomView
      bounds: ZoomBounds
    }
  | { kind: 'pan'; from: Point; view: ZoomView; bounds: ZoomBounds }
  | { kind: 'swipe'; from: Point; startedAt: number; travel: number; isRunning: boolean }

const SHELL_BAR = '.lightbox-shell-bar'

/** What handles its own touches and presses. */
export const CONTROLS = `video, input, ${SHELL_BAR}`

const pointOf = ({ clientX: x, clientY: y }: Touch): Point => ({ x, y })

/** Pages by swipes, zooms by pinches, and moves a zoomed picture. */
export function useTouch(deps: GestureDeps & { track: Track }): void {
  const { content, zoom, canZoom, hasNeighbour, goBy, track } = deps
  /** The fingers that began on the content, rather than on a player's own controls. */
  const own = new Set<number>()
  let gesture: Gesture | undefined

  const ownTouches = ({ touches }: TouchEvent): Touch[] =>
    [...touches].filter(({ identifier }) => own.has(identifier))

  // Drops the old gesture and picks the next by the number of fingers. When one finger of a pinch
  // lifts, the other goes on as a pan if the picture is still zoomed. Two fingers on an item that
  // does not zoom leave no gesture.
  function begin(touches: readonly Touch[], event: TouchEvent): void {
    const [first, second] = touches
    // A second finger can interrupt a running swipe, whose slides would otherwise stay displaced.
    if (gesture?.kind === 'swipe' && gesture.isRunning) track.settle()
    gesture = undefined
    if (!first) return
    if (!second) {
      const from = pointOf(first)
      gesture = zoom.isZoomed.value
        ? { kind: 'pan', from, view: zoom.view.value, bounds: zoom.measure() }
        : { kind: 'swipe', from, startedAt: event.timeStamp, travel: 0, isRunning: false }
    } else if (canZoom()) {
      const { left, top, width, height } = content.value!.getBoundingClientRect()
      const centre = { x: left + width / 2, y: top + height / 2 }
      const fingers = pinchOf(first, second, centre)
      gesture = { kind: 'pinch', ...fingers, centre, view: zoom.view.value, bounds: zoom.measure() }
      logGesture('щипок', describeTouches(event.touches, own))
    }
  }

  function onStart(event: TouchEvent): void {
    const controls = event.target instanceof Element && event.target.closest(CONTROLS)
    // A finger belongs to where it began. Identifiers can be used again, so one that lands on
    // controls is also removed from the set.
    for (const { identifier } of event.changedTouches)
      if (controls) own.delete(identifier)
      else own.add(identifier)
    const place = !controls ? 'кадре' : controls.matches(SHELL_BAR) ? 'полосе' : 'видео'
    logGesture(`начало на ${place}`, describeTouches(event.touches, own))
    if (!controls) begin(ownTouches(event), event)
  }

  function onMove(event: TouchEvent): void {
    const [first, second] = ownTouches(event)
    if (!gesture || !first) return
    if (gesture.kind === 'swipe') return swipe(gesture, pointOf(first), event)
    event.preventDefault()
    // The view from the start of the gesture, not the last one drawn, so that clamped moves do not
    // add up to a drift.
    const { view, bounds } = gesture
    if (gesture.kind === 'pan') {
      const { x, y } = pointOf(first)
      const moved = { x: view.x + x - gesture.from.x, y: view.y + y - gesture.from.y }
      zoom.set(clampPan({ scale: view.scale, ...moved }, bounds), false)
    } else if (second) {
      const { span, middle } = pinchOf(first, second, gesture.centre)
      // Fingers that spread from 100 to 150 pixels apart turn scale 2 into 3. The 1 avoids a
      // division by zero when both began on the same point.
      const scale = (view.scale * span) / (gesture.span || 1)
      zoom.set(zoomTo(view, scale, bounds, gesture.middle, middle), false)
    }
  }

  function swipe(swiped: Gesture & { kind: 'swipe' }, { x, y }: Point, event: TouchEvent): void {
    const [dx, dy] = [x - swiped.from.x, y - swiped.from.y]
    const hasOthers = hasNeighbour(1) || hasNeighbour(-1)
    if (zoom.scale.value !== 1 || !hasOthers) return
    // A swipe starts only when it is clearly sideways: 30 across and 20 down is not enough, 31 is.
    // Once running, it may bend freely.
    if (!swiped.isRunning && Math.abs(dx) <= 1.5 * Math.abs(dy)) return
    event.preventDefault()
    Object.assign(swiped, { isRunning: true, travel: dx })
    // Without a neighbour on that side the slides follow at a fraction, so 100 pixels of finger
    // move them by 35.
    track.move(hasNeighbour(dx > 0 ? -1 : 1) ? dx : dx * EDGE_RESISTANCE)
  }

  function onEnd(event: TouchEvent): void {
    // `delete` returns true only for a finger in the set, so this both forgets the lifted fingers
    // and picks out the own ones.
    const ended = [...event.changedTouches].filter(({ identifier }) => own.delete(identifier))
    if (!ended.length) return
    const finished = gesture
    if (finished?.kind === 'swipe' && finished.isRunning) {
      // Cleared before `begin`, which would otherwise settle the track a second time.
      gesture = undefined
      void finishSwipe(finished.travel, event.timeStamp - finished.startedAt)
    }
    begin(ownTouches(event), event)
  }

  async function finishSwipe(travel: number, elapsedMs: number): Promise<void> {
    const width = content.value?.clientWidth ?? 0
    const step = swipeStep({ travel, elapsedMs, width })
    if (step && hasNeighbour(step)) {
      // With a width of 400 and a travel of -100, the step is 1 and the track moves to -100 + 416
      // = 316, where the new item was already lying.
      goBy(step)
      // The new item takes the place under the finger, and glides on from there.
      track.move(travel + step * (width + SLIDE_GAP_PX))
      // Vue has to draw the new slides before the glide begins.
      await nextTick()
    }
    track.settle()
  }

  useEventListener(content, 'touchstart', onStart, { passive: true })
  // Not passive, because `onMove` calls `preventDefault` to keep the browser from scrolling or
  // zooming.
  useEventListener(content, 'touchmove', onMove, { passive: false })
  useEventListener(content, ['touchend', 'touchcancel'], onEnd)
}

/**
 * The middle is measured from the given centre, not from the window's corner.
 */
function pinchOf(first: Touch, second: Touch, centre: Point): { span: number; middle: Point } {
  const [a, b] = [pointOf(first), pointOf(second)]
  return {
    span: Math.hypot(a.x - b.x, a.y - b.y),
    middle: { x: (a.x + b.x) / 2 - centre.x, y: (a.y + b.y) / 2 - centre.y },
  }
}
