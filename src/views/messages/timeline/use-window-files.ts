import { useTimeoutFn } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { fileRefsOf, FILES_PER_STEP, isDeletedIn } from '../files/attached-files'
import { FileSlots, loadFileSlots } from '../files/lazy-file-slots'

/** If the files take longer than this, their messages are shown without them. */
const WAIT_MS = 1000

export interface WindowFiles<Window> {
  /**
   * The loaded messages, but new ones only once their files and stickers can be drawn. A row would
   * otherwise grow just after it has been placed, and a deleted picture's row would flash.
   */
  drawable: ComputedRef<Window>
  deletedFileIds: ComputedRef<ReadonlySet<string>>
}

/** Follows the files that the loaded messages of a chat show. */
export function useWindowFiles<Window extends { items: readonly MessageRow[] }>(
  chatId: string,
  loaded: Readonly<Ref<Window>>,
  empty: Window,
): WindowFiles<Window> {
  const fileIds = computed(() =>
    loaded.value.items.flatMap((message) => fileRefsOf(message).slice(0, FILES_PER_STEP)),
  )
  const records = useFileMetadata(fileIds)
  const hasSlots = computed(() => {
    const needsSlots = fileIds.value.length || loaded.value.items.some((row) => row.stickerMeta)
    return !needsSlots || FileSlots.value !== undefined
  })
  const isReady = computed(
    () => hasSlots.value && fileIds.value.every((id) => records.isLoaded(id)),
  )
  const isOverdue = shallowRef(false)
  const deadline = useTimeoutFn(() => (isOverdue.value = true), WAIT_MS, { immediate: false })

  watch(
    isReady,
    (ready) => {
      isOverdue.value = false
      if (ready) return deadline.stop()
      deadline.start()
      loadFileSlots().catch(logError('[FileMessage] The components did not load:'))
    },
    { immediate: true },
  )
  return {
    drawable: computed((before = empty) =>
      isReady.value || isOverdue.value ? loaded.value : before,
    ),
    deletedFileIds: computed((before = new Set()) => {
      const ids = new Set(fileIds.value)
      const deleted = [...ids].filter((id) => isDeletedIn(chatId, records.get(id)))
      // Messages that have just left the window are still drawn for a moment.
      const next = new Set([...before].filter((id) => !ids.has(id)).concat(deleted))
      return before.size === next.size && deleted.every((id) => before.has(id)) ? before : next
    }),
  }
}
