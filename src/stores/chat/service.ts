/*
 * Adapts the chat service to the small set of operations that the chat store needs to open, focus,
 * follow and close chats. Most calls pass straight to the service or its opening state. Tidying
 * does more: it applies retention and finishes a half-done join for the chat at hand, then sweeps
 * the other chats once per engine.
 */
import { getAvatarForChat } from '@/account/speakers'
import type { ChatService } from '@/chat/service'
import { chatIsLeft } from '@/storage/log/events'
import { applyChatRetention } from '@/storage/cleanup/retention'
import type { ChatEngine } from './context'

/** Lets the chat store open chats with one engine. */
export function engineFor(chats: ChatService): ChatEngine {
  const { db, state, opening, wsAdapter } = chats
  const { readCursors } = state
  let hasTidied = false

  async function finishJoin(chatId: string, avatarId: string): Promise<void> {
    const [chat, avatar] = await Promise.all([db.chats.get(chatId), db.avatars.get(avatarId)])
    // A join can be finished only with an avatar that has a DID, an invite token on the chat, and
    // a chat that was not left.
    if (!avatar?.did || !chat?.inviteToken || chatIsLeft(chat)) return
    if (await db.getJoinedIntroduction(chatId, avatarId, avatar.did)) return
    console.log(`[ChatStore] The join of ${chatId} was not finished`)
    // The failure is logged, not thrown, so the loop in `finishJoins` goes on to the next chat.
    await chats
      .ensureIntroduced(avatar, chatId)
      .catch((error: unknown) => console.warn(`[ChatStore] Nor can it be now:`, error))
  }

  /** A tab may have been closed while it joined a chat that nobody opens now. */
  async function finishJoins(avatarId: string): Promise<void> {
    const own = new Set((await db.avatars.toArray()).map(({ did }) => did))
    // A chat without a cached member list counts as not seated, so `learnMembers` must fill the
    // cache first.
    const isSeated = (chatId: string) =>
      state.membershipCache
        .get(chatId)
        ?.getActiveDids()
        .some((did) => own.has(did))
    const open = await db.chats
      .filter(({ id, inviteToken }) => Boolean(inviteToken) && !isSeated(id))
      .toArray()
    for (const { id } of open) await finishJoin(id, (await getAvatarForChat(id))?.id ?? avatarId)
  }

  /** Learns who is in all the chats, and names authors whose messages came before their names. */
  async function learnMembers(): Promise<void> {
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
      // Services that run for another avatar do not count as ready.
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
      // Without a stored cursor, marking the chat as read comes first, and then the cursor is
      // loaded again.
      await chats.markChatAsRead(chatId)
      await readCursors.loadCursor(chatId)
    },

    follow: (chatIds) => chats.subscribeAndSyncChats(chatIds),
    introduce: (avatar, chatId, invite) => chats.ensureIntroduced(avatar, chatId, invite),

    async tidy(chatId, avatarId) {
      applyChatRetention(db, chatId, (await db.chats.get(chatId))?.retention)
      await finishJoin(chatId, avatarId)
      if (hasTidied) return
      // Set before the next await, so that overlapping calls do not start a second sweep.
      hasTidied = true
      await learnMembers()
      await finishJoins(avatarId)
    },
  }
}
