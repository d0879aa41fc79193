import { onScopeDispose, shallowReactive, watch } from 'vue'
import { RecentMap } from '@/base/recent-map'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { StopWatch } from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'
import { watchTable } from '@/storage/db/watch-table'
import { useChatStore } from '@/stores/chat'
import { loadedMessage } from '@/stores/chat/loaded-messages'
import { watchView } from '@/stores/chat/watch-view'
import { fetchMessage } from './reply-text'

/** Returns null for a message that does not exist, and undefined while it is not known. */
export type FindMessage = (id: string) => MessageRow | null | undefined

/**
 * What was fetched last, by chat and message id. It is shown until a new fetch completes, so that a component that
 * is built again, as rows are while scrolling, keeps its height.
 */
const recent = new RecentMap<string, MessageRow | null>(200)

const MAX_FOLLOWED = 20
const RETRY_MS = 5000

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
    const fetching = fetchMessage(facade, chatId, id)
    fetches.set(id, fetching)
    try {
      const found = await fetching
      if (fetches.get(id) === fetching) take(id, found)
    } catch (error) {
      console.warn(`[useMessages] Message ${id} was not fetched:`, error)
      if (isGone || fetches.get(id) !== fetching) return
      // A busy device may only have taken too long. Until the next try, the others are fetched.
      if (!fetched.has(id)) fetched.set(id, null)
      setTimeout(() => isGone || void fetch(id), RETRY_MS)
    }
  }

  function take(id: string, found: MessageRow | null = null): void {
    recent.set(`${chatId} ${id}`, found)
    fetched.set(id, found)
  }

  let isGone = false
  const followed: StopWatch[] = []
  /**
   * A local node's messages change without any write to this page's database. Of a long list, only those that
   * were needed last are followed.
   */
  function follow(id: string): void {
    const place = { chat: chatId, limit: 1, around: id }
    const stop = watchView(facade, 'timeline', place, ({ messages }) =>
      take(
        id,
        messages.find((row) => row.id === id),
      ),
    )
    if (followed.push(stop) > MAX_FOLLOWED) followed.shift()!()
  }

  watch(
    () => nextMissing(find),
    (id) => {
      if (id === undefined) return
      const known = recent.get(`${chatId} ${id}`)
      if (known !== undefined) fetched.set(id, known)
      if (nodeFacade()) follow(id)
      else void fetch(id)
    },
    { immediate: true },
  )
  onScopeDispose(
    watchTable('messagesView', (changed = [...fetches.keys()]) => {
      for (const id of changed) if (fetches.has(id)) void fetch(id)
    }),
  )
  onScopeDispose(() => {
    isGone = true
    followed.forEach((stop) => stop())
  })
  return find
}
