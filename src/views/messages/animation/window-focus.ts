import { readonly, shallowRef } from 'vue'

const isFocused = shallowRef(true)
let isTracked = false

/** Whether the window is visible and has the focus. Stays true until `trackWindowFocus` is called. */
export const windowFocused = readonly(isFocused)

/** Starts updating `windowFocused`. Repeated calls do nothing. */
export function trackWindowFocus(): void {
  if (isTracked || typeof document === 'undefined') return
  isTracked = true
  isFocused.value = document.hasFocus()
  window.addEventListener('focus', () => (isFocused.value = true))
  window.addEventListener('blur', () => (isFocused.value = false))
  document.addEventListener('visibilitychange', () => {
    isFocused.value = !document.hidden && document.hasFocus()
  })
}
