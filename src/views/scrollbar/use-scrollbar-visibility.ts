import { refAutoReset } from '@vueuse/core'

export const SCROLLBAR_SHOW_MS = 1000

/** Keeps a scrollbar visible until a second after the user last scrolled. */
export function useScrollbarVisibility() {
  const scrollbarVisible = refAutoReset(false, SCROLLBAR_SHOW_MS)
  return { scrollbarVisible, noteUserScroll: (): void => void (scrollbarVisible.value = true) }
}
