import { computed, type ComputedRef } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { fileRefsOf, isDeletedIn } from './attached-files'

/**
 * Whether nothing is left of a message, because it had no text and all its files were deleted. The timeline
 * does not show such a message.
 */
export function useIsEmptied(message: () => MessageRow | null | undefined): ComputedRef<boolean> {
  const fileRefs = computed(() => {
    const row = message()
    return row && !row.content.trim() ? fileRefsOf(row) : []
  })
  const files = useFileMetadata(fileRefs)
  return computed(() => {
    const { chatId = '' } = message() ?? {}
    return (
      fileRefs.value.length > 0 && fileRefs.value.every((id) => isDeletedIn(chatId, files.get(id)))
    )
  })
}
