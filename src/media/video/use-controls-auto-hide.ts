import { type MaybeRefOrGetter, type Ref, shallowRef, toValue, watch } from 'vue'

export const CONTROLS_HIDE_FINE_MS = 3000
export const CONTROLS_HIDE_TOUCH_MS = 20_000

export interface ControlsAutoHide {
  readonly hidden: Readonly<Ref<boolean>>
  /** Shows the controls, and starts the wait anew. */
  readonly poke: () => void
  /** Keeps the controls visible until it is called with false. */
  readonly hold: (isHeld: boolean) => void
  /** Shows hidden controls, and hides visible ones at once. */
  readonly toggle: () => void
  /** Ends the hiding for good. */
  readonly stop: () => void
}

/** Hides a player's controls once nothing has happened for `delay` milliseconds. */
export function useControlsAutoHide(
  active: MaybeRefOrGetter<boolean>,
  delay: MaybeRefOrGetter<number> = CONTROLS_HIDE_FINE_MS,
): ControlsAutoHide {
  const hidden = shallowRef(false)
  let isHeld = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function show(): void {
    clearTimeout(timer)
    hidden.value = false
  }

  function poke(): void {
    show()
    if (toValue(active) && !isHeld) timer = setTimeout(() => (hidden.value = true), toValue(delay))
  }

  const stopWatching = watch(() => toValue(active), poke, { immediate: true, flush: 'sync' })

  return {
    hidden,
    poke,
    hold(held) {
      isHeld = held
      poke()
    },
    toggle() {
      if (!toValue(active)) return
      if (hidden.value) return poke()
      clearTimeout(timer)
      hidden.value = true
    },
    stop() {
      stopWatching()
      show()
    },
  }
}
