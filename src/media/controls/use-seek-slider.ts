/*
 * Turns pointer and key input into seeks and describes the slider to assistive technology. It
 * keeps no position of its own: handlers pass a target to `seek`, and the slider moves once
 * `position` reports the change.
 */
import { computed, type ComputedRef } from 'vue'
import { mediaTimeText } from './media-time-text'

const KEY_STEP_SECONDS = 5

export interface SeekSliderOptions {
  /** In seconds; 0 while unknown, which disables the slider. */
  duration: () => number
  /** In seconds. */
  position: () => number
  seek: (seconds: number) => void
}

/** Attributes and listeners that make an element a slider over a track's time. Use `v-bind`. */
export function useSeekSlider({
  duration,
  position,
  seek,
}: SeekSliderOptions): ComputedRef<Record<string, unknown>> {
  function seekTo({ currentTarget, clientX }: PointerEvent): void {
    if (!(currentTarget instanceof HTMLElement)) return
    const { left, width } = currentTarget.getBoundingClientRect()
    // 50 px into a slider 200 px wide is a quarter, so 30 s of a 120 s track. A width of 0 would
    // divide by zero.
    if (width) seek(within((clientX - left) / width) * duration())
  }

  function onPointerdown(event: PointerEvent): void {
    if (event.button || !event.isPrimary || !(event.currentTarget instanceof HTMLElement)) return
    // Capture keeps moves coming when the pointer leaves the element, and tells `onPointermove` a
    // drag from mere hovering. The browser ends it when the pointer is released.
    event.currentTarget.setPointerCapture(event.pointerId)
    seekTo(event)
  }

  function onPointermove(event: PointerEvent): void {
    const target = event.currentTarget
    if (target instanceof HTMLElement && target.hasPointerCapture(event.pointerId)) seekTo(event)
  }

  function onKeydown(event: KeyboardEvent): void {
    const targets: Record<string, number> = {
      ArrowLeft: position() - KEY_STEP_SECONDS,
      ArrowDown: position() - KEY_STEP_SECONDS,
      ArrowRight: position() + KEY_STEP_SECONDS,
      ArrowUp: position() + KEY_STEP_SECONDS,
      Home: 0,
      End: duration(),
    }
    const target = Object.hasOwn(targets, event.key) ? targets[event.key] : undefined
    if (target === undefined) return
    event.preventDefault()
    event.stopPropagation()
    // At 3 s, ArrowLeft asks for -2 and gets 0.
    seek(Math.min(duration(), Math.max(0, target)))
  }

  // Whole seconds keep the attributes from being rebuilt at each fraction of a second.
  const length = computed(() => Math.floor(duration()))
  const second = computed(() => Math.floor(position()))
  return computed(() => {
    const slider = {
      role: 'slider',
      'aria-valuemin': 0,
      'aria-valuemax': length.value,
      'aria-valuenow': second.value,
      'aria-valuetext': mediaTimeText(second.value),
    }
    // A track shorter than one second also counts as 0 and gets neither focus nor listeners.
    if (!length.value) return { ...slider, 'aria-disabled': true }
    return { ...slider, tabindex: 0, onPointerdown, onPointermove, onKeydown }
  })
}

/**
 * A captured pointer can be beyond either end, which gives fractions below 0 or above 1.
 */
const within = (fraction: number): number => Math.min(1, Math.max(0, fraction))
