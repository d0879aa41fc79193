import { onScopeDispose, shallowReactive, watch } from 'vue'
import { RecentMap } from '@/base/recent-map'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { watchTable } from '@/storage/db/watch-table'
import { useChatStore } from '@/stores/chat'
import { loadedMessage } from '@/stores/chat/loaded-messages'
import { messageById } from './reply-text'

/** Returns null for a message that does not exist, and undefined while it is not known. */
export type FindMessage = (id: string) => MessageRow | null | undefined

/**
 * What was fetched last, by chat and message id. It is shown until a new fetch completes, so that a component that
 * is built again, as rows are while scrolling, keeps its height.
 */
const recent = new RecentMap<string, MessageRow | null>(200)

/**
 * Finds messages of a chat, also those outside the loaded part of its timeline. These are fetched one after
 * another, and again whenever they change. `nextMissing` returns the id of the next one to fetch.
 */
export function useMessages(
  chatId: string,
  nextMissing: (find: FindMessage) => string | undefined,
): FindMessage {
  const { facade } = useChatStore()
  const fetched = shallowReactive(new Map<string, MessageRow | null>())
  /** The latest fetch of each message. An earlier one may return what is outdated. */
  const fetches = new Map<string, Promise<MessageRow | undefined>>()
  const find: FindMessage = (id) => loadedMessage(chatId, id) ?? fetched.get(id)

  async function fetch(id: string): Promise<void> {
    const key = `${chatId} ${id}`
    const known = recent.get(key)
    if (known !== undefined && !fetched.has(id)) fetched.set(id, known)
    const fetching = messageById(facade, chatId, id)
    fetches.set(id, fetching)
    const found = (await fetching) ?? null
    if (fetches.get(id) !== fetching) return
    recent.set(key, found)
    fetched.set(id, found)
  }

  watch(
    () => nextMissing(find),
    (id) => {
      if (id !== undefined) void fetch(id)
    },
    { immediate: true },
  )
  onScopeDispose(
    watchTable('messagesView', (changed = [...fetches.keys()]) => {
      for (const id of changed) if (fetches.has(id)) void fetch(id)
    }),
  )
  return find
}
