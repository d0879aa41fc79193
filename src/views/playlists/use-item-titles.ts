import { computed, type ComputedRef, onScopeDispose, shallowReactive, watch } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { CollectionItem } from '@/client/collections-client'
import { displayTitleOf } from '@/files/describe/info-blocks'
import { translate } from '@/locales'
import { watchTable } from '@/storage/db/watch-table'
import { useChatStore } from '@/stores/chat'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { shownFileName } from '@/text/shown-file-name'
import { messageById } from '../messages/parts/reply-text'

const MAX_MESSAGE_CHARS = 80

/** Returns the titles of a list's items by key. An item whose title is still loading has none. */
export function useItemTitles(
  chat: string,
  items: () => readonly CollectionItem[],
): ComputedRef<ReadonlyMap<string, string>> {
  const ofType = (type: string) => items().filter(({ pointer }) => pointer.y === type)
  const files = useFileMetadata(
    computed(() => ofType('file').map(({ pointer }) => pointer.i)),
    computed(() => ofType('file').map(({ pointer }) => pointer.c ?? chat)),
  )

  const messages = shallowReactive(new Map<string, MessageRow | undefined>())
  watch(
    () => ofType('message'),
    async (found) => {
      for (const { pointer } of found) {
        if (messages.has(pointer.i)) continue
        messages.set(pointer.i, undefined)
        await readMessage(pointer.i)
      }
    },
    { immediate: true },
  )
  onScopeDispose(
    watchTable('messagesView', (changed = [...messages.keys()]) => {
      for (const id of changed) if (messages.has(id)) void readMessage(id)
    }),
  )

  async function readMessage(id: string): Promise<void> {
    messages.set(id, await messageById(useChatStore().facade, chat, id))
  }

  function titleOf({ pointer }: CollectionItem): string | undefined {
    if (pointer.y !== 'file') {
      const message = messages.get(pointer.i)
      if (message?.isDeleted) return translate('message_item.deleted')
      return message?.content.trim().slice(0, MAX_MESSAGE_CHARS) || translate('collections.message')
    }
    if (!files.isLoaded(pointer.i)) return undefined
    const file = files.get(pointer.i)
    if (!file || file.isDeleted) return translate('collections.unavailable_file')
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
