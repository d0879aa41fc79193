import type { ChatService } from '@/chat/chat-service'
import { ACTIVITY_KINDS } from '@/chat/signals/activity'
import type { CommandBackends } from '../deps'
import { CommandError } from '../refusals'
import { forwardMessage } from './forward-message'
import { requireRight, standingIn } from './require-right'

/** Implements the message commands on top of the in-page engine. */
export function messageCommands(
  chats: ChatService,
): Pick<
  CommandBackends,
  | 'send'
  | 'editMessage'
  | 'deleteMessage'
  | 'materialize'
  | 'markRead'
  | 'sendReceipts'
  | 'forwardMessage'
  | 'addReaction'
  | 'removeReaction'
  | 'announceActivity'
> {
  const { readCursors, activityService } = chats.state

  async function reactionsIn(chat: string) {
    await chats.whenServicesUp()
    await requireRight(chats, chat, 'mayPost')
    return chats.reactionService
  }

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
    forwardMessage: (params) => forwardMessage(chats, params),
    addReaction: async ({ chat, message, emoji }) =>
      (await reactionsIn(chat)).addReaction(chat, message, emoji),
    removeReaction: async ({ chat, message, emoji }) =>
      (await reactionsIn(chat)).removeReaction(chat, message, emoji),
    async announceActivity({ chat, kind: name, on }) {
      const kind = ACTIVITY_KINDS.find((known) => known === name)
      if (!kind) throw new CommandError('bad-params', `Неизвестный признак занятости: ${name}`)
      if (on) activityService.sendActivity(chat, kind)
      else activityService.sendStop(chat, kind)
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
      const { kind, mayPost } = await standingIn(chats, chat)
      // Nobody accepts a receipt without a seat, and in a public channel it would name the reader.
      if (kind !== 'member' && !mayPost) return
      await chats.readReceiptService.sendSeen(messages, chat)
    },
  }
}
