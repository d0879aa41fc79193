import { writeLocalStorage, readLocalStorageJson } from '@/platform/local-storage'
import type { RowPosition } from '@/stores/feed-intent'

const keyOf = (chatId: string): string => `kiv-scroll:${chatId}`

export const mayRecordScrollMemory = (list: {
  chatId: string
  placementDone: boolean
  onScreen: boolean
}): boolean => Boolean(list.chatId) && list.placementDone && list.onScreen

/** Returns the saved scroll position of a chat, or undefined if there is no valid one. */
export function loadScrollMemory(chatId: string): RowPosition | undefined {
  const { messageId, offset } = (readLocalStorageJson(keyOf(chatId)) ?? {}) as Record<
    string,
    unknown
  >
  return typeof messageId === 'string' && typeof offset === 'number'
    ? { messageId, offset }
    : undefined
}

/** Saves a chat's scroll position. Undefined clears it, so the chat opens at its newest row. */
export const saveScrollMemory = (chatId: string, position: RowPosition | undefined): void =>
  writeLocalStorage(keyOf(chatId), position && JSON.stringify(position))
