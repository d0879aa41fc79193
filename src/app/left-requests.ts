import { localStorageKeys } from '@/platform/local-storage'
import { REQUEST_NOTE_PREFIX } from '@/stores/knocks/request-notes'

/** Sends the requests for direct chats that closed pages have left. Mostly there are none. */
export async function sendLeftRequests(options: { hasNode: boolean }): Promise<void> {
  if (!localStorageKeys(REQUEST_NOTE_PREFIX).length) return
  await (await import('@/stores/knocks/direct-chat-invite')).sendLeftRequests(options)
}
