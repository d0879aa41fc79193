import { nextTick, watch } from 'vue'

/** Moves the focus to the Send button when a recording is locked, since its own button is covered. */
export function useFocusOnLock(isLocked: () => boolean, sendTestId: string): void {
  watch(
    isLocked,
    async (locked) => {
      if (!locked) return
      await nextTick()
      document.querySelector<HTMLElement>(`[data-testid=${sendTestId}]`)?.focus()
    },
    { immediate: true, flush: 'post' },
  )
}
