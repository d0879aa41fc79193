import type { ChatService } from '@/chat/service'
import type { CommandBackends } from '../deps'

/** What the contract's commands on messages do with the engine of a page. */
export function messageCommands(
  chats: ChatService,
): Pick<
  CommandBackends,
  'send' | 'editMessage' | 'deleteMessage' | 'materialize' | 'markRead' | 'sendReceipts'
> {
  const { readCursors } = chats.state
  return {
    send: ({ text, chat, replyTo, format, quote }) =>
      chats.sendMessage(text, chat, replyTo, format, quote),
    editMessage: ({ message, text, format }) => chats.editMessage(message, text, format),
    deleteMessage: ({ message }) => chats.deleteMessage(message),
    materialize: ({ chat, before = '', limit }) =>
      chats.materializeChunkBefore(chat, before, limit),

    // Before the services are up, nobody knows who reads: what was seen would be lost.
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
