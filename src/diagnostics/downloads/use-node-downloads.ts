import { onScopeDispose, shallowRef, watch } from 'vue'
import type { ViewValues } from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'

type DownloadEntry = ViewValues['downloads']['downloads'][number]

/** Follows the files that the local node downloads by itself. */
export function useNodeDownloads() {
  const node = nodeFacade()
  /** Undefined until the first state has arrived. */
  const rows = shallowRef<readonly DownloadEntry[]>()
  const isSupported = shallowRef(false)
  if (!node) return { rows, isSupported }

  const read = (): void => void (isSupported.value = node.supports('downloads'))
  read()
  onScopeDispose(node.onAnnounced(read))
  // The node may come back as another version.
  onScopeDispose(node.onReopen(read))
  watch(
    isSupported,
    (supported, _, onCleanup) => {
      if (!supported) return
      const show = ({ downloads }: ViewValues['downloads']) => void (rows.value = downloads)
      onCleanup(node.watch('downloads', {}, show, { origin: 'auto' }))
    },
    { immediate: true },
  )
  return { rows, isSupported }
}
