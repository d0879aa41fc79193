import type { ChatService } from '@/chat/chat-service'
import type { CommandBackends } from '../deps'
import { requireRight } from './require-right'

/** Implements the message commands on top of the in-page engine. */
export function messageCommands(
  chats: ChatService,
): Pick<
  CommandBackends,
  'send' | 'editMessage' | 'deleteMessage' | 'materialize' | 'markRead' | 'sendReceipts'
> {
  const { readCursors } = chats.state
  return {
    async send({ text, chat, replyTo, format, quote }) {
      await requireRight(chats, chat, 'mayPost')
      return chats.sendMessage(text, chat, replyTo, format, quote)
    },
    async editMessage({ chat, message, text, format }) {
      await requireRight(chats, chat, 'mayPost')
      await chats.editMessage(message, text, format)
    },
    async deleteMessage({ chat, message }) {
      await requireRight(chats, chat, 'mayPost')
      await chats.deleteMessage(message)
    },
    materialize: ({ chat, before = '', limit }) =>
      chats.materializeChunkBefore(chat, before, limit),

    // Wait for the services: until they are up there is no identity, and the read position would be
    // lost.
    async markRead({ chat, until }) {
      await chats.whenServicesUp()
      await readCursors.advanceCursor(chat, until, `viewport-${until}`)
      return readCursors.position(chat)
    },
    async sendReceipts({ messages, chat }) {
      await chats.whenServicesUp()
      await chats.readReceiptService.sendSeen(messages, chat)
    },
  }
}
