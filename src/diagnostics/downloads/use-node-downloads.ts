import { onScopeDispose, shallowRef } from 'vue'
import type { ViewValues } from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'

type DownloadEntry = ViewValues['downloads']['downloads'][number]

/** Follows the files that the local node downloads by itself. */
export function useNodeDownloads() {
  const node = nodeFacade()
  /** Undefined until the first state has arrived. */
  const rows = shallowRef<readonly DownloadEntry[]>()
  const isSupported = shallowRef(false)
  const read = (): void => void (isSupported.value = node?.supports('downloads') ?? false)
  read()
  if (node) {
    onScopeDispose(node.onAnnounced(read))
    // The node may come back as another version.
    onScopeDispose(node.onReopen(read))
    if (isSupported.value)
      onScopeDispose(
        node.watch('downloads', {}, ({ downloads }) => (rows.value = downloads), {
          origin: 'auto',
        }),
      )
  }
  return { rows, isSupported }
}
