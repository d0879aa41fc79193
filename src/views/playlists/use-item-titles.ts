/*
 * Derives the titles from the chat's messages, the file metadata and the list of blocked people. A
 * message item takes two steps: its message must be found before its first file is known and that
 * file's metadata can be requested. Everything meets in one computed map, where a missing key
 * means that file metadata is still loading.
 */
import { computed, type ComputedRef } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { CollectionItem } from '@/client/collections-client'
import { displayTitleOf } from '@/files/describe/info-blocks'
import { translate } from '@/locales'
import { isPersonBlocked } from '@/stores/blocked-list'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { getMessagePreview } from '@/text/previews'
import { shownFileName } from '@/text/shown-file-name'
import { ifAttachedTo, isDeletedIn } from '../messages/files/attached-files'
import { useMessages } from '../messages/parts/use-messages'

const MAX_MESSAGE_CHARS = 80

/** Returns the titles of a list's items by key. An item whose title is still loading has none. */
export function useItemTitles(
  chat: string,
  items: () => readonly CollectionItem[],
): ComputedRef<ReadonlyMap<string, string>> {
  const ofType = (type: string) => items().filter(({ pointer }) => pointer.y === type)
  // The callback returns the id of the first message item that `find` does not know yet, or
  // undefined once none is missing. With m1 found and m2 not, it returns m2.
  const findMessage = useMessages(
    chat,
    (find) => ofType('message').find(({ pointer }) => find(pointer.i) === undefined)?.pointer.i,
  )
  const firstFileOf = (messageId: string) => findMessage(messageId)?.fileRefs?.[0]

  // A message that is not found yet contributes no file; its file joins the request once the
  // message is there.
  const files = useFileMetadata(
    computed(() =>
      items().flatMap(({ pointer: { y, i } }) => (y === 'file' ? i : (firstFileOf(i) ?? []))),
    ),
    computed(() => items().map(({ pointer }) => pointer.c ?? chat)),
  )

  /** Returns what the chat list would say of a message without text, such as the name of its file. */
  function previewOf(message: MessageRow): string {
    const file = ifAttachedTo(message, files.get(message.fileRefs?.[0] ?? ''))
    // A deleted file is withheld, so its row no longer supplies a name to the preview.
    return getMessagePreview(message, file?.isDeleted ? undefined : file, translate)
  }

  // The order of the checks matters: deletion is reported even for a blocked sender, and blocking
  // is checked before the words are read, so they stay hidden.
  function titleOf({ pointer }: CollectionItem): string | undefined {
    if (pointer.y !== 'file') {
      const message = findMessage(pointer.i)
      if (message?.isDeleted) return translate('message_item.deleted')
      if (isPersonBlocked(message?.senderAvatarId)) return translate('blocked.message_hidden')
      const words = message?.content.trim().slice(0, MAX_MESSAGE_CHARS)
      const file = firstFileOf(pointer.i)
      if (!words && file) {
        if (!files.isLoaded(file)) return undefined
        // The timeline does not show a message that has lost its only file.
        const isOnlyFile = message?.fileRefs?.length === 1
        if (isOnlyFile && isDeletedIn(chat, files.get(file)))
          return translate('message_item.deleted')
      }
      // Each `||` also skips an empty string: empty words lead to the preview, and an empty
      // preview or a message not found leads to the general title.
      return words || (message && previewOf(message)) || translate('collections.message')
    }
    // Keeps a file that is still loading apart from one that has loaded without a row, which is
    // titled as unavailable below.
    if (!files.isLoaded(pointer.i)) return undefined
    const file = files.get(pointer.i)
    if (file?.isDeleted) return translate('file_message.deleted')
    if (!file) return translate('collections.unavailable_file')
    return shownFileName(displayTitleOf(file.info, file.name))
  }

  return computed(
    () =>
      new Map(
        items().flatMap((item) => {
          const title = titleOf(item)
          return title === undefined ? [] : [[item.key, title] as const]
        }),
      ),
  )
}
