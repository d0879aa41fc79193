import type { ChatService } from '@/chat/chat-service'
import { whenKeysOpen } from '@/chat/send/when-keys-open'
import { ACTIVITY_KINDS } from '@/chat/signals/activity'
import { READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import type { CommandParams } from '../../contract/types'
import { CommandError } from '../refusals'
import { forwardMessage } from './forward-message'
import { requireRight, standingIn } from './require-right'

/** Implements the message commands on top of the in-page engine. */
export function messageCommands(chats: ChatService) {
  const { readCursors, activityService } = chats.state

  async function reactionsIn(chat: string) {
    await chats.whenServicesUp()
    await requireRight(chats, chat, 'mayPost')
    return chats.reactionService
  }

  const isUnsent = async (message: string): Promise<boolean> =>
    (await chats.db.getMessageView(message))?.status === 'pending'

  return {
    /** Returns the message id, as does `forwardMessage`. */
    async send({ text, chat, replyTo, format, quote }: CommandParams['send']) {
      await requireRight(chats, chat, 'mayPost')
      return chats.sendMessage(text, chat, replyTo, format, quote)
    },
    async editMessage({ chat, message, text, format }: CommandParams['message.edit']) {
      await requireRight(chats, chat, 'mayPost')
      await chats.editMessage(message, text, format)
    },
    async deleteMessage({ chat, message }: CommandParams['message.delete']) {
      // Users can take back what the members refuse from them, so that it is not sent if they regain the right.
      if (!(await isUnsent(message))) await requireRight(chats, chat, 'mayPost')
      await chats.deleteMessage(message)
    },
    forwardMessage: (params: CommandParams['message.forward']) => forwardMessage(chats, params),
    addReaction: async ({ chat, message, emoji }: CommandParams['reaction.add']) =>
      (await reactionsIn(chat)).addReaction(chat, message, emoji),
    removeReaction: async ({ chat, message, emoji }: CommandParams['reaction.remove']) =>
      (await reactionsIn(chat)).removeReaction(chat, message, emoji),
    async announceActivity({ chat, kind: name, on }: CommandParams['activity.announce']) {
      const kind = ACTIVITY_KINDS.find((known) => known === name)
      if (!kind) throw new CommandError('bad-params', `Неизвестный признак занятости: ${name}`)
      if (on) activityService.sendActivity(chat, kind)
      else activityService.sendStop(chat, kind)
    },
    /** Returns the number of messages added to the timeline. */
    materialize: ({ chat, before = '', limit }: CommandParams['timeline.materialize']) =>
      chats.materializeChunkBefore(chat, before, limit),

    /**
     * Returns the updated read position. Waits for the services: until they are up there is no
     * identity, and the position would be lost.
     */
    async markRead({ chat, until, lateRead }: CommandParams['chat.read']) {
      await chats.whenServicesUp()
      await readCursors.advanceCursor(chat, until, READ_ON_SCREEN + until, 'local', lateRead)
      return readCursors.position(chat)
    },
    async sendReceipts({ messages, chat }: CommandParams['receipt.send']) {
      await chats.whenServicesUp()
      const { kind, mayPost } = await standingIn(chats, chat)
      // Nobody accepts a receipt without a seat, and in a public channel it would name the reader.
      if (kind !== 'member' && !mayPost) return
      // A receipt that cannot be signed is lost, and the author would take the messages for unread.
      await whenKeysOpen(chats, chat)
      await chats.readReceiptService.sendSeen(messages, chat)
    },
  }
}
