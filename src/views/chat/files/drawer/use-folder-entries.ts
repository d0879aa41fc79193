/*
 * Watches the `files` collection of the current chat and looks up the media types of its files. A
 * change of chat ends the old watch and starts a new one, and each delivery of entries triggers a
 * new lookup.
 */
import { shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import { useChatStore } from '@/stores/chat'
import { chatFileDescriptions } from '@/stores/files/file-descriptions'
import { collectionOwnerDid } from '@/stores/pins/message-pins'
import type { FolderEntry } from './folder-listing'

const FOLDER_COLLECTION_NAME = 'files'

const logFailure = logError('[CollectionFolderPanel] The folder could not be read:')

/** Follows the folder collection of a chat, for as long as `chatId` returns one. */
export function useFolderEntries(chatId: () => string | undefined) {
  const { facade } = useChatStore()
  /** Undefined while the entries are loading. */
  const entries = shallowRef<readonly FolderEntry[]>()
  const isUnread = shallowRef(false)
  const mimeById = shallowRef<ReadonlyMap<string, string>>(new Map())

  watch(
    chatId,
    async (chat, _, onCleanup) => {
      if (!chat) return
      // Belongs to one chat. The cleanup is registered before the first `await`, so it also
      // reaches a run that has no watch to stop yet.
      const run: { isOver?: true; stop?: () => void } = {}
      onCleanup(() => {
        run.isOver = true
        run.stop?.()
      })
      entries.value = undefined
      isUnread.value = false
      try {
        const owner = await collectionOwnerDid(facade, chat)
        // The chat may have changed during the wait. A watch started now would never be stopped,
        // as the cleanup has already run.
        if (run.isOver) return
        if (!owner) throw new Error('The creator of the chat is not known')
        const place = { chat, owner, name: FOLDER_COLLECTION_NAME }
        run.stop = facade.watch('collection', place, ({ values }) => (entries.value = values), {
          origin: 'auto',
        })
      } catch (error) {
        logFailure(error)
        if (!run.isOver) isUnread.value = true
      }
    },
    { immediate: true },
  )

  watch(entries, async (delivered) => {
    const chat = chatId()
    if (!chat || !delivered?.length) return
    const files = await chatFileDescriptions(chat, { includeParts: true }).catch(logFailure)
    // A slow lookup must not overwrite the types of a newer delivery.
    if (files && entries.value === delivered)
      mimeById.value = new Map(files.map(({ id, mime }) => [id, mime]))
  })

  return { entries, isUnread, mimeById }
}
