import { onScopeDispose, readonly, type Ref, ref } from 'vue'
import { currentNodeGate } from '@/client/node/current-node'

/** Shorter interruptions, such as a restart of the node, are not worth a word. */
const AWAY_AFTER_MS = 5000

/** Whether the local node has been out of reach for a while. Always false without one. */
export function useNodeAway(): Readonly<Ref<boolean>> {
  const isAway = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = currentNodeGate()?.onChange(({ kind }) => {
    if (kind === 'connecting') timer ??= setTimeout(() => (isAway.value = true), AWAY_AFTER_MS)
    else {
      clearTimeout(timer)
      timer = undefined
      isAway.value = false
    }
  })
  if (stop)
    onScopeDispose(() => {
      clearTimeout(timer)
      stop()
    })
  return readonly(isAway)
}
