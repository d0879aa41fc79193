import type { ChatService } from '../../chat/service'
import { chatIsLeft } from '../../storage/events'
import { applyChatRetention } from '../../storage/retention'
import type { ChatEngine } from './context'

/** Lets the chat store open chats with one engine. */
export function engineFor(chats: ChatService): ChatEngine {
  const { db, state, opening, wsAdapter } = chats
  const { readCursors } = state
  let membersKnown = false

  async function finishJoin(chatId: string, avatarId: string): Promise<void> {
    const [chat, avatar] = await Promise.all([db.chats.get(chatId), db.avatars.get(avatarId)])
    if (!avatar?.did || !chat?.inviteToken || chatIsLeft(chat)) return
    if (await db.getJoinedIntroduction(chatId, avatarId, avatar.did)) return
    console.log(`[ChatStore] The join of ${chatId} was not finished`)
    await chats.ensureIntroduced(avatar, chatId)
  }

  /** Learns who is in all the chats, and names authors whose messages came before their names. */
  async function learnMembers(): Promise<void> {
    if (membersKnown) return
    membersKnown = true
    await state.membershipCache.warmAll(db)
    const nameless = await db.chats
      .filter((chat) => Boolean(chat.lastMessageSenderId && !chat.lastMessageSenderName))
      .toArray()
    for (const { id, lastMessageSenderId: sender = '' } of nameless) {
      const name =
        state.membershipCache.resolveName(id, sender) ?? (await db.avatars.get(sender))?.name
      if (name) await db.chats.update(id, { lastMessageSenderName: name })
    }
  }

  return {
    async ready(avatarId) {
      if (chats.servicesUp && chats.currentAvatarId === avatarId) return
      await chats.initialize()
      await chats.ensureReady(avatarId)
    },

    async open(chatId, { id, name }) {
      // A failed opening would be given back as it is.
      if (opening.getOpenChat(chatId)?.status === 'error') opening.closeChat(chatId)
      const avatar = await db.avatars.get(id)
      await opening.openChat(chatId, id, name, avatar?.did ?? null)
    },

    close: (chatId) => opening.closeChat(chatId),

    focus(chatId) {
      chats.currentChatId = chatId
      wsAdapter.setCurrentChatId(chatId)
      opening.focusChat(chatId)
    },

    async loadCursor(chatId) {
      if (await readCursors.loadCursor(chatId)) return
      await chats.markChatAsRead(chatId)
      await readCursors.loadCursor(chatId)
    },

    follow: (chatIds) => chats.subscribeAndSyncChats(chatIds),
    introduce: (avatar, chatId, invite) => chats.ensureIntroduced(avatar, chatId, invite),

    async tidy(chatId, avatarId) {
      applyChatRetention(db, chatId, (await db.chats.get(chatId))?.retention)
      await finishJoin(chatId, avatarId)
      await learnMembers()
    },
  }
}
