import { useTimeoutFn } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { fileRefsOf, FILES_PER_STEP, isDeletedIn } from '../files/attached-files'
import { FileSlots, loadFileSlots } from '../files/lazy-file-slots'

/** If the files take longer than this, their messages are shown without them. */
const WAIT_MS = 1000

const fileIdsOf = (messages: readonly MessageRow[]): string[] =>
  messages.flatMap((message) => fileRefsOf(message).slice(0, FILES_PER_STEP))

/**
 * Follows `source`, but takes new messages only once their files and stickers can be drawn. A row
 * would otherwise grow just after it has been placed, and a deleted picture's row would flash.
 */
export function useWhenFilesLoaded<Window extends { items: readonly MessageRow[] }>(
  source: Readonly<Ref<Window>>,
  empty: Window,
): ComputedRef<Window> {
  const fileIds = computed(() => fileIdsOf(source.value.items))
  const records = useFileMetadata(fileIds)
  const hasSlots = computed(() => {
    const needsSlots = fileIds.value.length || source.value.items.some((row) => row.stickerMeta)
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
  return computed((before = empty) => (isReady.value || isOverdue.value ? source.value : before))
}

/** Returns the ids of the deleted files among those of the given messages. */
export function useDeletedFiles(
  chatId: string,
  messages: Readonly<Ref<readonly MessageRow[]>>,
): ComputedRef<ReadonlySet<string>> {
  const fileIds = computed(() => fileIdsOf(messages.value))
  const records = useFileMetadata(fileIds)
  return computed((before) => {
    const ids = new Set(fileIds.value.filter((id) => isDeletedIn(chatId, records.get(id))))
    return before?.size === ids.size && [...ids].every((id) => before.has(id)) ? before : ids
  })
}
