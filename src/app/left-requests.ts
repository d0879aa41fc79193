import { localStorageKeys } from '@/platform/local-storage'
import { REQUEST_NOTE_PREFIX } from '@/stores/knocks/request-notes'

/**
 * Sends those requests for direct chats again that were unanswered when their page was closed.
 * Loads the code for it only if there are any.
 */
export async function sendLeftRequests(options: { hasNode: boolean }): Promise<void> {
  if (!localStorageKeys(REQUEST_NOTE_PREFIX).length) return
  await (await import('@/stores/knocks/direct-chat-invite')).sendLeftRequests(options)
}
