import { watch } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import { translate } from '@/locales'
import { lastMessageText } from '@/text/previews'
import { inAppNotice } from './in-app-notice'

/** From now on, dismisses a card when its message is deleted, and corrects it when that is edited. */
export function followMessages(rowOf: (chatId: string) => ChatRow | undefined): void {
  watch(
    () => inAppNotice.state.value.map(({ chatId }) => rowOf(chatId)),
    (chats, before) => {
      for (const [at, { chatId, key }] of inAppNotice.state.value.entries()) {
        const [chat, earlier] = [chats[at], before.find((row) => row?.id === chatId)]
        if (!earlier || lastMessageIdOf(earlier) !== key) continue
        if (chat && lastMessageIdOf(chat) === key) {
          const text = lastMessageText(chat, translate)
          if (text !== lastMessageText(earlier, translate)) inAppNotice.correct(chatId, text)
          continue
        }
        // A newer message brings its own notice.
        if (Number(chat?.lastActivity) <= Number(earlier.lastActivity)) inAppNotice.dismiss(chatId)
      }
    },
  )
}

/** A local node tells the id only with the rest of the message. */
const lastMessageIdOf = (chat: ChatRow | undefined): string | undefined =>
  chat?.lastMessageId ?? chat?.lastMessage?.id
