import { onScopeDispose, readonly, type Ref, ref } from 'vue'
import { nodeFacade } from '@/client/node/current-node'

/** Whether the local node was stopped in the middle of an account import. */
export function useImportIncomplete(): Readonly<Ref<boolean>> {
  const isIncomplete = ref(false)
  const stop = nodeFacade()?.watch(
    'profile',
    {},
    ({ importIncomplete = false }) => (isIncomplete.value = importIncomplete),
    { origin: 'auto' },
  )
  if (stop) onScopeDispose(stop)
  return readonly(isIncomplete)
}
