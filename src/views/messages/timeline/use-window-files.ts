import { computed, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { fileRefsOf, FILES_PER_STEP, isDeletedIn } from '../files/attached-files'
import { loadFileSlots } from '../files/lazy-file-slots'

/** Holds the file records of a timeline's loaded messages, so that a row has them when it is drawn. */
export function useWindowFiles(chatId: string, messages: () => readonly MessageRow[]) {
  const fileIds = computed(() =>
    messages().flatMap((message) => fileRefsOf(message).slice(0, FILES_PER_STEP)),
  )
  const records = useFileMetadata(fileIds)

  const hasComponents = shallowRef(false)
  watch(
    () => fileIds.value.length > 0,
    async (hasFiles) => {
      if (!hasFiles) return
      await loadFileSlots().catch(logError('[FileMessage] The components did not load:'))
      hasComponents.value = true
    },
    { immediate: true },
  )

  return {
    deletedFileIds: computed<ReadonlySet<string>>((before) => {
      const ids = new Set(fileIds.value.filter((id) => isDeletedIn(chatId, records.get(id))))
      return before?.size === ids.size && [...ids].every((id) => before.has(id)) ? before : ids
    }),
    /** Whether the rows with files can be drawn at their final height. */
    areFilesReady: () => fileIds.value.every((id) => hasComponents.value && records.isLoaded(id)),
  }
}
