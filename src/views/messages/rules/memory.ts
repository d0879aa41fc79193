/*
 * Stores each chat's scroll position as JSON under its own key, and checks the field types when
 * reading it back.
 */
import { remember, rememberedJson } from '@/platform/memory'
import type { RowPosition } from '@/stores/intent'

const keyOf = (chatId: string): string => `kiv-scroll:${chatId}`

/**
 * An empty chat id is refused, since all such lists would share one key.
 */
export const mayRecordScrollMemory = (list: {
  chatId: string
  placementDone: boolean
  onScreen: boolean
}): boolean => Boolean(list.chatId) && list.placementDone && list.onScreen

/** Where the person left a chat. */
export function loadScrollMemory(chatId: string): RowPosition | undefined {
  // A null or undefined result becomes an empty object, so destructuring cannot throw and the type
  // checks then yield undefined.
  const { messageId, offset } = (rememberedJson(keyOf(chatId)) ?? {}) as Record<string, unknown>
  return typeof messageId === 'string' && typeof offset === 'number'
    ? { messageId, offset }
    : undefined
}

/** Without a position, the chat opens at its newest row. */
export const saveScrollMemory = (chatId: string, position: RowPosition | undefined): void =>
  remember(keyOf(chatId), position && JSON.stringify(position))
