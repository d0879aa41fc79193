import { type Ref, ref, watch } from 'vue'
import { coverTimelines } from '@/shell/covering'

/** For a dialog whose code is fetched when it is first opened, and which then stays. */
export function useLateDialog(name: string, isOpen: Ref<boolean>): Ref<boolean> {
  const isWanted = ref(false)
  watch(isOpen, (open) => (isWanted.value ||= open), { immediate: true })
  coverTimelines(name, () => isOpen.value)
  return isWanted
}
