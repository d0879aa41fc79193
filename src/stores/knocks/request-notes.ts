import { shallowRef, triggerRef } from 'vue'
import { localStorageKeys, writeLocalStorage } from '@/platform/local-storage'

/** Starts the localStorage key of the note of an own request that nobody has answered yet. */
export const REQUEST_NOTE_PREFIX = 'kiv-sending-request:'

const LINK_PREFIX = 'kiv-invited-by-link:'
const invitedByLink = shallowRef(
  new Set(localStorageKeys(LINK_PREFIX).map((key) => key.slice(LINK_PREFIX.length))),
)

/** Whether the other person of a direct chat can only come by the link, since the request was refused. */
export const isInvitedByLink = (chatId: string): boolean => invitedByLink.value.has(chatId)

export function noteInvitedByLink(chatId: string, isSo: boolean): void {
  writeLocalStorage(LINK_PREFIX + chatId, isSo ? '1' : undefined)
  if (isSo) invitedByLink.value.add(chatId)
  else invitedByLink.value.delete(chatId)
  triggerRef(invitedByLink)
}
