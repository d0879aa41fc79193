import { shallowRef, triggerRef } from 'vue'
import { localStorageKeys, writeLocalStorage } from '@/platform/local-storage'

/** Starts the localStorage key of the note of an own request that nobody has answered yet. */
export const REQUEST_NOTE_PREFIX = 'kiv-sending-request:'

const invitedByLink = notedChats('kiv-invited-by-link:')
const refused = notedChats('kiv-refused-request:')
const refusedByBlock = notedChats('kiv-blocked-request:')
const unanswered = notedChats('kiv-unanswered-request:')

/** Whether the other person of a direct chat can only come by the link, since the request was refused. */
export const isInvitedByLink = invitedByLink.has
export const noteInvitedByLink = invitedByLink.note

/** Whether the request for a direct chat was refused, and the person has no link either. */
export const isRequestRefused = refused.has
/** Whether the person has told that they refused it because they have blocked the user. */
export const isRefusedByBlock = refusedByBlock.has
export function noteRequestRefused(chatId: string, isRefused: boolean, isByBlock = false): void {
  refused.note(chatId, isRefused)
  refusedByBlock.note(chatId, isByBlock)
}

/** Whether the request for a direct chat is no longer repeated, although nobody has answered it. */
export const isRequestUnanswered = unanswered.has
export const noteRequestUnanswered = unanswered.note

/** A set of chat ids in localStorage. */
function notedChats(prefix: string) {
  const read = () => new Set(localStorageKeys(prefix).map((key) => key.slice(prefix.length)))
  const ids = shallowRef(read())
  // Only the tab that has sent a request learns what has become of it.
  globalThis.addEventListener?.('storage', ({ key }) => {
    if (!key || key.startsWith(prefix)) ids.value = read()
  })
  return {
    has: (chatId: string): boolean => ids.value.has(chatId),
    note: (chatId: string, isSo: boolean): void => {
      writeLocalStorage(prefix + chatId, isSo ? '1' : undefined)
      if (isSo) ids.value.add(chatId)
      else ids.value.delete(chatId)
      triggerRef(ids)
    },
  }
}
