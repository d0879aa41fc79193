import { logError } from '@/base/errors'
import { localStorageKeys } from '@/platform/local-storage'
import { onTabClosed } from '@/platform/tabs/closed-tabs'
import { REQUEST_NOTE_PREFIX } from '@/stores/knocks/request-notes'

/**
 * Sends those requests for direct chats again that were unanswered when their page was closed, now and
 * whenever another tab closes.
 */
export function followLeftRequests(options: { hasNode: boolean }): void {
  const send = () => void sendLeft(options).catch(logError('[App] requests of closed pages:'))
  send()
  onTabClosed(send)
}

/** Loads the code for it only if there are any. */
async function sendLeft(options: { hasNode: boolean }): Promise<void> {
  if (!localStorageKeys(REQUEST_NOTE_PREFIX).length) return
  await (await import('@/stores/knocks/direct-chat-invite')).sendLeftRequests(options)
}
