import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import { markUnapplied } from '@/chat/participation/mark-unapplied'
import { reportChatRetention } from '@/files/space/eviction'
import { applyChatRetention, retentionCutoff, whenErased } from '@/storage/cleanup/retention'
import { chatIsLeft } from '@/storage/log/events'
import type { CommandParams } from '../../contract/types'
import { retentionRuleFrom } from '../retention-rule'
import { requireRight } from './require-right'

/** Implements the commands on a chat's members and settings on top of the in-page engine. */
export function membershipCommands(chats: ChatService) {
  const { db, keys } = chats
  const keyVersion = async (chat: string) =>
    (await keys.chatKeys.getCurrentMetaKey(chat))?.version ?? 0

  return {
    async removeMember({ chat, did }: CommandParams['member.remove']) {
      await requireRight(chats, chat, 'mayRotate')
      await chats.removeParticipant(chat, did)
    },
    grantSeat: ({ chat, did, name, role }: CommandParams['member.grant']) =>
      chats.announceInvitee(chat, { inviteeDid: did, ...omitNullish({ inviteeName: name, role }) }),
    setInviteMode: ({ chat, invite }: CommandParams['chat.access']) =>
      chats.setChatInviteMode(chat, invite),
    updateChatMeta: ({ chat, title, avatar }: CommandParams['chat.meta']) =>
      chats.updateChatMetadata(chat, omitNullish({ name: title, avatar })),

    /** Returns the version of the new key. */
    async rotateChatKey({ chat, reason = 'ручная ротация' }: CommandParams['chat.key.rotate']) {
      const before = await keyVersion(chat)
      if ((await chats.getChatEncryptionMode(chat)) === 'none') return before
      await requireRight(chats, chat, 'mayRotate')
      await chats.rotateChatKey(chat, reason)
      const version = await keyVersion(chat)
      if (version === before) throw new Error('Ключ чата не сменился')
      // The new key also settles a rotation that failed after a removal.
      await chats.settleKeyRotation(chat)
      return version
    },

    async muteChat({ chat, until }: CommandParams['chat.mute']) {
      await chats.whenServicesUp()
      await chats.muteViaSeat(chat, until)
    },
    setChatRetention: (params: CommandParams['chat.retention']) =>
      writeChatRetention(chats, params),

    async returnTo({ chat }: CommandParams['chat.return']) {
      await chats.whenServicesUp()
      return (await chats.returnToChat(chat)) ?? 'done'
    },
    async purge({ chat }: CommandParams['chat.purge']) {
      if (!chatIsLeft(await db.chats.get(chat))) return 'not-left'
      await chats.purgeChat(chat)
      return 'done'
    },
  }
}

async function writeChatRetention(
  chats: ChatService,
  params: CommandParams['chat.retention'],
): Promise<void> {
  const { db, sync } = chats
  const rule = retentionRuleFrom(params)
  // The rule may end while it still erases. What is gone then has to be requested as well.
  await whenErased(db, params.chat)
  let erasedUntil = 0
  const isKnown = await db.chats.where({ id: params.chat }).modify((chat) => {
    if (Object.keys(rule).length) chat.retention = rule
    else delete chat.retention
    // Under the new rule, the other members may have to send again what the old one erased.
    erasedUntil = chat.retentionErasedUntilMs ?? 0
    if (erasedUntil) Object.assign(chat, { lacksHistory: true, refetchedUntilMs: erasedUntil })
  })
  if (!isKnown) throw new Error('Нет чата')
  reportChatRetention(params.chat, rule)
  applyChatRetention(db, params.chat, rule)
  if (!erasedUntil) return
  if (retentionCutoff(rule, Date.now()) < erasedUntil) {
    // Nobody sends the membership events again: they are still in the log, and only their rows of the
    // timeline were erased. This also restores rows that the new rule does not keep. It takes a while, in which
    // the user may choose yet another rule.
    await markUnapplied(chats, params.chat, 'membership')
    void chats.seatWaits
      .applyLog(params.chat)
      .then(() => db.chats.get(params.chat))
      .then((chat) => applyChatRetention(db, params.chat, chat?.retention))
      .catch(logError('[ChatService] Membership events not restored:'))
  }
  if (!sync) return
  // Under the old rule, sync has turned down days that it would not request again.
  sync.cleanupChat(params.chat)
  sync.requestSync(params.chat).catch(logError('[ChatService] No sync after a retention rule:'))
}
