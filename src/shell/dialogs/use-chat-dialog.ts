import { computed, shallowRef, watch } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'
import { useDialog } from './use-dialog'

export interface ChatDialog<Detail = void> {
  readonly isOpen: boolean
  /**
   * The live list row of the chat that the dialog was opened for. Undefined until the first
   * opening, so render a lazily loaded dialog with `v-if="dialog.chat"`.
   */
  readonly chat: ChatRow | undefined
  /** What else the dialog was opened for, such as a member's DID. */
  readonly detail: Detail | undefined
  open: (chatId: string, detail: Detail) => void
  close: () => void
}

/**
 * Like `useDialog`, for a dialog that belongs to one chat. It also closes when that chat is left or
 * erased.
 */
export function useChatDialog<Detail = void>(name: string): ChatDialog<Detail> {
  const store = useChatStore()
  const dialog = useDialog<{ chatId: string; detail: Detail }>(name)
  const listed = computed(() => dialog.subject && store.rowOf(dialog.subject.chatId))
  /** Outlives the list row, so that the dialog does not go blank while it fades out. */
  const chat = shallowRef<ChatRow>()

  watch(
    listed,
    (row, before) => {
      if (row) chat.value = row
      const isSameChat = before !== undefined && before.id === dialog.subject?.chatId
      if (isSameChat && (!row || (row.leftAt && !before.leftAt))) dialog.close()
    },
    { flush: 'sync' },
  )

  return {
    get isOpen() {
      return dialog.isOpen && chat.value?.id === dialog.subject?.chatId
    },
    get chat() {
      return chat.value
    },
    get detail() {
      return dialog.subject?.detail
    },
    open: (chatId, detail) => dialog.open({ chatId, detail }),
    close: dialog.close,
  }
}
