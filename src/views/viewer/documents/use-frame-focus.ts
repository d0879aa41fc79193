import { useEventListener, useTimeoutFn } from '@vueuse/core'
import type { Ref } from 'vue'

/** How long a press counts as recent in `navigator.userActivation`, plus a margin. */
const RECENT_PRESS_MS = 5300
/** The page learns of a press in a frame a little after it has lost the focus. */
const NOTICE_MS = 300

/**
 * Takes the focus back from a frame that took it without being pressed. A browser's PDF reader does so
 * to report a broken document, and Escape would then no longer reach the viewer.
 *
 * The page does not see the events in the frame, only that there was a press somewhere in the last
 * five seconds. So it waits until its own last press no longer counts.
 */
export function useFrameFocus(frame: Readonly<Ref<HTMLElement | null>>): void {
  let pressedAt = performance.now() // The viewer has just been opened.
  let isTab = false
  useEventListener(
    window,
    ['pointerdown', 'pointerup', 'keydown'],
    (event: Event) => {
      pressedAt = performance.now()
      isTab = event instanceof KeyboardEvent && event.key === 'Tab'
    },
    { capture: true },
  )

  const hasFocus = () => frame.value !== null && document.activeElement === frame.value
  const { start } = useTimeoutFn(
    () => {
      if (hasFocus() && !navigator.userActivation.isActive)
        frame.value?.closest<HTMLElement>('[role=dialog]')?.focus({ preventScroll: true })
    },
    () => Math.max(NOTICE_MS, pressedAt + RECENT_PRESS_MS - performance.now()),
    { immediate: false },
  )
  useEventListener(window, 'blur', () => {
    if (hasFocus() && !isTab) start()
  })
}
