import { watch } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import { inAppNotice } from './in-app-notice'

/** From now on, dismisses a card when its message is deleted. */
export function dismissWithMessage(rowOf: (chatId: string) => ChatRow | undefined): void {
  watch(
    () => inAppNotice.state.value.map(({ chatId }) => rowOf(chatId)),
    (chats, before) => {
      for (const [at, { chatId, key }] of inAppNotice.state.value.entries()) {
        const [chat, earlier] = [chats[at], before.find((row) => row?.id === chatId)]
        const wasLast = lastMessageIdOf(earlier) === key && lastMessageIdOf(chat) !== key
        // A newer message brings its own notice.
        if (wasLast && Number(chat?.lastActivity) <= Number(earlier?.lastActivity))
          inAppNotice.dismiss(chatId)
      }
    },
  )
}

/** A local node tells the id only with the rest of the message. */
const lastMessageIdOf = (chat: ChatRow | undefined): string | undefined =>
  chat?.lastMessageId ?? chat?.lastMessage?.id
