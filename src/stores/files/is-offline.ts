import { useChatStore } from '../chat'

/**
 * Whether no file can arrive, nor anybody tell who has it: there is no network, or no relay can be reached. For a
 * chat, the relays of other pools do not count.
 */
export function isOffline(chatId?: string): boolean {
  const store = useChatStore()
  return !navigator.onLine || (chatId ? store.isOutOfReach(chatId) : store.isDisconnected)
}
