import { shallowRef, watch } from 'vue'
import type { ViewValues } from '@/client/contract/types'
import { chatContract } from '@/stores/chat/chat-contract'
import { useSupported } from '@/stores/chat/use-supported'

type DownloadEntry = ViewValues['downloads']['downloads'][number]

/** Follows the files that the local node downloads by itself. */
export function useNodeDownloads() {
  /** Undefined until the first state has arrived. */
  const rows = shallowRef<readonly DownloadEntry[]>()
  const isSupported = useSupported('downloads')
  watch(
    isSupported,
    (supported, _, onCleanup) => {
      if (!supported) return
      const show = ({ downloads }: ViewValues['downloads']) => void (rows.value = downloads)
      onCleanup(chatContract().watch('downloads', {}, show, { origin: 'auto' }))
    },
    { immediate: true },
  )
  return { rows, isSupported }
}
