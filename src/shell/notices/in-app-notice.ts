import { computed, shallowRef } from 'vue'
import type { InAppNotice } from '@/chat/ports'

export const MAX_NOTICES = 3
export const NOTICE_TTL_MS = 4000

/** A card that tells of new messages in one chat. */
interface Card extends InAppNotice {
  /** The messages that the card stands for. It shows the newest. */
  keys: readonly string[]
}

/** Oldest first, at most one for each chat. */
const rows = shallowRef<readonly Card[]>([])
const timers = new Map<string, ReturnType<typeof setTimeout>>()

/** The cards for messages in chats that are not on screen, shown while the user looks at the app. */
export const inAppNotice = {
  state: computed(() => rows.value.map((card) => ({ ...card, count: card.keys.length }))),

  show(notice: InAppNotice): void {
    const known = rows.value.find(({ chatId }) => chatId === notice.chatId)
    if (known) {
      const row = { ...notice, keys: [...known.keys, notice.key] }
      rows.value = rows.value.map((each) => (each === known ? row : each))
    } else {
      const all = [...rows.value, { ...notice, keys: [notice.key] }]
      for (const { chatId } of all.slice(0, -MAX_NOTICES)) stopTimer(chatId)
      rows.value = all.slice(-MAX_NOTICES)
    }
    stopTimer(notice.chatId)
    timers.set(
      notice.chatId,
      setTimeout(() => inAppNotice.dismiss(notice.chatId), NOTICE_TTL_MS),
    )
  },

  /** Replaces the text of the chat's card, without showing the card for longer. */
  correct(chatId: string, preview: string): void {
    rows.value = rows.value.map((row) => (row.chatId === chatId ? { ...row, preview } : row))
  },

  /** Stops counting messages that were deleted, and dismisses the cards that show one of them. */
  forget(deleted: readonly string[]): void {
    for (const { chatId, key: shown, keys } of rows.value) {
      const kept = keys.filter((key) => !deleted.includes(key))
      if (deleted.includes(shown)) inAppNotice.dismiss(chatId)
      else if (kept.length < keys.length)
        rows.value = rows.value.map((row) => (row.chatId === chatId ? { ...row, keys: kept } : row))
    }
  },

  dismiss(chatId: string): void {
    stopTimer(chatId)
    rows.value = rows.value.filter((row) => row.chatId !== chatId)
  },
}

function stopTimer(chatId: string): void {
  clearTimeout(timers.get(chatId))
  timers.delete(chatId)
}
