import { usePreferredReducedMotion } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import {
  idleGlide,
  type Direction,
  glideImpulse,
  kineticStep,
  TAP_DISTANCE,
} from '../../rules/kinetics'
import type { Timeline } from '../use-timeline'

const GLIDE_MS = 200
const FIRST_FRAME_MS = 16
const LONGEST_FRAME_MS = 64

const easeInOut = (time: number): number => (1 - Math.cos(Math.PI * Math.min(1, time))) / 2

/**
 * Animates the timeline's scroll position, one movement at a time. The browser's smooth scrolling
 * is not used, because it heads for a fixed offset while rows are measured and loaded on the way.
 */
export function useGlides({ scroller }: Pick<Timeline, 'scroller'>) {
  const motion = usePreferredReducedMotion()
  /** Frames do not run in a hidden tab, so an animation would never end there. */
  const isInstant = (): boolean => motion.value === 'reduce' || document.hidden
  let kinetics = idleGlide
  /** The distance that a glide by pages has left to cover. */
  let pageDistance = 0
  /** The part of a pixel that the scroll offset could not take. */
  let remainder = 0
  let cancel: (() => void) | undefined

  /** Calls `step` once per frame until it returns false. Resolves to false if it was cancelled. */
  function animate(step: (dtMs: number) => boolean): Promise<boolean> {
    cancel?.()
    return new Promise((resolve) => {
      let previous: number | undefined
      let frame = requestAnimationFrame(function onFrame(now) {
        const dtMs = previous === undefined ? FIRST_FRAME_MS : now - previous
        previous = now
        if (step(Math.min(dtMs, LONGEST_FRAME_MS))) frame = requestAnimationFrame(onFrame)
        else end(true)
      })
      function end(hasArrived: boolean): void {
        cancelAnimationFrame(frame)
        cancel = undefined
        resolve(hasArrived)
      }
      cancel = () => end(false)
    })
  }

  /** Returns false if the end of the loaded rows stopped the movement. */
  function scrollBy(distance: number): boolean {
    if (!scroller.value) return false
    const whole = Math.round(distance + remainder)
    remainder += distance - whole
    const before = scroller.value.scrollTop
    scroller.value.scrollTop = before + whole
    return !whole || scroller.value.scrollTop !== before
  }

  /** Eases toward a target whose remaining distance is measured again in every frame. */
  async function glideTo(remaining: () => number, move: (by: number) => void): Promise<boolean> {
    if (isInstant()) {
      move(remaining())
      return true
    }
    let elapsed = 0
    return animate((dtMs) => {
      const before = easeInOut(elapsed / GLIDE_MS)
      elapsed += dtMs
      move((remaining() * (easeInOut(elapsed / GLIDE_MS) - before)) / (1 - before))
      return elapsed < GLIDE_MS
    })
  }

  /** Glides by a distance, which adds to what an unfinished glide has left. */
  function glideBy(distance: number): void {
    kinetics = idleGlide
    pageDistance += distance
    void glideTo(
      () => pageDistance,
      (by) => {
        pageDistance -= by
        scrollBy(by)
      },
    )
  }

  /** Pushes the view as an arrow key does. `isRepeat` means that the key is held down. */
  function push(direction: Direction, isRepeat: boolean): void {
    if (isInstant()) return void scrollBy(direction * TAP_DISTANCE)
    const isMoving = kinetics !== idleGlide
    if (!isMoving) finishGlides()
    // Repeats add no impulse, or the keyboard's repeat rate would decide the speed.
    kinetics = isRepeat ? { ...kinetics, held: direction } : glideImpulse(kinetics, direction)
    if (!isMoving) void animate(coast)
  }

  function coast(dtMs: number): boolean {
    const { state, delta } = kineticStep(kinetics, dtMs)
    const hasMoved = scrollBy(delta)
    kinetics = state.held || (state.velocity && hasMoved) ? state : idleGlide
    return kinetics !== idleGlide
  }

  function stopGlides(): void {
    cancel?.()
    kinetics = idleGlide
    pageDistance = 0
  }

  /** Stops every movement. A glide by pages lands at its target first. */
  function finishGlides(): void {
    if (pageDistance) scrollBy(pageDistance)
    stopGlides()
  }

  onScopeDispose(stopGlides)

  return {
    glideTo,
    glideBy,
    push,
    /** Call when the arrow key is released. The view then coasts to a stop. */
    release(): void {
      if (kinetics.held) kinetics = { ...kinetics, held: 0 }
    },
    stopGlides,
    finishGlides,
  }
}
