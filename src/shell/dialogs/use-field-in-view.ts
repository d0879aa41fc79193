import { useElementSize } from '@vueuse/core'
import { watch } from 'vue'

/** Keeps the focused field in view when the keyboard that it opened makes a dialog's content lower. */
export function useFieldInView(scroller: () => HTMLElement | null | undefined): void {
  const { height } = useElementSize(scroller)
  watch(height, (now, before) => {
    if (now < before)
      scroller()
        ?.querySelector('input:focus, select:focus, textarea:focus')
        ?.scrollIntoView({ block: 'nearest' })
  })
}
