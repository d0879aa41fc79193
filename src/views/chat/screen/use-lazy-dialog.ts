import { type Ref, ref, watch } from 'vue'
import { suspendReadMarksWhile } from '@/shell/suspend-read-marks'

/**
 * For lazy-loaded dialogs: returns a ref that turns true when the dialog first opens and then stays
 * true. Also marks timelines as covered while it is open.
 */
export function useLazyDialog(name: string, isOpen: Ref<boolean>): Ref<boolean> {
  const isWanted = ref(false)
  watch(isOpen, (open) => (isWanted.value ||= open), { immediate: true })
  suspendReadMarksWhile(name, () => isOpen.value)
  return isWanted
}
