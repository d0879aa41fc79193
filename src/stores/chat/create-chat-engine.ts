/*
 * Spreads each engine call over the parts of one service: `opening` holds the open chats,
 * `wsAdapter` the relay subscriptions, `state` the rosters and read cursors, and `db` the stored
 * rows. Those parts are taken once, when the engine is created, while `currentChatId` and `sync`
 * are read from the service at each call. The code for contacts and for offers is imported only
 * when a call needs it.
 */
import { logError } from '@/base/errors'
import type { ChatService } from '@/chat/chat-service'
import { placeRefusedJoins } from '@/chat/rosters/place-joins'
import { finishJoin } from '@/chat/send/seat/finish-joins'
import { resolveColdPublicKey } from '@/keys/identity/resolve-cold-public-key'
import { applyChatRetention } from '@/storage/cleanup/retention'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatEngine } from './types'

/** Adapts a ChatService to the engine interface that the chat store uses. */
export function createChatEngine(chats: ChatService): ChatEngine {
  const { db, state, opening, wsAdapter } = chats
  const { readCursors } = state
  // Belongs to the engine, not to a chat: rosters are loaded for all chats at once, so one run is
  // enough.
  let hasTidied = false

  /**
   * Loads all rosters, and fills in sender names for last messages that arrived before the name
   * did.
   */
  async function learnMembers(): Promise<void> {
    // Must come first, because `resolveName` below looks names up in this cache.
    await state.membershipCache.warmAll(db)
    const nameless = await db.chats
      .filter((chat) => Boolean(chat.lastMessageSenderId && !chat.lastMessageSenderName))
      .toArray()
    for (const { id, lastMessageSenderId: sender = '' } of nameless) {
      const name =
        state.membershipCache.resolveName(id, sender) ?? (await db.avatars.get(sender))?.name
      // A sender whose name is still unknown keeps an empty one, so the row matches the filter
      // again in a later session.
      if (name) await db.chats.update(id, { lastMessageSenderName: name })
    }
  }

  return {
    async ready(avatarId) {
      // Running services are not enough: if they serve another identity, they are initialized
      // again.
      if (chats.servicesUp && chats.servesCurrentIdentity) return
      await chats.initialize()
      await chats.ensureReady(avatarId)
    },

    async open(chatId, { id, name }) {
      // Close it first, or openChat would return the same failed attempt.
      if (opening.getOpenChat(chatId)?.status === 'error') opening.closeChat(chatId)
      const avatar = await db.avatars.get(id)
      await opening.openChat(chatId, id, name, avatar?.did ?? null)
    },

    close: (chatId) => opening.closeChat(chatId),

    async forget(chatId) {
      opening.closeChat(chatId)
      // Connecting to the current chat would create its row again.
      if (chats.currentChatId === chatId) chats.currentChatId = ''
      chats.sync?.cleanupChat(chatId)
      // A left chat still receives. An erased one must not, even if another tab erased it.
      if (!(await db.chats.get(chatId))) wsAdapter.unsubscribe(chatId)
      wsAdapter.getPoolRouter().forgetChatRoute(chatId)
    },

    // The key itself is not passed on. A caller learns only whether resolving it failed.
    async requireColdKey(did) {
      await resolveColdPublicKey(db, did)
    },
    acceptOfferOf: async (did) =>
      (await import('@/knocks/accept-knock')).acceptLastOfferOf(chats, did),
    // The result tells that contacts were updated here. The engine for a local node answers false.
    async updateContacts({ id, did }, changedChats) {
      const { getContactsService } = await import('@/contacts/contacts-service')
      await getContactsService().syncWithSeats(id, did, changedChats)
      return true
    },
    // Without a current chat there is none to switch in, so the services are only made ready for
    // the avatar.
    switchAvatar: (avatarId) =>
      chats.currentChatId ? chats.switchAvatar(avatarId) : chats.ensureReady(avatarId),
    reissueJoinProof: chats.reissueJoinProof,
    inviteOwnAvatar: chats.inviteOwnAvatar,

    focus(chatId) {
      chats.currentChatId = chatId
      opening.focusChat(chatId)
    },

    async loadCursor(chatId) {
      // A chat without a stored cursor is first marked as read, and the second load then picks up
      // what that stored.
      if (await readCursors.loadCursor(chatId)) return
      await chats.markChatAsRead(chatId)
      await readCursors.loadCursor(chatId)
    },

    subscribe: (chatId) => wsAdapter.getPoolRouter().subscribe(chatId),
    async loadMembers(chatId) {
      await state.membershipCache.ensureLoaded(chatId, db)
    },
    follow: (chatIds) => chats.subscribeAndSyncChats(chatIds),
    sendSticker: (pack, sticker, chatId) => chats.sendStickerMessage(pack, sticker, chatId),
    introduce: (avatar, chatId, invite) => chats.ensureIntroduced(avatar, chatId, invite),

    async announceProfile(avatarId, chatId) {
      const avatar = await db.avatars.get(avatarId)
      if (avatar) await chats.seatAnnouncer().update(avatar, chatId)
    },

    // The steps are awaited in order, so if finishing or placing joins fails, the call rejects
    // before `hasTidied` is set, and the next call tries the members again.
    async runHousekeeping(chatId, avatarId) {
      // Reads the retention at each run, so a setting changed since the last one counts.
      const eraseOld = async () =>
        applyChatRetention(db, chatId, (await db.chats.get(chatId))?.retention)
      clockOffsets.onDated(() => void eraseOld().catch(logError('[ChatStore] Nothing erased:')))
      await finishJoin(chats, chatId, avatarId)
      // The page may have closed just before it would have placed them.
      await placeRefusedJoins(chats, chatId)
      // Not awaited: neither a slow import nor a failure here holds up the members.
      import('@/knocks/direct/offer-again')
        .then(({ followSilentPeer }) => followSilentPeer(chats, chatId))
        .catch(logError('[ChatStore] The chat was not offered again:'))
      if (hasTidied) return
      // Set before the await, so a run for another chat that starts meanwhile does not load
      // everything again.
      hasTidied = true
      await learnMembers()
    },
  }
}
