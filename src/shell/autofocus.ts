import type { Directive } from 'vue'
import { isTouchDevice } from '@/platform/window/is-touch-device'

type Focusable = Pick<HTMLElement, 'focus'>

const MAX_FRAMES = 30

/**
 * Focuses an element if nothing else has the focus. Does nothing on a phone, where the keyboard
 * must not open by itself.
 */
export function focusIfIdle(element: Focusable, frames = MAX_FRAMES): void {
  if (isTouchDevice() || document.activeElement !== document.body) return
  element.focus({ preventScroll: true })
  // At start-up, Ionic's containers render their content a few frames after it is mounted.
  if (frames && document.activeElement === document.body)
    requestAnimationFrame(() => focusIfIdle(element, frames - 1))
}

/** `v-autofocus`: focuses the element when it appears, or when the given condition turns true. */
export const vAutofocus: Directive<HTMLElement, boolean | undefined> = {
  mounted: (element, { value = true }) => value && focusIfIdle(element),
  updated: (element, { value, oldValue }) => value && !oldValue && focusIfIdle(element),
}
